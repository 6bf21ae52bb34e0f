/*
 * Checks how a signed-in session is restored, kept, refreshed and ended, and who may see what when
 * accounts change midway. Most tests build a SessionController on mocks from one helper, hold an
 * answer back or fail it, move a fake clock, then read the controller's snapshot and the calls
 * that the mocks received. A second helper drives the token refresh schedule on its own, with
 * socket events fired by hand. Order matters throughout: one-time answers are consumed in call
 * order, so a request has to be under way before the next one is prepared or started.
 */
import { ApiError, type OwnProfile, type User } from '@nadri/api-client';
import { attachmentRegistry } from '@nadri/shared/e2ee/attachment-registry';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AccountServices } from '../../core/account-services';
import { finishBeforeClosing } from '../../core/closing';
import type { Account } from '../open-account';
import { SignedInAccount } from '../signed-in-account';
import { RESTORE_RETRY_MS, SessionController, type SessionDependencies } from './session-controller';
import { startTokenRefreshSchedule } from './token-refresh-schedule';

const NOW = Date.UTC(2026, 11, 25);
const MINUTE = 60_000;
const anna = { id: 'anna', email: 'anna@nadri.example' };
const allowed = { canUseAuthenticatedRuntime: true, documents: [], missingRequiredCodes: [] };

// The fake clock also sets Date.now(), so token expiry times reckoned from NOW agree with the
// timers. It has to be in place before a controller or schedule is built, or their timers would
// run in real time.
beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  // Restoring the mocks also undoes the spies on document.hidden and navigator.onLine, which would
  // otherwise leave later tests in a hidden or offline page.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Builds a token of three parts separated by dots, where only the middle one has content. The time
 * comes in milliseconds and is stored in seconds, as the exp claim of a JWT requires: 15 minutes
 * after NOW becomes NOW / 1000 + 900.
 */
function tokenUntil(time: number): string {
  return `x.${btoa(JSON.stringify({ exp: time / 1000 }))}.x`;
}

function accountFor(userId: string | null, authApi: object): AccountServices {
  return { userId, authApi, authorize: vi.fn(), close: vi.fn() } as unknown as AccountServices;
}

/**
 * Builds a controller whose mocked service agrees to nearly everything, so that a test states only
 * what goes wrong. The stored session lives in a closure: removeToken sets it to null, and
 * getSession() returning null is how tests see that the browser has let go of it. logoutAll and
 * resendVerificationEmail resolve to nothing until a test gives them an answer.
 */
function controller(stored: { accessToken: string; refreshToken: string } | null) {
  let session = stored;
  const authApi = {
    me: vi.fn().mockResolvedValue(anna),
    getLegalStatus: vi.fn().mockResolvedValue(allowed),
    acceptLegalDocuments: vi.fn().mockResolvedValue(allowed),
    logoutSession: vi.fn().mockResolvedValue({}),
    logoutAll: vi.fn(),
    resendVerificationEmail: vi.fn(),
  };
  const refresher = {
    refresh: vi.fn().mockResolvedValue('success'),
    cancel: vi.fn(),
    beginSession: vi.fn(),
    expireCurrentSession: vi.fn(),
  };
  const realtime = { connect: vi.fn(), announceClosing: vi.fn(), disconnect: vi.fn() };
  const services = {
    getSession: () => session,
    removeToken: () => {
      session = null;
    },
    // All accounts of one controller share this authApi, so an answer prepared by a test also
    // reaches the account that signs in next. The accounts differ in their userId and in their own
    // authorize and close mocks.
    createAccountServices: (userId) => accountFor(userId, authApi),
    telemetry: { authorize: vi.fn() },
    realtime,
    refresher,
  } satisfies SessionDependencies;
  // The services are returned too, so that a test can spread them into a second controller with
  // one part replaced while it still watches the same mocks.
  return { session: new SessionController(services), authApi, refresher, realtime, services };
}

const stored = { accessToken: 'access', refreshToken: 'refresh' };

/**
 * A function rather than a constant, so each test gets fresh mocks and call counts do not add up
 * across tests. Here isLeaving stays false whatever setLeaving is told; tests that need the mark
 * to stick replace both.
 */
const offlineSession = () => ({
  startOfflineSession: vi.fn(),
  joinOfflineSession: vi.fn(),
  endOfflineSession: vi.fn(),
  onOtherOfflineSession: () => () => {},
  setLeaving: vi.fn(),
  isLeaving: () => false,
  isOfFormerUser: () => false,
});

it('asks again every 15 seconds until the service responds, then no more', async () => {
  const { session, refresher, realtime } = controller(stored);
  // One attempt fails with a result and the next with a rejection, because both have to count as
  // "not yet". With 15 seconds between attempts, the two failures are used up within the first 16
  // seconds and the third attempt succeeds at about 30.
  refresher.refresh.mockResolvedValueOnce('transient-failure').mockRejectedValueOnce(new Error('offline'));
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(16_000);
  expect(session.getSnapshot().authState).toBe('restoring');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(session.getSnapshot()).toMatchObject({ authState: 'authenticated', currentUser: anna });
  // The clock has run to 76 seconds, which would leave room for two or three more attempts if
  // success did not end them.
  expect(refresher.refresh).toHaveBeenCalledTimes(3);
  expect(realtime.connect).toHaveBeenCalledExactlyOnceWith('access');
  stop();
});

it('goes on asking for a while when the user leaves a browser tab, as the answer may only have been lost', async () => {
  const { refresher, services } = controller({ accessToken: '', refreshToken: '' });
  const { refresh } = refresher;
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  // The controller is created while the page is hidden, and the first interval then has to pass
  // without a request. The restore starts asking once the page is visible.
  const session = browserOf(services);
  refresh.mockImplementation(async () => {
    session.handleTransientFailure();
    return 'transient-failure';
  });
  // The restore and the refresh schedule below both use the same refresh mock, so the counts cover
  // the two together. Both stop functions are collected, as either one would leave timers running.
  const stops = [session.startRestore()];
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  expect(refresh).not.toHaveBeenCalled();
  hidden.mockReturnValue(false);
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  expect(session.getSnapshot().savedOnly).toBe(true);
  const realtime = { connected: false, on() {}, off() {} };
  stops.push(startTokenRefreshSchedule({ accessToken: () => '', refresh, realtime, onRealtimeReady() {} }));
  hidden.mockReturnValue(true);
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  // One request came while the page was visible and one after it was hidden again. The second
  // shows that hiding the page does not cut the attempts off at once.
  expect(refresh).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(8 * 60 * MINUTE);
  // Eight hours at one request every 15 seconds would make 1920. Fewer than 15 means that a hidden
  // tab soon stops asking or asks very rarely.
  expect(refresh.mock.calls.length).toBeLessThan(15);
  for (const stop of stops) stop();
});

it('leaves saved chats open when the service is back for a moment only, but not over new legal documents', async () => {
  const { authApi, refresher, services } = controller(stored);
  const offline = offlineSession();
  const openSavedAccount = async () => ({ user: anna as User });
  const session = new SessionController({ ...services, offline, openSavedAccount });
  // Three attempts follow. The first gets no token and opens the saved account; the second gets a
  // token but no answer about the documents, and saved chats stay; the third learns that documents
  // have to be accepted, which closes them.
  refresher.refresh.mockResolvedValueOnce('transient-failure');
  authApi.getLegalStatus
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValue({ ...allowed, canUseAuthenticatedRuntime: false });
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(session.getSnapshot()).toMatchObject({ authState: 'authenticated', savedOnly: true });
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  expect(authApi.getLegalStatus).toHaveBeenCalledOnce();
  expect(session.getSnapshot()).toMatchObject({ authState: 'authenticated', savedOnly: true });
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  // An answer that forbids the workspace outweighs saved chats, while a failed request does not.
  // The offline session has to be ended exactly once on the way.
  expect(session.getSnapshot()).toMatchObject({ authState: 'unauthenticated', savedOnly: false });
  expect(offline.endOfflineSession).toHaveBeenCalledOnce();
  stop();
});

it.each(['me', 'getLegalStatus'] as const)('a lost response to %s does not end the restore', async (step) => {
  const { session, authApi, realtime } = controller(stored);
  let answerLate = (_value: object) => {};
  // A promise executor runs at once, so answerLate is the real resolver before the restore starts.
  // The first request stays open while later ones get the default answer.
  authApi[step].mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)));
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(14_000);
  expect(session.getSnapshot().authState).toBe('restoring');
  // This brings the clock to 31 seconds, enough for a second attempt although the first request is
  // still open. A restore that waited for the lost answer would stay in 'restoring'.
  await vi.advanceTimersByTimeAsync(17_000);
  expect(session.getSnapshot()).toMatchObject({ authState: 'authenticated', currentUser: anna });
  // The late answer contradicts what the second attempt found: another user, or a status that
  // grants nothing. It must change neither the user nor the state, and it must not open a second
  // connection.
  answerLate(step === 'me' ? { id: 'boris', email: 'boris@nadri.example' } : { documents: [] });
  // Advancing by zero moves no time but lets settled promises and timers already due run, so the
  // late answer has been handled before the checks.
  await vi.advanceTimersByTimeAsync(0);
  expect(session.getSnapshot()).toMatchObject({ authState: 'authenticated', currentUser: anna });
  expect(realtime.connect).toHaveBeenCalledTimes(1);
  stop();
});

it('lets a sign-in win over a restore under way', async () => {
  const { session, authApi } = controller(stored);
  let answer = (_user: object) => {};
  authApi.me.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const stop = session.startRestore();
  // The restore has to reach its own me() call first and take the open promise. Without this step
  // the sign-in below would take it and wait without end.
  await vi.advanceTimersByTimeAsync(0);
  await session.handleAuthSuccess('newer');
  // The restore now learns of Boris, but Anna signed in after it had asked. The newer sign-in
  // wins, so this answer is dropped.
  answer({ id: 'boris', email: 'boris@nadri.example' });
  await vi.advanceTimersByTimeAsync(0);
  expect(session.getSnapshot().currentUser).toEqual(anna);
  stop();
});

it('accepts documents also when the token has ended over them', async () => {
  const { session, authApi, refresher } = controller(stored);
  // The first call is refused with 401. The controller is expected to refresh the token once and
  // repeat the call, so that the caller sees the second answer and no error.
  authApi.acceptLegalDocuments.mockRejectedValueOnce(new ApiError('Unauthorized', 401));
  expect(await session.acceptLegalDocuments(['terms'], 'request')).toBe(allowed);
  expect(refresher.refresh).toHaveBeenCalledTimes(1);
  const [first, second] = authApi.acceptLegalDocuments.mock.calls;
  // The repeat must carry the same arguments, 'request' included, so that it is the same request
  // sent again and not a new one.
  expect(second).toEqual(first);
});

it('says why a sign-in failed', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { session, authApi, services } = controller(stored);
  authApi.me.mockRejectedValueOnce(new ApiError('Request failed with status 500', 500));
  await session.handleAuthSuccess('access');
  expect(session.getSnapshot()).toMatchObject({
    authState: 'unauthenticated',
    sessionMessage: 'Сервис временно недоступен. Попробуйте ещё раз позже.',
  });
  // A failed sign-in must not leave its token behind, or the next start would find a stored
  // session. The message shown is a text for the user, not the text of the error.
  expect(services.getSession()).toBeNull();
});

it('holds the workspace back until the documents are accepted', async () => {
  const { session, authApi, realtime } = controller(stored);
  const waiting = { ...allowed, canUseAuthenticatedRuntime: false };
  // The two answers separate "could not be checked" from "checked and refused". The first sets
  // legalStatusUnavailable with no status; the second clears it and keeps the status, so the
  // documents can be shown.
  authApi.getLegalStatus.mockRejectedValueOnce(new Error('down')).mockResolvedValueOnce(waiting);
  await session.handleAuthSuccess('access');
  expect(session.getSnapshot()).toMatchObject({ legalStatusUnavailable: true, legalStatus: null });
  await session.retryLegalStatus();
  expect(session.getSnapshot()).toMatchObject({ legalStatusUnavailable: false, legalStatus: waiting });
  // Knowing the status is not enough to connect. The realtime connection has to wait for
  // handleLegalAccepted, which brings a status that allows the workspace.
  expect(realtime.connect).not.toHaveBeenCalled();
  session.handleLegalAccepted(allowed);
  expect(session.getSnapshot().authState).toBe('authenticated');
  expect(realtime.connect).toHaveBeenCalledWith('access');
});

it('asks again for documents that could not be checked, also after the first sign-in on a computer', async () => {
  const { authApi, services } = controller(stored);
  let isStored = false;
  const getSession = () => (isStored ? stored : null);
  const session = new SessionController({ ...services, getSession });
  const stop = session.startRestore();
  // The session appears only after startRestore() has found none. The running restore must
  // therefore look at the stored session again later instead of giving up on what it saw at the
  // start.
  isStored = true;
  authApi.getLegalStatus.mockRejectedValueOnce(new Error('down'));
  await session.handleAuthSuccess('access');
  expect(session.getSnapshot().legalStatusUnavailable).toBe(true);
  // Nobody calls retryLegalStatus here, so the repeated question has to come from the restore's
  // own timer.
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  expect(session.getSnapshot()).toMatchObject({ authState: 'authenticated', legalStatusUnavailable: false });
  stop();
});

it('keeps the workspace open when an older question for the documents fails late', async () => {
  const { session, authApi } = controller(stored);
  const stop = session.startRestore();
  authApi.getLegalStatus.mockRejectedValueOnce(new Error('down'));
  await vi.advanceTimersByTimeAsync(0);
  let fail = (_error: Error) => {};
  authApi.getLegalStatus.mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  // Two questions are now in play: this one stays open, while the restore's timer asks again and
  // gets the default answer that opens the workspace. The failure of the older one must then
  // merely clear legalRetryPending, not set the workspace back.
  const checking = session.retryLegalStatus();
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  expect(session.getSnapshot().authState).toBe('authenticated');
  fail(new Error('No answer'));
  await checking;
  expect(session.getSnapshot()).toMatchObject({ authState: 'authenticated', legalRetryPending: false });
  stop();
});

it('lets an account that signs in while the documents of another are checked check its own', async () => {
  const { session, authApi } = controller(stored);
  // This failure is the lasting default, while the one-time answer prepared later is for Anna's
  // retry alone. Boris's own check therefore fails, which makes it visible whose answer has been
  // used.
  authApi.getLegalStatus.mockRejectedValue(new Error('down'));
  await session.handleAuthSuccess(tokenOf('anna'));
  let answer = (_status: object) => {};
  authApi.getLegalStatus.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const checking = session.retryLegalStatus();
  // The token names another user, so the account changes while Anna's check is open. Her "allowed"
  // must not let Boris in: he stays at legalStatusUnavailable, and the pending mark must not hang
  // on.
  session.handleRefreshedToken(tokenOf('boris'));
  await vi.advanceTimersByTimeAsync(0);
  answer(allowed);
  await checking;
  expect(session.getSnapshot()).toMatchObject({ legalStatusUnavailable: true, legalRetryPending: false });
});

// A 401 confirms that the session is gone, so it counts as a successful sign-out. No answer
// confirms nothing, so the user stays signed in with attachments and stored session untouched.
it.each([
  { name: 'no answer', error: new Error('Failed to fetch'), left: false },
  { name: 'a session the service has forgotten', error: new ApiError('Unauthorized', 401), left: true },
])('signs out only when the service confirms it: $name', async ({ error, left }) => {
  const { session, authApi, services } = controller(stored);
  await session.handleAuthSuccess('access');
  authApi.logoutSession.mockRejectedValue(error);
  // The registry is imported and not built anew for each test, so the first case leaves its entry
  // behind. The second case sets the same key again, and the size shows whether the sign-out
  // emptied the registry.
  attachmentRegistry.set('url', {} as never);
  await session.logout();
  expect(attachmentRegistry.size).toBe(left ? 0 : 1);
  expect(session.getSnapshot().authState).toBe(left ? 'unauthenticated' : 'authenticated');
  expect(services.getSession()).toEqual(left ? null : stored);
});

/**
 * The users' tokens differ in sub alone; the sessionId is the same, so a change of account has to
 * be recognised by the user. The test further up can use this constant because test bodies run
 * after the whole module has been evaluated.
 */
const tokenOf = (userId: string) => `x.${btoa(JSON.stringify({ sub: userId, sessionId: '1' }))}.x`;

it('learns that the address was confirmed in a browser, and then asks no more', async () => {
  const { session, authApi } = controller(stored);
  authApi.me.mockResolvedValue({ ...anna, emailVerifiedAt: null });
  await session.handleAuthSuccess('access');
  // The first check fails and must neither end the session nor count as an answer, or the next
  // check would not ask the service.
  authApi.me.mockRejectedValueOnce(new Error('Failed to fetch'));
  await session.checkUser();
  authApi.me.mockClear().mockResolvedValue({ ...anna, emailVerifiedAt: '2026-12-25T00:00:00.000Z' });
  // Two checks may lead to one request: the first learns of the confirmation and the second has
  // nothing left to ask. mockClear has dropped the earlier calls, so the count starts from zero
  // here.
  for (let time = 0; time < 2; time++) await session.checkUser();
  expect(session.getSnapshot().currentUser?.emailVerifiedAt).toBeTruthy();
  expect(authApi.me).toHaveBeenCalledTimes(1);
});

it('learns from the refusal of another mail that the address is confirmed', async () => {
  const { session, authApi } = controller(stored);
  authApi.me.mockResolvedValue({ ...anna, emailVerifiedAt: null });
  await session.handleAuthSuccess('access');
  authApi.me.mockResolvedValue({ ...anna, emailVerifiedAt: '2026-12-25T00:00:00.000Z' });
  // sent: false means that no mail went out. The controller is expected to take this as a hint and
  // read the user again, which brings the confirmed address.
  authApi.resendVerificationEmail.mockResolvedValue({ sent: false });
  await session.handleResendVerificationEmail();
  expect(session.getSnapshot().currentUser?.emailVerifiedAt).toBeTruthy();
});

it('shows a name that was changed on another device once the user comes back to the window', async () => {
  const { session, authApi } = controller(stored);
  authApi.me.mockResolvedValue({ ...anna, displayName: 'Анна' });
  await session.handleAuthSuccess('access');
  // A laptop that wakes is looked at before it is connected.
  authApi.me.mockRejectedValueOnce(new Error('Failed to fetch'));
  // The failed check must not hold up the next one, which follows without the clock having moved.
  // A pause counted from the failed attempt would leave the old name on screen.
  await session.checkUser();
  authApi.me.mockResolvedValue({ ...anna, displayName: 'Аня' });
  await session.checkUser();
  expect(session.getSnapshot().currentUser?.displayName).toBe('Аня');
});

it('shows the user under the new name, whether or not the saved profile contains it', async () => {
  const { session, authApi } = controller(stored);
  authApi.me.mockResolvedValue({ ...anna, displayName: 'Анна' });
  await session.handleAuthSuccess('access');
  authApi.me.mockResolvedValue({ ...anna, displayName: 'Аня' });
  // The saved profile has a firstName but no displayName, so the new name can come only from
  // asking the service again. updateUser is not awaited, hence the waiting for the snapshot.
  session.updateUser({ id: 'anna', firstName: 'Аня' } as OwnProfile);
  await vi.waitFor(() => expect(session.getSnapshot().currentUser?.displayName).toBe('Аня'));
});

it('keeps what was saved while an older record of the user was on its way', async () => {
  const { session, authApi } = controller(stored);
  await session.handleAuthSuccess('access');
  let answer = (_: object) => {};
  authApi.me.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  // This call takes the open promise prepared above, and the second updateUser gets the lasting
  // answer with '/new'. The order of the two calls decides which record is the older one.
  session.updateUser({ id: 'anna', avatarUrl: '/old' } as OwnProfile);
  authApi.me.mockResolvedValue({ ...anna, avatarUrl: '/new', displayName: 'Аня' });
  session.updateUser({ id: 'anna', avatarUrl: '/new' } as OwnProfile);
  await vi.waitFor(() => expect(session.getSnapshot().currentUser?.displayName).toBe('Аня'));
  // The older record arrives last with the old picture and name. Records have to be ranked by when
  // they were asked for, not by when they arrive, or this one would undo what was saved.
  answer({ ...anna, avatarUrl: '/old', displayName: 'Анна' });
  await vi.advanceTimersByTimeAsync(0);
  expect(session.getSnapshot().currentUser).toMatchObject({ avatarUrl: '/new', displayName: 'Аня' });
});

it('restores the session when the service is back, also from the sign-in screen', async () => {
  const { refresher, services } = controller(stored);
  const session = new SessionController({
    ...services,
    offline: offlineSession(),
    // An answer without a user means that nothing saved can be opened, so the sign-in screen
    // appears. The restore has to keep running behind it and let the user in once a refresh
    // succeeds.
    openSavedAccount: async () => ({ message: null }),
  });
  refresher.refresh.mockResolvedValueOnce('transient-failure');
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(session.getSnapshot().authState).toBe('unauthenticated');
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  expect(session.getSnapshot().authState).toBe('authenticated');
  stop();
});

it('leaves a session that the sign-in screen has stored to that screen, which still gets the history', async () => {
  const { session, refresher } = controller(stored);
  // The refresh reports the session as expired, yet getSession still returns one, as it would if
  // the sign-in screen had just stored it. The restore must not pick that up over the next two
  // intervals.
  refresher.refresh.mockImplementationOnce(async () => {
    session.handleSessionExpired();
    return 'expired';
  });
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(2 * RESTORE_RETRY_MS);
  expect(refresher.refresh).toHaveBeenCalledOnce();
  await session.handleAuthSuccess(tokenOf('anna'));
  expect(session.getSnapshot().authState).toBe('authenticated');
  stop();
});

it('leaves it alone also when the service was away before, and the browser has saved nothing', async () => {
  const { refresher, services } = controller(stored);
  let accessToken = '';
  const session = new SessionController({
    ...services,
    // getSession reads the variable on each call, so the test can store a token midway, as a
    // sign-in screen does. It is empty at first: the session that the restore tries to bring back
    // is not known to the page.
    getSession: () => ({ accessToken, refreshToken: '' }),
    offline: offlineSession(),
    openSavedAccount: async () => ({ message: null }),
  });
  refresher.refresh.mockResolvedValueOnce('transient-failure');
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(session.getSnapshot().authState).toBe('unauthenticated');
  // The token appears between two attempts. The next one has to notice that it is not its own and
  // stay away, so refresh remains at one call even after two intervals.
  accessToken = tokenOf('anna');
  await vi.advanceTimersByTimeAsync(2 * RESTORE_RETRY_MS);
  expect(refresher.refresh).toHaveBeenCalledOnce();
  stop();
});

it('leaves it alone also when the service lets the session before in just then', async () => {
  const { authApi, refresher, realtime, services } = controller(stored);
  let accessToken = '';
  const session = new SessionController({
    ...services,
    getSession: () => ({ accessToken, refreshToken: '' }),
    offline: offlineSession(),
  });
  refresher.refresh.mockImplementationOnce(async () => {
    accessToken = tokenOf('anna');
    session.handleRefreshedToken(accessToken);
    return 'success';
  });
  let answer = (_user: object) => {};
  authApi.me.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(0);
  // The stored token becomes that of Boris while the question about Anna is still open. When her
  // answer comes, the restore has to compare it with what is stored now, and must not connect.
  accessToken = tokenOf('boris');
  answer(anna);
  await vi.advanceTimersByTimeAsync(0);
  expect(realtime.connect).not.toHaveBeenCalled();
  stop();
});

it('opens no workspace for a slow sign-in that may still fail', async () => {
  const { session, authApi, refresher, realtime } = controller(stored);
  refresher.refresh.mockImplementationOnce(async () => {
    session.handleSessionExpired();
    return 'expired';
  });
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(0);
  authApi.me.mockReturnValueOnce(new Promise(() => {}));
  // Not awaited, because me() will not answer and the promise would stay open. The token is
  // already known at this point, and the restore must not take it as proof of a finished sign-in.
  void session.handleAuthSuccess(tokenOf('anna'));
  await vi.advanceTimersByTimeAsync(2 * RESTORE_RETRY_MS);
  expect(realtime.connect).not.toHaveBeenCalled();
  stop();
});

it('asks to be notified again when a sign-out could not be confirmed', async () => {
  const { authApi, services } = controller(stored);
  const webPush = { unbind: vi.fn(), endAtOnce: vi.fn(), rebind: vi.fn() };
  const session = new SessionController({ ...services, webPush });
  await session.handleAuthSuccess(tokenOf('anna'));
  authApi.logoutSession.mockRejectedValueOnce(new Error('offline'));
  // The rejection is used up by the first sign-out, so the second one succeeds. Notifications are
  // unbound before both, but bound again only after the failure, when the user remains signed in.
  for (const isConfirmed of [false, true]) expect(await session.logout()).toBe(isConfirmed);
  expect(webPush.unbind).toHaveBeenCalledTimes(2);
  expect(webPush.rebind).toHaveBeenCalledOnce();
});

it('keeps the services of an expired account until another one signs in', async () => {
  const { session } = controller(stored);
  const account = () => session.getSnapshot().account;
  await session.handleAuthSuccess(tokenOf('anna'));
  const first = account();
  // Expiry withdraws the authorization but keeps the account object, so work that hangs on it can
  // go on when the same user returns. The next sign-in as Anna must bring back the very same
  // object, unclosed.
  session.handleSessionExpired();
  expect(first?.authorize).toHaveBeenLastCalledWith(null);
  await session.handleAuthSuccess(tokenOf('anna'));
  expect(account()).toBe(first);
  expect(first?.close).not.toHaveBeenCalled();

  session.handleSessionExpired();
  // Another user ends the reuse: the old services are closed and new ones are made. A sign-out
  // goes further and leaves no account at all.
  await session.handleAuthSuccess(tokenOf('boris'));
  expect(first?.close).toHaveBeenCalled();
  expect(account()?.userId).toBe('boris');
  await session.logout();
  expect(account()).toBeNull();
});

it.each(['is signed in', 'is shown from what the browser has saved'])(
  'keeps nothing of Anna, who %s, when the next token is that of Boris',
  async (state) => {
    const { authApi, refresher, realtime, services } = controller(stored);
    let accessToken = tokenOf('anna');
    const session = new SessionController({
      ...services,
      getSession: () => ({ accessToken, refreshToken: '' }),
      offline: offlineSession(),
      openSavedAccount: async () => ({ user: anna as User }),
    });
    const opened: unknown[] = [];
    // Records each pair of user and services as it is opened. A mix, such as Anna's user with the
    // services of Boris, would show up in this list even if a later snapshot looked right.
    const stopFollowing = new SignedInAccount(session, (user, account) => {
      opened.push({ user: user.id, services: account.userId });
      return { services: account, start: () => () => {}, forget: async () => {} } as unknown as Account;
    }).follow();
    // The only difference between the two cases: a failed refresh opens Anna from what is saved, a
    // successful one signs her in. The expectations after that are the same.
    if (state !== 'is signed in') refresher.refresh.mockResolvedValueOnce('transient-failure');
    const stop = session.startRestore();
    await vi.advanceTimersByTimeAsync(0);
    expect(opened).toEqual([{ user: 'anna', services: 'anna' }]);

    // In the signed-in case Anna's connection has been opened already; clearing the mock leaves
    // only what happens for Boris.
    realtime.connect.mockClear();
    let answer = (_user: object) => {};
    authApi.me.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
    accessToken = tokenOf('boris');
    session.handleRefreshedToken(accessToken);
    // Asks for a connection before it is known who the token's user is. Until me() has answered,
    // the snapshot must show nobody and no connection may be opened.
    session.renewConnection(accessToken);
    await vi.advanceTimersByTimeAsync(0);
    expect(session.getSnapshot()).toMatchObject({ authState: 'restoring', currentUser: null });
    expect(realtime.connect).not.toHaveBeenCalled();
    answer({ id: 'boris', email: 'boris@nadri.example' });
    await vi.advanceTimersByTimeAsync(0);
    // Anna's entry is skipped; exactly one more opening must follow, with user and services both
    // belonging to Boris.
    expect(opened.slice(1)).toEqual([{ user: 'boris', services: 'boris' }]);
    expect(realtime.connect).toHaveBeenCalledExactlyOnceWith(accessToken);
    stop();
    stopFollowing();
  },
);

it.each([
  ['late', true],
  ['never', false],
])('does not sign out the next account when the confirmation for the last one comes %s', async (_, comes) => {
  const { session, authApi } = controller(stored);
  await session.handleAuthSuccess(tokenOf('anna'));
  let answer = () => {};
  authApi.logoutSession.mockReturnValue(
    new Promise<void>((resolve, reject) => {
      // Each case settles the request at the same later moment, either by confirming the sign-out
      // or by failing. Both happen after Boris has signed in, and logout() still has to report
      // Anna's own outcome.
      answer = comes ? resolve : () => reject(new Error('no answer'));
    }),
  );
  const leaving = session.logout();
  expect(session.getSnapshot().signingOut).toBe(true);
  // The request goes out some steps after logout() has been called. Without waiting for it, the
  // session would expire before the service was asked, which is a different case.
  await vi.waitFor(() => expect(authApi.logoutSession).toHaveBeenCalled());
  session.handleSessionExpired();
  await session.handleAuthSuccess(tokenOf('boris'));
  answer();
  expect(await leaving).toBe(comes);
  const { authState, account, connectionNotice } = session.getSnapshot();
  expect([authState, account?.userId, connectionNotice]).toEqual(['authenticated', 'boris', null]);
});

/**
 * Starts a refresh schedule on a fake socket. The expiry is a function evaluated on each read:
 * Date.now() + 15 minutes acts like a service that hands out a fresh token each time, while NOW +
 * 15 minutes is one token that grows old. The map keeps one listener per event name, and tests
 * fire events by calling it.
 */
function schedule(expiry: () => number, connected = true) {
  const listeners = new Map<string, (payload?: unknown) => void>();
  const refresh = vi.fn().mockResolvedValue('success');
  const stop = startTokenRefreshSchedule({
    accessToken: () => tokenUntil(expiry()),
    refresh,
    realtime: {
      connected,
      on: (event: string, listener: never) => void listeners.set(event, listener),
      off: (event: string) => void listeners.delete(event),
    } as never,
    onRealtimeReady: () => {},
  });
  return { refresh, stop, listeners };
}

// With the clock three hours ahead, each new token looks long expired; 11 calls in 10 minutes
// allow about one a minute plus the first. A token of 90 days would need a delay of 7,776,000,000
// ms, more than the 2,147,483,647 ms a timer can hold; a delay too long fires at once, so it
// cannot be handed to setTimeout as it is.
it.each([
  { name: 'a clock three hours ahead', life: -180 * MINUTE, most: 11 },
  { name: 'a token that lives for months', life: 90 * 24 * 60 * MINUTE, most: 0 },
])('does not refresh without end for $name', async ({ life, most }) => {
  const { refresh, stop } = schedule(() => Date.now() + life);
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(refresh.mock.calls.length).toBeLessThanOrEqual(most);
  stop();
});

it('leaves a token alone that another refresh has just brought, whatever the clock says', async () => {
  const { refresh, stop } = schedule(() => Date.now() - 180 * MINUTE);
  // Announces that a refresh made elsewhere has brought a new token. By the clock that token
  // expired 180 minutes ago, yet the schedule has to leave it alone; the check ends one
  // millisecond short of a full minute.
  window.dispatchEvent(new Event('nadri:session-refreshed'));
  await vi.advanceTimersByTimeAsync(MINUTE - 1);
  expect(refresh).not.toHaveBeenCalled();
  stop();
});

it('tries soon again while the socket is closed and the service away', async () => {
  const { refresh, stop, listeners } = schedule(() => NOW + 15 * MINUTE, false);
  refresh.mockResolvedValue('transient-failure');
  // Socket.IO gives this reason when the server closes the connection, and its client does not
  // reconnect by itself then. The schedule therefore has to act, although the token is good for
  // another 15 minutes.
  listeners.get('disconnect')?.({ reason: 'io server disconnect' });
  await vi.advanceTimersByTimeAsync(31_000);
  expect(refresh).toHaveBeenCalledTimes(3);
  stop();
  await vi.advanceTimersByTimeAsync(MINUTE);
  // After stop() a whole minute must bring no further attempt, and every listener must be gone, or
  // a schedule that has ended would go on refreshing.
  expect(refresh).toHaveBeenCalledTimes(3);
  expect(listeners.size).toBe(0);
});

it('leaves a service that is down for hours in peace', async () => {
  const { refresh, stop } = schedule(() => NOW);
  refresh.mockResolvedValue('transient-failure');
  await vi.advanceTimersByTimeAsync(180 * MINUTE);
  // The bounds describe a pace: over 180 minutes, 60 calls are one every 3 minutes and 200 one
  // every 54 seconds. The service is neither given up nor flooded.
  expect(refresh.mock.calls.length).toBeGreaterThan(60);
  expect(refresh.mock.calls.length).toBeLessThan(200);
  stop();
});

it('asks for new tokens now and then while the service closes every connection', async () => {
  const { refresh, stop, listeners } = schedule(() => Date.now() + 15 * MINUTE);
  // One refused connection fires two events, and together they may cause one refresh, as the check
  // right after the first close() shows.
  const close = () => {
    listeners.get('auth:error')?.();
    listeners.get('disconnect')?.({ reason: 'io server disconnect' });
  };
  refresh.mockImplementation(async () => {
    // The new token opens a connection.
    setTimeout(close, 50);
    return 'success';
  });
  close();
  expect(refresh).toHaveBeenCalledOnce();
  // Each refresh succeeds and is followed 50 ms later by another closed connection. Without a
  // brake that would be up to 1200 refreshes a minute; three to five are expected.
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(refresh.mock.calls.length).toBeGreaterThan(2);
  expect(refresh.mock.calls.length).toBeLessThan(6);
  stop();
});

it.each([
  ['the service has closed two connections in a row', 'success'],
  ['the service was away', 'transient-failure'],
])('connects again soon when %s, also if the user looks at another tab meanwhile', async (_, outcome) => {
  const { refresh, stop, listeners } = schedule(() => Date.now() + 15 * MINUTE, false);
  refresh.mockResolvedValueOnce(outcome);
  listeners.get('disconnect')?.({ reason: 'io server disconnect' });
  await vi.advanceTimersByTimeAsync(1_000);
  if (outcome === 'success') listeners.get('disconnect')?.({ reason: 'io server disconnect' });
  // Looking at another tab must neither cancel the attempt that is waiting nor add one of its own.
  // Both cases end at exactly two calls: the first, and the delayed one.
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(refresh).toHaveBeenCalledTimes(2);
  stop();
});

it('signs out once what was written is safe, or when asked again', async () => {
  vi.useFakeTimers();
  const { authApi, realtime, services } = controller(stored);
  let finish = () => {};
  // Each call replaces finish, so finish() releases the latest wait only. Until a test calls it,
  // the last words remain unsent.
  const sendLastWords = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  const session = new SessionController({ ...services, sendLastWords });
  await session.handleAuthSuccess(tokenOf('anna'));

  void session.logout();
  // Nobody hears on who has left.
  expect(realtime.announceClosing).toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(15_000);
  // The user has stayed, and written more since.
  session.clearConnectionNotice();
  // Since the notice was cleared, this counts as a new sign-out: the last words are tried again
  // for 15 seconds, and the service is still not asked. Had the notice stayed, a further logout()
  // would have gone through, as the one after it does.
  const refused = session.logout();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await refused).toBe(false);
  expect(sendLastWords).toHaveBeenCalledTimes(2);
  expect(session.getSnapshot().connectionNotice).toContain('ещё не отправлены');
  expect(authApi.logoutSession).not.toHaveBeenCalled();
  // The notice is on screen now, so asking once more means leaving without the unsent words. No
  // timer is moved, which shows that it does not wait again.
  expect(await session.logout()).toBe(true);

  await session.handleAuthSuccess(tokenOf('anna'));
  // Ending all sessions goes ahead at once, although the promise of the last words is still open
  // and the clock stands still.
  expect(await session.logout(true)).toBe(true);

  await session.handleAuthSuccess(tokenOf('anna'));
  const leaving = session.logout();
  await vi.advanceTimersByTimeAsync(1_000);
  // The earlier sign-out accounts for this one call; logout(true) uses logoutAll instead. The
  // count rises to two only after finish() has let the words out.
  expect(authApi.logoutSession).toHaveBeenCalledOnce();
  finish();
  expect(await leaving).toBe(true);
  expect(authApi.logoutSession).toHaveBeenCalledTimes(2);
});

it('tells the next user nothing of what the one before could not send', async () => {
  const { realtime, services } = controller(stored);
  const session = new SessionController({ ...services, sendLastWords: () => new Promise(() => {}) });
  await session.handleAuthSuccess(tokenOf('anna'));
  // Anna's first sign-out hangs on words that do not go out, and the second one overtakes it. When
  // the 15 seconds of the first run out, Boris is already signed in and must neither see a notice
  // nor have his connection announced as closing.
  const leaving = session.logout();
  await session.logout(true);
  await session.handleAuthSuccess(tokenOf('boris'));
  realtime.announceClosing.mockClear();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await leaving).toBe(true);
  expect(session.getSnapshot().connectionNotice).toBeNull();
  expect(realtime.announceClosing).not.toHaveBeenCalled();
});

it.each([
  ['session ends while the last words go out', 'early'],
  ['session ends while the service is asked in vain', 'late'],
  ['page was left meanwhile, and is shown again', 'hidden'],
])('leaves nothing of whoever signs out when their %s', async (_, moment) => {
  const { authApi, services } = controller(stored);
  const webPush = { unbind: vi.fn(), endAtOnce: vi.fn(), rebind: vi.fn() };
  // Stands for a session that ends on its own: the token goes first, then the controller is told.
  // It refers to the session declared below, which works because it runs only after that has been
  // assigned.
  const end = async () => {
    services.removeToken();
    session.handleSessionExpired();
  };
  const session: SessionController = new SessionController({
    ...services,
    webPush,
    sendLastWords: moment === 'early' ? end : async () => {},
  });
  await session.handleAuthSuccess(tokenOf('anna'));
  authApi.logoutSession.mockImplementationOnce(async () => {
    if (moment === 'hidden') window.dispatchEvent(new Event('pagehide'));
    else await end();
    // In the 'late' and 'hidden' cases the request fails after the session has ended or the page
    // was left. It still counts as signed out: no message about an expired session, and no
    // notifications bound again for someone who has gone.
    throw new Error('Failed to fetch');
  });
  expect(await session.logout()).toBe(true);
  expect(session.getSnapshot()).toMatchObject({ account: null, sessionMessage: null, signingOut: false });
  expect(webPush.rebind).not.toHaveBeenCalled();
});

it.each([
  [
    'quits the application while the last words go out',
    finishBeforeClosing,
    () => new Promise<void>(() => {}),
  ],
  ['quits the application while the service is asked', finishBeforeClosing, async () => {}],
  [
    'closes the tab',
    async () => window.dispatchEvent(new Event('pagehide')),
    () => new Promise<void>(() => {}),
  ],
])('signs out whoever %s', async (_, close, sendLastWords) => {
  const { authApi, services } = controller(stored);
  const session = new SessionController({ ...services, sendLastWords });
  await session.handleAuthSuccess(tokenOf('anna'));
  // The service does not answer, so what is checked below cannot depend on its confirmation.
  authApi.logoutSession.mockReturnValueOnce(new Promise(() => {}));
  void session.logout();
  await vi.advanceTimersByTimeAsync(0);
  // Not awaited, because a page that closes may get no further turn. The request, the removal of
  // the token and the deletion of the account must all have happened by the time close() returns.
  void close();
  expect(authApi.logoutSession).toHaveBeenCalled();
  expect(services.getSession()).toBeNull();
  // What they have left here is deleted with it.
  expect(session.getSnapshot().account).toBeNull();
});

it.each([
  ['closed the tab without a connection', 'leave'],
  ['was told that the sign-out had failed, and closed a browser too busy to tell the page', 'fail'],
  ['was told that the sign-in had failed', 'enter'],
])('opens nothing for the next user of a browser whose last one %s', async (_, what) => {
  let isLeaving = false;
  // This object plays the part of what the browser keeps between visits. All controllers below
  // share it, so the mark set for the user who left is still found by each later start.
  const offline = {
    ...offlineSession(),
    setLeaving: (is: boolean) => {
      isLeaving = is;
    },
    isLeaving: () => isLeaving,
  };
  const before = controller(stored);
  const left = new SessionController({ ...before.services, offline });
  const lost = new TypeError('Failed to fetch');
  if (what === 'enter') before.authApi.me.mockRejectedValueOnce(lost);
  await left.handleAuthSuccess(tokenOf('anna'));
  before.authApi.logoutSession.mockRejectedValue(lost);
  if (what !== 'enter') void left.logout();
  if (what === 'leave') window.dispatchEvent(new Event('pagehide'));
  await vi.advanceTimersByTimeAsync(0);

  // The browser still has the cookie.
  for (const start of ['without the service', 'with a lost request', 'at last']) {
    const { authApi, refresher, realtime, services } = controller(stored);
    if (start === 'without the service') refresher.refresh.mockResolvedValue('transient-failure');
    if (start === 'with a lost request') authApi.logoutSession.mockRejectedValue(lost);
    // Saved chats of Anna could be opened on each start, so the checks below prove that the mark
    // comes before them.
    const openSavedAccount = async () => ({ user: anna as User });
    const session = new SessionController({ ...services, offline, openSavedAccount });
    const stop = session.startRestore();
    await vi.advanceTimersByTimeAsync(2 * RESTORE_RETRY_MS);
    expect(authApi.logoutSession).toHaveBeenCalledTimes(start === 'without the service' ? 0 : 1);
    expect(session.getSnapshot()).toMatchObject({ authState: 'unauthenticated', account: null });
    expect(services.getSession()).toBeNull();
    expect(realtime.connect).not.toHaveBeenCalled();
    stop();
  }
});

// A sign-out that has failed stays the user's wish: leaving the page carries it out, and a
// connection that returns does not cancel it. Only clearing the notice, which means that the user
// goes on working, takes it back.
it.each<[string, (session: SessionController) => void, boolean]>([
  ['closes the page instead of trying again', () => {}, true],
  ['closes it when the connection is back', (session) => session.handleRecovered(), true],
  ['has gone on', (session) => session.clearConnectionNotice(), false],
])('signs out whoever was told that it has failed, and %s', async (_, before, isOut) => {
  const { authApi, services } = controller(stored);
  const session = new SessionController(services);
  await session.handleAuthSuccess(tokenOf('anna'));
  authApi.logoutSession.mockRejectedValue(new TypeError('Failed to fetch'));
  expect(await session.logout()).toBe(false);
  await vi.advanceTimersByTimeAsync(10_000);
  before(session);
  window.dispatchEvent(new Event('pagehide'));
  expect(services.getSession() === null).toBe(isOut);
});

it('keeps whoever is asked whether to wait for unsent words, and shuts the computer down instead, signed in', async () => {
  const { services } = controller(stored);
  const session = new SessionController({ ...services, sendLastWords: () => new Promise(() => {}) });
  await session.handleAuthSuccess(tokenOf('anna'));
  void session.logout();
  // After 15 seconds the sign-out is no longer under way but waits for the user's answer. Closing
  // now is not that answer, so the account and its unsent words stay, unlike a close while the
  // words are still going out.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(session.getSnapshot().connectionNotice).toContain('нажмите «Выйти» ещё раз');
  void finishBeforeClosing();
  window.dispatchEvent(new Event('pagehide'));
  expect(services.getSession()).not.toBeNull();
  expect(session.getSnapshot().account).not.toBeNull();
});

it('lets the next user of a browser sign in at once, whose session no late answer can end', async () => {
  const { authApi, services } = controller(stored);
  // The sign-out left over from the last visit gets no answer. The sign-in screen has to appear
  // without waiting for it, with nobody's account open.
  authApi.logoutSession.mockReturnValue(new Promise(() => {}));
  const session = new SessionController({
    ...services,
    offline: { ...offlineSession(), isLeaving: () => true },
  });
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(0);
  expect(authApi.logoutSession).toHaveBeenCalledOnce();
  expect(session.getSnapshot()).toMatchObject({ authState: 'unauthenticated', account: null });
  stop();
});

it('ends all sessions also for whoever closes the tab before the service was asked', async () => {
  const { authApi, services } = controller(stored);
  // Unbinding does not finish, so logout(true) is stuck before it asks the service. Leaving the
  // page has to send the request at once, and still as logoutAll, because the wish to end all
  // sessions must not shrink to this one.
  const webPush = { unbind: () => new Promise<void>(() => {}), endAtOnce() {}, rebind: async () => {} };
  const session = new SessionController({ ...services, webPush });
  await session.handleAuthSuccess(tokenOf('anna'));
  authApi.logoutAll.mockResolvedValue({});
  void session.logout(true);
  window.dispatchEvent(new Event('pagehide'));
  expect(authApi.logoutAll).toHaveBeenCalledOnce();
});

/** With the mark that all tabs share. */
function browserOf(services: SessionDependencies) {
  // setLeaving and isLeaving share this variable, so the controller reads back the mark it has
  // set. Each call of browserOf starts with a mark of its own.
  let isLeaving = false;
  const setLeaving = (is: boolean) => {
    isLeaving = is;
  };
  const offline = { ...offlineSession(), setLeaving, isLeaving: () => isLeaving };
  return new SessionController({
    ...services,
    offline,
    openSavedAccount: async () => ({ user: anna as User }),
  });
}

it.each([
  ['the service was away', true],
  ['there was no network', false],
])('lets the last words out before it signs out of saved chats, when %s', async (_, isOnline) => {
  const { authApi, refresher, services } = controller(stored);
  const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(isOnline);
  refresher.refresh.mockResolvedValueOnce('transient-failure');
  authApi.logoutSession.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  // The last words do not go out here, so once the service is back the remembered sign-out has to
  // stop at them. Signing out straight away would drop what was written in the saved chats.
  const session = browserOf({ ...services, sendLastWords: () => new Promise(() => {}) });
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(session.getSnapshot().savedOnly).toBe(true);
  void session.logout();
  await vi.advanceTimersByTimeAsync(1_000);
  network.mockReturnValue(true);
  // Two intervals leave time for the restore to succeed and for the 15 seconds given to the last
  // words. The user ends up signed in again, with a notice about what is unsent.
  await vi.advanceTimersByTimeAsync(2 * RESTORE_RETRY_MS);
  expect(session.getSnapshot()).toMatchObject({ authState: 'authenticated', savedOnly: false });
  expect(session.getSnapshot().connectionNotice).toContain('ещё не отправлены');
  stop();
});

it('does not repeat a sign-out in vain while the service still keeps the user out', async () => {
  const { authApi, services } = controller(stored);
  const down = new ApiError('Request failed with status 500', 500);
  authApi.getLegalStatus.mockRejectedValue(down);
  authApi.logoutSession.mockRejectedValueOnce(down);
  const session = browserOf(services);
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(0);
  await session.logout();
  // Ten minutes hold 40 intervals of 15 seconds, and the question about the documents fails in all
  // of them. The sign-out must not be repeated meanwhile; it follows once that question is
  // answered, and then succeeds.
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(authApi.logoutSession).toHaveBeenCalledOnce();
  authApi.getLegalStatus.mockResolvedValue(allowed);
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  expect(session.getSnapshot()).toMatchObject({ authState: 'unauthenticated', account: null });
  stop();
});

it('does not end all sessions of somebody else whose cookie has come back', async () => {
  // The stored token is that of Boris from the start, while Anna is the one who signs in and asks
  // to end all sessions.
  const { authApi, services } = controller({ accessToken: tokenOf('boris'), refreshToken: '' });
  const session = browserOf(services);
  await session.handleAuthSuccess(tokenOf('anna'));
  authApi.logoutAll.mockRejectedValue(new TypeError('Failed to fetch'));
  expect(await session.logout(true)).toBe(false);
  // The next token belongs to Boris, so Anna's wish must not be applied to all his sessions.
  // logoutAll stays at her one failed call, and a single logoutSession ends just the session that
  // has come back.
  session.handleRefreshedToken(tokenOf('boris'));
  await vi.advanceTimersByTimeAsync(0);
  expect(authApi.logoutAll).toHaveBeenCalledOnce();
  expect(authApi.logoutSession).toHaveBeenCalledOnce();
});

it('remembers that somebody could not sign out at the documents, once the service is back', async () => {
  const { session, authApi, services } = controller(stored);
  const lost = new TypeError('Failed to fetch');
  authApi.getLegalStatus.mockRejectedValueOnce(lost);
  authApi.logoutSession.mockRejectedValueOnce(lost);
  const stop = session.startRestore();
  await vi.advanceTimersByTimeAsync(0);
  expect(await session.logout()).toBe(false);
  // The restore succeeds on this attempt and opens the workspace. The failed sign-out must not be
  // forgotten over that: the notice appears, and leaving the page then signs out.
  await vi.advanceTimersByTimeAsync(RESTORE_RETRY_MS);
  expect(session.getSnapshot().connectionNotice).toContain('Не удалось подтвердить выход');
  window.dispatchEvent(new Event('pagehide'));
  expect(services.getSession()).toBeNull();
  stop();
});

it('says nothing of a sign-out that the user has begun anew', async () => {
  const { services } = controller(stored);
  let finish = () => {};
  const sendLastWords = () => new Promise<void>((resolve) => (finish = resolve));
  const session = new SessionController({ ...services, sendLastWords });
  await session.handleAuthSuccess(tokenOf('anna'));
  // The second sign-out starts 10 seconds after the first. At 20 seconds the first one's limit of
  // 15 has passed, but the second has used up only 10, so the first must neither show a notice nor
  // end the one under way.
  for (let time = 0; time < 2; time++) {
    void session.logout();
    await vi.advanceTimersByTimeAsync(10_000);
  }
  // Takes back a sign-out that has failed, but none that is under way.
  session.clearConnectionNotice();
  expect(session.getSnapshot().signingOut).toBe(true);
  finish();
  await vi.advanceTimersByTimeAsync(0);
  expect(session.getSnapshot().authState).toBe('unauthenticated');
});
