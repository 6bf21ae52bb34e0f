/*
 * Drives `QrLogin` through whole attempts against a simulated service, with real key pairs and
 * sealed envelopes. `service` remembers the request it created and approves it at the first poll,
 * while `waitingService` leaves it pending; the transport for the history is replaced as well. The
 * cases cover a wrong clock, a history that fails or is declined, a swapped key and the closing of
 * the application. Timers are simulated, and `vi.waitFor` moves them on while it waits.
 */
import { b64, randomBytes } from '@nadri/shared/e2ee/encoding';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { finishBeforeClosing } from '../core/closing';
import {
  exportLoginPublicKey,
  generateLoginKeyPair,
  HISTORY_DECLINED,
  type QrLoginRequest,
  sealLoginEnvelope,
} from '../e2ee/devices/qr-login';
import { cryptoNetworkError } from '../e2ee/transport-errors';
import { QrLogin } from './qr-login';

const SERVICE_TIME = Date.UTC(2026, 11, 25);
/**
 * Times are given by the service's clock, from which a test can set the computer's own apart.
 */
const after = (milliseconds: number) => new Date(SERVICE_TIME + milliseconds).toISOString();

const invitation = {
  format: 'nadri-device-qr-v1',
  id: crypto.randomUUID(),
  userId: 'anna',
  secret: b64(randomBytes(32)),
  authorizerDeviceId: crypto.randomUUID(),
  authorizerPublicKey: b64(randomBytes(32)),
  checkpoint: { version: 1, eventHash: 'a'.repeat(64), identityFingerprint: 'b'.repeat(64) },
  expiresAt: after(540_000),
};

/** A service whose phone approves at once. */
function service() {
  // Set by `create` and needed by `poll`, so the order of the calls matters.
  let request: QrLoginRequest;
  return vi.fn(async (action: string, body: object): Promise<object> => {
    if (action === 'create') {
      const { publicKey } = body as QrLoginRequest;
      request = {
        id: crypto.randomUUID(),
        status: 'pending',
        expiresAt: after(180_000),
        publicKey,
        deviceLabel: 'Nadri Desktop',
      };
      return request;
    }
    if (action === 'poll') {
      // Sealed for the key that the attempt sent, so its real decryption is put to work.
      return { ...request, status: 'approved', ciphertext: await sealLoginEnvelope(request, invitation) };
    }
    // Answers `consume`; the user id has to equal that of the invitation, or the attempt ends as a
    // mismatch.
    return { accessToken: 'access', refreshToken: 'refresh', userId: 'anna' };
  });
}

/** A service whose phone hasn't answered yet. */
const waitingService = () =>
  vi.fn(
    async (action: string, body: object): Promise<object> =>
      action === 'poll' ? { status: 'pending' } : service()(action, body),
  );

const transport = {
  hasTrustedLocalHistory: vi.fn(async () => false),
  createTransfer: vi.fn(async () => ({ id: 'transfer' })),
  loginHistoryReady: vi.fn(async () => true),
  acknowledgeLogin: vi.fn(async () => {}),
};
const saveSession = vi.fn();

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it.each([
  ['right', 0],
  ['200 seconds ahead', 200_000],
])('signs in where the clock is %s, though the request for the history fails at first', async (_, lead) => {
  vi.setSystemTime(SERVICE_TIME + lead);
  // Only the first request for the history fails, and as a network error, which is the kind that
  // is tried again.
  transport.createTransfer.mockRejectedValueOnce(cryptoNetworkError());
  const post = service();
  const onAuthSuccess = vi.fn();
  const services = {
    post,
    platform: { getToken: () => null, saveSession },
    createTransport: () => transport,
  };
  const login = new QrLogin(services as never, undefined, onAuthSuccess);
  const stop = login.start();
  await vi.waitFor(() => expect(login.state.getState().historyFailed).toBe(true));
  // With the clock 200 s ahead, an uncorrected count would be 180 - 200, shown as 0.
  expect(login.state.getState().secondsLeft).toBeGreaterThan(170);
  await vi.waitFor(() => expect(onAuthSuccess).toHaveBeenCalledWith('access'), 10_000);
  expect(saveSession).toHaveBeenCalledWith('access', 'refresh');
  stop();
  // An attempt that has succeeded has given up its request, so stopping it takes nothing back.
  expect(post.mock.calls.map(([action]) => action)).not.toContain('cancel');
});

it('asks no more for a history that the phone has declined, and says how to go on', async () => {
  vi.setSystemTime(SERVICE_TIME);
  const loginHistoryReady = vi.fn().mockRejectedValue(new Error(HISTORY_DECLINED));
  const services = {
    post: service(),
    platform: { getToken: () => null, saveSession },
    createTransport: () => ({ ...transport, loginHistoryReady }),
  };
  const login = new QrLogin(services as never, undefined, vi.fn());
  const stop = login.start();
  await vi.waitFor(() => expect(login.state.getState().historyFailed).toBe(true));
  // At a poll every two seconds, this would leave room for several more questions.
  await vi.advanceTimersByTimeAsync(10_000);
  stop();
  expect(loginHistoryReady).toHaveBeenCalledTimes(1);
  expect(login.state.getState().panelError).toContain('повторите подключение');
});

it('shows no code for a key that the service has put in the place of its own', async () => {
  vi.setSystemTime(SERVICE_TIME);
  const attempt = async (post: ReturnType<typeof waitingService>) => {
    const login = new QrLogin({ post, platform: { getToken: () => null } } as never, undefined, vi.fn());
    const stop = login.start();
    // Both outcomes change this text: a code brings the instructions, a failure empties it.
    await vi.waitFor(() => expect(login.state.getState().panelStatus).not.toBe('Готовим QR…'));
    stop();
    return login.state.getState();
  };
  // A valid key of another pair, so nothing but the comparison with the own key can refuse it.
  const otherKey = await exportLoginPublicKey(await generateLoginKeyPair());
  const honest = waitingService();
  const lying = vi.fn(async (action: string, body: object) => ({
    ...(await honest(action, body)),
    publicKey: otherKey,
  }));
  expect(await attempt(lying)).toMatchObject({
    qrText: '',
    verificationCode: '',
    panelError: expect.stringContaining('подменил ключ этого компьютера'),
  });
  expect(lying).toHaveBeenCalledWith('cancel', expect.anything());
  expect(await attempt(honest)).toMatchObject({ qrText: expect.stringContaining('"id"'), panelError: '' });
});

it('takes its request back when the application closes', async () => {
  const post = waitingService();
  const platform = { getToken: () => null, saveSession };
  const login = new QrLogin(
    { post, platform, createTransport: () => transport } as never,
    undefined,
    vi.fn(),
  );
  vi.setSystemTime(SERVICE_TIME);
  const stop = login.start();
  await vi.waitFor(() => expect(login.state.getState().qrText).not.toBe(''));
  await finishBeforeClosing();
  // Counted before `stop`, so the request must have been taken back by the closing itself.
  expect(post.mock.calls.filter(([action]) => action === 'cancel')).toHaveLength(1);
  stop();
});
