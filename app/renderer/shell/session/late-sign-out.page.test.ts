/*
 * Holds back the answer to a sign-out, lets the same user begin a second session and only then
 * refuses the first request with 401. The variable accessToken plays the stored session: the
 * controller reads and removes it, and the test sets it to imitate a new sign-in.
 */
import { expect, it, vi } from 'vitest';
import { AccountServices } from '../../core/account-services';
import { SessionController } from './session-controller';

/**
 * Both tokens carry the same user and differ in sessionId alone, so comparing users could not tell
 * the sessions apart.
 */
const tokenOf = (sessionId: string) => `x.${btoa(JSON.stringify({ sub: 'anna', sessionId }))}.x`;
const answer = (status: number, body: object) =>
  new Response(JSON.stringify(body), { status, headers: { 'Content-Type': 'application/json' } });

it('a sign-out that is refused late does not end the session that its user has begun since', async () => {
  const ended: (string | null)[] = [];
  let refuse = () => {};
  vi.stubGlobal('fetch', async (url: string, { headers, signal }: RequestInit) => {
    if (url.endsWith('/auth/me')) return answer(200, { id: 'anna', email: 'anna@nadri.example' });
    if (url.endsWith('/legal/status'))
      return answer(200, { canUseAuthenticatedRuntime: true, documents: [], missingRequiredCodes: [] });
    // Requests to other addresses than the two above end up here. Their authorization is recorded,
    // and they stay open until refuse() is called or their signal aborts.
    ended.push(new Headers(headers).get('Authorization'));
    return new Promise<Response>((resolve, reject) => {
      refuse = () => resolve(answer(401, {}));
      signal?.addEventListener('abort', () => reject(signal.reason));
    });
  });
  let accessToken: string | null = tokenOf('first');
  const session: SessionController = new SessionController({
    getSession: () => (accessToken ? { accessToken, refreshToken: '' } : null),
    removeToken: () => {
      accessToken = null;
    },
    createAccountServices: (userId) =>
      new AccountServices(userId, {
        baseUrl: 'https://service.example',
        // Succeeds with whatever token is stored now, which after the second sign-in is the second
        // one.
        refresh: async () => {
          if (accessToken) session.handleRefreshedToken(accessToken);
          return !!accessToken;
        },
      }),
    telemetry: { authorize() {} },
    realtime: { connect() {}, announceClosing() {}, disconnect() {} },
    refresher: { refresh: async () => 'success', cancel() {}, beginSession() {}, expireCurrentSession() {} },
  });
  await session.handleAuthSuccess(accessToken);
  void session.logout();
  await vi.waitFor(() => expect(ended).toHaveLength(1));
  // In another tab, or by "Выйти на всех устройствах" on a phone.
  accessToken = null;
  session.handleSessionExpired();
  await new Promise((resolve) => setTimeout(resolve));

  accessToken = tokenOf('second');
  await session.handleAuthSuccess(accessToken);
  refuse();
  await new Promise((resolve) => setTimeout(resolve, 50));
  // A single entry shows that the refused request was not repeated with the token of the new
  // session.
  expect(ended).toEqual([`Bearer ${tokenOf('first')}`]);
  expect(session.getSnapshot().authState).toBe('authenticated');
});
