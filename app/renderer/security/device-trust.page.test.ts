/*
 * Runs a real `DeviceTrust` against a mocked transport and store on a fake clock, and checks the
 * state it publishes and the calls it makes. Each test first sets what store and service answer,
 * then calls `start`, which lets the first pass settle, and moves on with `nextPass`. Changing a
 * mock between two steps stands for something that happened on another device, in another tab or
 * on the network. The mocks, the instance and the clock are made anew for each test, and
 * `afterEach` ends the session.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { TransferRequest } from '../e2ee/devices/transfer-request';
import { CRYPTO_NETWORK_ERROR } from '../e2ee/transport-errors';
import { DeviceTrust, type DeviceTrustServices } from './device-trust';

/**
 * The defaults describe another computer, `new`, that waits to be let in. `fields` is spread last,
 * so a test names only what differs.
 */
const request = (fields: Partial<TransferRequest>): TransferRequest => ({
  id: 'request',
  userId: 'anna',
  deviceId: 'new',
  publicKey: '',
  ephemeralPublicKey: '',
  nonce: '',
  expiresAt: '2030-01-01T00:00:00.000Z',
  status: 'pending',
  version: 1,
  ...fields,
});

/** A trusted device with its history, on which there is nothing to do. */
function quietServices() {
  // Guards an order of calls: `account_reset_status` throws until `identity` has run, so a pass
  // that reads the reset status first fails here.
  let hasStore = false;
  const transport = {
    identity: vi.fn(async () => {
      hasStore = true;
      return { id: 'own', publicKey: '' };
    }),
    accountResetAvailability: vi.fn(async () => ({ enabled: true })),
    initialize: vi.fn(async (): Promise<object> => ({ created: false })),
    unsavedCode: vi.fn(async () => undefined),
    restore: vi.fn(async (_code?: string): Promise<object> => ({})),
    resumeLostGroups: vi.fn(async () => {}),
    ownPlace: vi.fn(async () => ({ id: 'own', isActive: true })),
    nameCurrentDevice: vi.fn(async () => ({})),
    consumeTransfer: vi.fn(async (_code?: string): Promise<object> => ({ completed: true })),
    fingerprint: vi.fn(async ({ id }: { id: string }) => `code of ${id}`),
    ensureRecoveryKey: vi.fn(async () => ({})),
    ensureKeyPackage: vi.fn(async () => ({})),
    pending: vi.fn(async (): Promise<TransferRequest[]> => []),
    matchesQr: vi.fn(async () => false),
    // Runs the step directly, without any snapshot, so a pass works straight on the mocks.
    withAccountSnapshot: (step: () => unknown) => step(),
    accountSigns: vi.fn(async (): Promise<string | undefined> => 'signs'),
    maintainGroups: vi.fn(async (_pause?: unknown, _isAwaited = () => false) => ({
      waiting: [],
      isComplete: true,
    })),
    joinAvailableWelcomes: vi.fn(async () => ({ joined: [], waiting: [] })),
    finishAccepted: vi.fn(async () => ({ confirmationCode: 'transfer code', waiting: [] })),
    flush: vi.fn(async () => ({})),
    historyRevision: 0,
    nextBackupAt: 0,
    createTransfer: vi.fn(async () => request({ id: 'next' })),
    decide: vi.fn(async () => request({ status: 'accepted' })),
    revokeDevice: vi.fn(),
    confirmSaved: vi.fn(async () => ({ confirmed: true })),
    prepareAccountReset: vi.fn(),
    completeAccountReset: vi.fn(),
    restartAccountReset: vi.fn(),
    hasTrustedLocalHistory: vi.fn(async () => false),
  };
  // Nothing is pending here: no reset, no restore and no transfer. A test that needs one of them
  // overrides that single answer.
  const store = {
    account_reset_status: vi.fn(async (): Promise<object> => {
      if (!hasStore) throw new Error('There is no store yet');
      return { pending: null };
    }),
    restore_pending: vi.fn(async (): Promise<object> => ({ pending: null })),
    transfer_pending: vi.fn(async (): Promise<object> => ({ pending: null, restored: null })),
    transfer_discard: vi.fn(async () => ({ discarded: true })),
    recovery_status: vi.fn(async () => ({ configured: true, confirmed: true })),
  };
  return { transport, store };
}

let services: ReturnType<typeof quietServices>;
let trust: DeviceTrust;
let stop: () => void;
/**
 * Holds one listener for an event name. `off` does nothing, so an entry outlives its test, but the
 * next `start` replaces it and `emit` reaches the current instance.
 */
const listeners = new Map<string, () => void>();
const emit = (event: string) => listeners.get(event)?.();
let historyChanged: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  // Passes and actions log their failures, and many tests provoke them on purpose.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  services = quietServices();
  historyChanged = vi.fn();
  trust = new DeviceTrust({
    // `DeviceTrust` creates two transports, one for passes and one for actions. Both are this same
    // object, so an answer set once counts for both, and a `Once` answer goes to whichever asks
    // first.
    createTransport: () => services.transport,
    store: services.store,
    realtime: {
      on: (event: string, listener: () => void) => listeners.set(event, listener),
      off: () => {},
    },
    platform: { copyText: vi.fn(), showNotification: vi.fn(), onCloseRequested: () => () => {} },
    signals: { isOnline: () => true, isHidden: () => false },
    quiet: async () => {},
    historyChanged,
  } as unknown as DeviceTrustServices);
  // Lets `afterEach` call `stop` even when a test ends before `start`.
  stop = () => {};
});
afterEach(() => {
  // Comes before the real timers return, because the interval to be cleared belongs to the fake
  // clock.
  stop();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const state = () => trust.state.getState();
/**
 * As long as the interval in `DeviceTrust`, so each call crosses one tick. While a connection is
 * under way, passes also follow each other every 3 seconds, and one call then covers several.
 */
const nextPass = () => vi.advanceTimersByTimeAsync(15_000);
async function start() {
  stop = trust.start();
  // `start` doesn't wait for its first pass. 10 ms let its promises settle and stay far below the
  // first tick at 15,000.
  await vi.advanceTimersByTimeAsync(10);
}

/** The device's own request, as store and service know it. */
function askFor(own: TransferRequest, isActive: boolean) {
  // Sets three answers that have to agree: the store knows the id, the service returns the
  // request, and `isActive` says whether this device is admitted. A second call in a test stands
  // for a decision made elsewhere. It replaces all three answers, so a special answer has to be
  // set after it.
  services.store.transfer_pending.mockResolvedValue({ pending: { id: own.id }, restored: null });
  services.transport.consumeTransfer.mockResolvedValue(own);
  services.transport.ownPlace.mockResolvedValue({ id: 'own', isActive });
}

// The full looks add up like this: one at the start, one for the changed sign, one after 20 passes
// of 15 s, which are five minutes, and one for the event. That makes 4 calls of `pending`. Without
// a sign there is nothing to compare, so the last two passes both look in full and make it 6.
it('while nothing changes, a pass looks only whether something does, and every five minutes after everything', async () => {
  const { transport } = services;
  await start();
  expect(transport.flush).toHaveBeenCalledTimes(1);
  await nextPass();
  await nextPass();
  expect(transport.pending).toHaveBeenCalledTimes(1);
  transport.accountSigns.mockResolvedValue('a new device of a contact');
  await nextPass();
  expect(transport.maintainGroups).toHaveBeenCalledTimes(2);
  for (let pass = 0; pass < 20; pass++) await nextPass();
  expect(transport.flush).toHaveBeenCalledTimes(3);
  emit('crypto:device-transfer');
  await vi.advanceTimersByTimeAsync(10);
  expect(transport.pending).toHaveBeenCalledTimes(4);
  transport.accountSigns.mockResolvedValue(undefined);
  await nextPass();
  await nextPass();
  expect(transport.pending).toHaveBeenCalledTimes(6);
});

it('shows soon that a new computer asks to be let in, also while much is done for groups', async () => {
  const { transport } = services;
  // Twenty chats of one second each would hold the pass for 20 s. The event comes after 10 ms, so
  // `isAwaited` has to stop the loop after the first chat. The next pass then has to read the
  // requests before it turns to the groups, or the 2 s below would not be enough.
  transport.maintainGroups.mockImplementation(async (_, isAwaited) => {
    for (let chat = 0; chat < 20 && !isAwaited?.(); chat++) await new Promise((go) => setTimeout(go, 1_000));
    return { waiting: [], isComplete: false };
  });
  await start();
  transport.pending.mockResolvedValue([request({})]);
  emit('crypto:device-transfer');
  await vi.advanceTimersByTimeAsync(2_000);
  expect(state()).toMatchObject({ incomingRequest: { id: 'request' } });
});

it('somebody who writes all the time has a long history backed up at intervals, and once more when they stop', async () => {
  const { transport } = services;
  const backups: number[] = [];
  transport.flush.mockImplementation(async () => {
    backups.push(performance.now());
    // Says when the next backup is due, four minutes after this one. Changes in between must not
    // lead to an earlier `flush`.
    transport.nextBackupAt = performance.now() + 4 * 60_000;
    return {};
  });
  await start();
  // Each pass sees a new sign, so there is something to back up for 70 × 15 s = 17.5 minutes.
  // Backups fall at 0, 4, 8, 12 and 16.
  for (let pass = 0; pass < 70; pass++) {
    transport.accountSigns.mockResolvedValue(`message ${pass}`);
    await nextPass();
  }
  // Three quiet minutes, up to 20.5. The changes made after minute 16 are still owed a backup,
  // which comes at 20 although nothing new happens by then.
  for (let pass = 0; pass < 12; pass++) await nextPass();
  const minutes = backups.map((time) => Math.round((time - backups[0]!) / 60_000));
  expect(minutes).toEqual([0, 4, 8, 12, 16, 20]);
});

it.each([
  ['refused', 'SECURITY_ROSTER_AUTHORIZER'],
  ['locked', 'RECOVERY_DEVICE_KEY_PENDING'],
])('a backup that is %s is not said to wait for the connection', async (backupProblem, failure) => {
  const { flush } = services.transport;
  // Fails once only. The next two passes see a lost connection and then success, so the reason has
  // to be replaced each time and cleared in the end. The sign stays the same throughout: a failed
  // backup is tried again without any change.
  flush.mockRejectedValueOnce(new Error(failure));
  await start();
  expect(state()).toMatchObject({ backupProblem });
  flush.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await nextPass();
  expect(state()).toMatchObject({ backupProblem: 'waiting' });
  await nextPass();
  expect(state()).toMatchObject({ backupProblem: '' });
});

it('groups that are left for the next pass do not wait for a minute', async () => {
  const { transport } = services;
  // Only the first answer is incomplete. The second pass has to go on with the groups although
  // nothing has changed, and the two after it have to leave them alone, which makes 2 calls in 4
  // passes.
  transport.maintainGroups.mockResolvedValueOnce({ waiting: [], isComplete: false });
  await start();
  for (let pass = 0; pass < 3; pass++) await nextPass();
  expect(transport.maintainGroups).toHaveBeenCalledTimes(2);
});

it('a device that has its history cannot shut itself out by asking for it', async () => {
  await start();
  services.transport.hasTrustedLocalHistory.mockResolvedValue(true);
  // Opens the dialog first, so that `connectOpen: false` at the end shows that `sendRequest` took
  // the device as connected and didn't merely return.
  trust.open();
  await trust.sendRequest();
  expect(services.transport.createTransfer).not.toHaveBeenCalled();
  expect(state()).toMatchObject({ connectOpen: false, needsTrust: false });
});

it.each([
  ['declined', async () => request({ status: 'declined' })],
  [
    'unknown to the service',
    async () => Promise.reject(new Error('Crypto API GET /crypto/transfers/request 404: not found')),
  ],
])('a trusted device drops its own request that is %s, and goes on', async (_, answer) => {
  askFor(request({}), true);
  // Has to follow `askFor`, which sets an answer for `consumeTransfer` itself.
  services.transport.consumeTransfer.mockImplementation(answer);
  await start();
  expect(services.store.transfer_discard).toHaveBeenCalledWith({ id: 'request' });
  expect(services.transport.flush).toHaveBeenCalled();
  expect(state()).toMatchObject({ needsTrust: false, outgoingRequest: null });
  // Its chats were shut until then.
  expect(historyChanged).toHaveBeenCalled();
});

// The rows hold functions because the table is built before `beforeEach` has set `trust` and
// `services`. The first row returns a promise and the second nothing; `await` takes both.
it.each([
  ['scanned on this screen', () => trust.historyReceived()],
  ['scanned elsewhere', () => askFor(request({ status: 'accepted' }), true)],
])('history that comes by a code %s leaves no question open that would give it up', async (_, arrive) => {
  services.transport.initialize.mockRejectedValue(new Error('Trusted device approval required'));
  services.transport.ownPlace.mockResolvedValue({ id: 'own', isActive: false });
  await start();
  trust.typeRecovery('NADRI1-…');
  trust.askToRestore(true);
  trust.askToReset(true);
  services.transport.initialize.mockResolvedValue({ created: false });
  await arrive();
  // Replaces what `askFor` set in the second row: the request was accepted, and now its history
  // arrives too. In the first row the history is already here, and the pass only has to agree.
  services.transport.consumeTransfer.mockResolvedValue({ completed: true });
  services.transport.ownPlace.mockResolvedValue({ id: 'own', isActive: true });
  await nextPass();
  const over = { connectOpen: false, restoreConfirmOpen: false, accountResetOpen: false };
  expect(state()).toMatchObject({ ...over, recoveryInput: '' });
  // The user was just about to press a button.
  await trust.restore();
  await trust.completeAccountReset();
  expect(services.transport.restore).not.toHaveBeenCalled();
  expect(services.transport.completeAccountReset).not.toHaveBeenCalled();
});

/** Where only another device or a set can bring the history. */
async function startOutside() {
  // The rejection tells the pass that this device needs approval, and `ownPlace` has to agree that
  // it isn't active. The typed set is there for the tests that go on to restore.
  services.transport.initialize.mockRejectedValue(new Error('Trusted device approval required'));
  services.transport.ownPlace.mockResolvedValue({ id: 'own', isActive: false });
  await start();
  trust.typeRecovery('NADRI1-…');
}

// Each action has the same name on `trust` and on the transport, so `act` serves for the call and
// for the check. `as const` keeps the names literal, which indexing with them needs.
it.each([
  ['restore', 'askToRestore'],
  ['completeAccountReset', 'askToReset'],
] as const)(
  'whoever confirms `%s` just when another device lets this one in takes nothing from it',
  async (act, ask) => {
    askFor(request({}), false);
    await startOutside();
    // Turns away from the open request, as a user does who prefers another way. Its id is
    // remembered as dismissed.
    trust.dismissRequest();
    trust[ask](true);
    // Falls between the question and the press of the button. The action asks `ownPlace` once
    // more, finds the device active with its transfer still pending, and stops before the
    // transport is called.
    askFor(request({ status: 'accepted' }), true);
    await trust[act]();
    expect(services.transport[act]).not.toHaveBeenCalled();
    const over = { restoreConfirmOpen: false, accountResetOpen: false };
    expect(state()).toMatchObject(over);
    await nextPass();
    // The request was dismissed above and is back all the same: the action cleared the remembered
    // id when it found the device admitted.
    expect(state()).toMatchObject({ outgoingRequest: { status: 'accepted' } });
    // The other device may be lost before it has handed the history over.
    trust.dismissRequest();
    trust[ask](true);
    await nextPass();
    // One of the two questions has to be open still. A pass may close it when the device is let
    // in, but not again after the user has turned away from the accepted request.
    expect(state()).not.toMatchObject(over);
    // This time `deviceTrusted` is already set while the history is still missing, so the check
    // lets the action through.
    await trust[act]();
    expect(services.transport[act]).toHaveBeenCalled();
  },
);

it('whoever confirms a restore just when another tab has got the history gives nothing up', async () => {
  askFor(request({ status: 'accepted' }), true);
  await start();
  trust.dismissRequest();
  trust.typeRecovery('NADRI1-…');
  trust.askToRestore(true);
  // The tabs share the store. An active device without a pending transfer has its history, so
  // `restore` ends as connected and doesn't use the typed set.
  services.store.transfer_pending.mockResolvedValue({ pending: null, restored: null });
  await trust.restore();
  expect(services.transport.restore).not.toHaveBeenCalled();
  expect(state()).toMatchObject({ restoreConfirmOpen: false, connectOpen: false, needsTrust: false });
});

it('the question whether to restore closes when the history is on its way', async () => {
  askFor(request({}), false);
  await startOutside();
  trust.dismissRequest();
  trust.askToRestore(true);
  // An acceptance counts for more than the earlier dismissal: the request returns and takes the
  // place of the question. A declined one would stay away.
  askFor(request({ status: 'accepted' }), true);
  await nextPass();
  const shown = { connectOpen: true, outgoingRequest: { status: 'accepted' } };
  expect(state()).toMatchObject({ restoreConfirmOpen: false, ...shown });
});

it('history that comes while a mistyped set is tried closes the question after that', async () => {
  await startOutside();
  trust.askToRestore(true);
  // The promise runs its executor at once, so `fail` is the real `reject` before `restore` is
  // called. The empty function only satisfies the type checker.
  let fail = (_: Error) => {};
  services.transport.restore.mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject;
    }),
  );
  const restore = trust.restore();
  // Lets the action get past its check of `ownPlace` and into the transport. Were the device
  // active before that, the check would end the restore and this case would not arise.
  await vi.advanceTimersByTimeAsync(10);
  services.transport.ownPlace.mockResolvedValue({ id: 'own', isActive: true });
  await nextPass();
  fail(new Error('RECOVERY_CODE_INVALID'));
  await restore;
  // The failed action starts a pass of its own, and that pass closes the question, with no need to
  // wait for the next tick.
  await vi.advanceTimersByTimeAsync(10);
  expect(state()).toMatchObject({ restoreConfirmOpen: false, connectOpen: false, needsTrust: false });
});

it('a declined request stays away once the user has chosen another method', async () => {
  askFor(request({ status: 'declined' }), false);
  await start();
  expect(state().outgoingRequest?.status).toBe('declined');
  // Remembers the id. The service goes on answering `declined` for it, and the next pass must not
  // show it again.
  trust.dismissRequest();
  await nextPass();
  expect(state()).toMatchObject({ outgoingRequest: null, needsTrust: true });
});

it('an accepted request does not come back from a list that was read before', async () => {
  await start();
  let answer = (_: TransferRequest[]) => {};
  services.transport.pending.mockResolvedValueOnce([request({})]);
  emit('crypto:device-transfer');
  await vi.advanceTimersByTimeAsync(10);
  expect(state()).toMatchObject({ incomingRequest: { id: 'request' }, incomingCode: 'code of request' });

  // Holds the next pass in the middle of reading the list, so that the acceptance below overtakes
  // it.
  services.transport.pending.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  await nextPass();
  // Differs from the shown `code of request` in case and in one separator, and has to match, since
  // both sides go through `formatTransferCode`.
  trust.typeRequestCode('CODE-of request');
  services.transport.pending.mockResolvedValue([request({ status: 'accepted', authorizerDeviceId: 'own' })]);
  services.transport.finishAccepted.mockRejectedValue(new Error('Transfer awaits the new device backup key'));
  await trust.acceptRequest();
  // The old list still calls the request pending. The acceptance has raised the count of actions
  // since the pass began, so what that pass has read is out of date and must not reach the state.
  answer([request({})]);
  await vi.advanceTimersByTimeAsync(10);
  expect(state()).toMatchObject({ incomingRequest: null, transferPreparing: true });
  expect(state().transferNote).toMatch(/^Перенос истории ещё не готов/);
});

it('a request whose acceptance got no response goes on to the transfer code', async () => {
  services.transport.pending.mockResolvedValueOnce([request({})]);
  await start();
  services.transport.decide.mockRejectedValue(new Error('connection lost'));
  // The service did accept, and `own` names this device as the one that did. That is enough for
  // the pass to fetch the transfer code, although the action failed and never noted the accepted
  // id.
  services.transport.pending.mockResolvedValue([request({ status: 'accepted', authorizerDeviceId: 'own' })]);
  trust.typeRequestCode('code of request');
  await trust.acceptRequest();
  expect(state().actionError).toMatch(/^Не удалось завершить действие/);
  await vi.advanceTimersByTimeAsync(10);
  expect(state()).toMatchObject({ incomingRequest: null, transferCode: 'transfer code', actionError: '' });
});

it('a reset that was confirmed too late asks for the password again', async () => {
  services.transport.initialize.mockRejectedValue(new Error('Trusted device approval required'));
  services.transport.ownPlace.mockResolvedValue({ id: 'own', isActive: false });
  await start();
  trust.askToReset(true);
  await trust.prepareAccountReset('password');
  await vi.advanceTimersByTimeAsync(10);
  expect(state()).toMatchObject({ accountResetOpen: true, resetChallengeReady: true });
  services.transport.completeAccountReset.mockRejectedValue(new Error('ROSTER_CHANGED'));
  // Meant for the pass that follows. The action itself reads the status only after a lost
  // connection, and `ROSTER_CHANGED` is not one.
  services.store.account_reset_status.mockResolvedValueOnce({ pending: { body: {} } });
  await trust.completeAccountReset();
  await vi.advanceTimersByTimeAsync(10);
  expect(state()).toMatchObject({ accountResetOpen: true, resetChallengeReady: false, needsTrust: true });
});

it('whoever confirms a reset that another tab has found to be too late can give the password again', async () => {
  await startOutside();
  trust.askToReset(true);
  await trust.prepareAccountReset('password');
  services.transport.completeAccountReset.mockRejectedValue(new Error('Account confirmation required'));
  await trust.completeAccountReset();
  // Checked without moving the clock: the action takes the challenge back itself when it meets
  // this error.
  expect(state()).toMatchObject({ accountResetOpen: true, resetChallengeReady: false });
});

it('a reset that goes on by itself is not said to have failed', async () => {
  await startOutside();
  trust.askToReset(true);
  // A lost connection is told by the name of the error, so the message can stay empty.
  const lost = Object.assign(new Error(), { name: CRYPTO_NETWORK_ERROR });
  services.transport.completeAccountReset.mockRejectedValue(lost);
  await trust.completeAccountReset();
  expect(state().actionError).toMatch(/^Не удалось/);
  // The first attempt found no signed reset in the store and counted as failed. Now a `body` is
  // there, so the same lost connection means that the passes will go on sending it, and the text
  // has to say so.
  services.store.account_reset_status.mockResolvedValue({ pending: { body: {} } });
  services.transport.initialize.mockRejectedValue(lost);
  await trust.completeAccountReset();
  await nextPass();
  expect(state()).toMatchObject({ accountResetOpen: true, actionError: expect.stringContaining('сами') });
});

it('a reset that could not go on is not said to do so', async () => {
  await startOutside();
  trust.askToReset(true);
  const lost = Object.assign(new Error(), { name: CRYPTO_NETWORK_ERROR });
  services.transport.completeAccountReset.mockRejectedValue(lost);
  // The action reads the first of these two answers and promises to go on by itself. The second is
  // for the pass after it. Later reads find nothing pending, so the promise has to give way to a
  // plain failure and the password is needed again.
  services.store.account_reset_status.mockResolvedValueOnce({ pending: { body: {} } });
  services.store.account_reset_status.mockResolvedValueOnce({ pending: { body: {} } });
  await trust.completeAccountReset();
  await nextPass();
  const shown = { accountResetOpen: true, resetChallengeReady: false };
  expect(state()).toMatchObject({ ...shown, actionError: expect.stringMatching(/^Не удалось/) });
});

it('a reset that was begun before another device has let this one in is not offered again', async () => {
  askFor(request({ status: 'accepted' }), true);
  services.store.account_reset_status.mockResolvedValue({ pending: { challenge: {} } });
  services.transport.restartAccountReset.mockRejectedValue(new Error('still valid'));
  const offered = vi.fn();
  // Subscribes before the start, to catch a dialog that opens only for a moment. A look at the
  // final state would miss it.
  trust.state.subscribe(({ accountResetOpen }) => accountResetOpen && offered());
  await start();
  expect(offered).not.toHaveBeenCalled();
});

it('the recovery set can be confirmed while the backup fails, and does not come back', async () => {
  // Once only, as a set is handed out when it is created. The later passes get the usual answer
  // without a code, and the confirmed set must not return.
  services.transport.initialize.mockResolvedValueOnce({ created: true, code: 'NADRI1-…' });
  services.transport.flush.mockRejectedValue(new Error('offline'));
  await start();
  expect(state().recoverySet).toBe('NADRI1-…');
  // Tries a last backup and carries on when that fails, so `recoverySet` is cleared and the
  // failure shows as `backupProblem`, not as `actionError`.
  await trust.confirmSaved();
  await nextPass();
  expect(state()).toMatchObject({ recoverySet: '', backupProblem: 'waiting', actionError: '' });
});

it('a restore that cannot be resumed does not hold up anything else', async () => {
  services.store.restore_pending.mockResolvedValue({ pending: { operationId: 'old' } });
  services.transport.restore.mockRejectedValue(new Error('Recovery material required'));
  // The digest in the state shows that the pass got as far as the transfer after the restore had
  // failed.
  askFor(request({ status: 'accepted', envelopeDigest: 'digest' }), false);
  await start();
  expect(state().outgoingRequest).toMatchObject({ envelopeDigest: 'digest' });
});

it('a restore that waits for the connection closes the other ways in only once', async () => {
  services.store.restore_pending.mockResolvedValue({ pending: { operationId: 'sent' } });
  const lost = Object.assign(new Error(), { name: CRYPTO_NETWORK_ERROR });
  services.transport.restore.mockRejectedValue(lost);
  await startOutside();
  expect(state()).toMatchObject({ openRestore: 'goes on', connectOpen: false });
  // The user opens the dialog although the restore goes on, and runs an action in it. The next
  // pass meets the same lost connection and must leave the dialog open, since it was closed once
  // already.
  trust.open();
  await trust.copy('code');
  await nextPass();
  expect(state()).toMatchObject({ openRestore: 'goes on', connectOpen: true });
  // One definite refusal ends the restore. Afterwards the mock reports a lost connection again,
  // and `ended` must not turn back into `goes on`.
  services.transport.restore.mockRejectedValueOnce(new Error('Recovery material required'));
  await nextPass();
  await nextPass();
  expect(state()).toMatchObject({ openRestore: 'ended', connectOpen: true });
});

it('a restore that only lacks its backup closes nothing that the user opens', async () => {
  // With the phase `imported` the history is already on this device and only its backup is
  // missing. So no trust is asked for, and the chats have no reason to load again.
  services.store.restore_pending.mockResolvedValue({ pending: { operationId: 'sent', phase: 'imported' } });
  services.transport.restore.mockResolvedValue({ backupPending: true });
  await start();
  trust.open();
  await nextPass();
  expect(state()).toMatchObject({ connectOpen: true, needsTrust: false });
  expect(historyChanged).not.toHaveBeenCalled();
});

it('a restore whose backup is refused does not ask for the set again after a lost connection', async () => {
  services.store.restore_pending.mockResolvedValue({ pending: { operationId: 'sent', phase: 'imported' } });
  services.transport.restore.mockRejectedValue(new Error('SECURITY_RECOVERY_ROLLBACK'));
  await start();
  trust.open();
  // One lost connection between two refusals. The history is imported, so neither the loss nor the
  // refusal after it may set `openRestore`, which would ask for the set again.
  services.transport.restore.mockRejectedValueOnce(
    Object.assign(new Error(), { name: CRYPTO_NETWORK_ERROR }),
  );
  await nextPass();
  await nextPass();
  expect(state()).toMatchObject({ openRestore: '', connectOpen: true });
});

it('opens the connection by itself only once, and leaves nothing behind when the session ends', async () => {
  services.transport.initialize.mockRejectedValue(new Error('Trusted device approval required'));
  services.transport.ownPlace.mockResolvedValue({ id: 'own', isActive: false });
  await start();
  expect(state()).toMatchObject({ connectOpen: true, needsTrust: true });
  // `needsTrust` stays set after closing, but the next pass must not open the dialog a second
  // time.
  trust.closeConnect();
  await nextPass();
  expect(state()).toMatchObject({ connectOpen: false, needsTrust: true });
  trust.typeRecovery('NADRI1-…');
  trust.askToRestore(true);
  let finish = (_: object) => {};
  services.transport.restore.mockReturnValue(
    new Promise((resolve) => {
      finish = resolve;
    }),
  );
  const restore = trust.restore();
  // Ends the session while the restore is still under way. `stop` puts the initial state back, and
  // when the transport answers, `succeed` sees that the run is over: nothing is written and
  // `historyChanged` isn't called.
  stop();
  finish({});
  await restore;
  expect(state()).toMatchObject({ recoveryInput: '', busy: false, needsTrust: false });
  expect(historyChanged).not.toHaveBeenCalled();
});

it('opens a connection that was under way at its request, not at the choice of methods', async () => {
  askFor(request({}), false);
  services.transport.initialize.mockResolvedValue({ transferPending: true });
  // Collects the request id at each change that finds the dialog open. Had it opened before the
  // request was known, `undefined` would be in the set too.
  const shown = new Set<string | undefined>();
  trust.state.subscribe(({ connectOpen, outgoingRequest }) => {
    if (connectOpen) shown.add(outgoingRequest?.id);
  });
  await start();
  expect([...shown]).toEqual(['request']);
});

it('a request that the service has accepted is no failure, although its response was lost', async () => {
  services.transport.ownPlace.mockResolvedValue({ id: 'own', isActive: false });
  await start();
  // The request reaches store and service before the error is thrown, as when only the response is
  // lost. The action reports a failure, and the pass it starts finds the request and clears the
  // error.
  services.transport.createTransfer.mockImplementation(async () => {
    askFor(request({}), false);
    throw new TypeError('Failed to fetch');
  });
  await trust.sendRequest();
  expect(state().actionError).not.toBe('');
  await vi.advanceTimersByTimeAsync(10);
  expect(state()).toMatchObject({ outgoingRequest: { id: 'request' }, actionError: '' });
});
