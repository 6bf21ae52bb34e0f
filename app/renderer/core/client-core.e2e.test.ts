/*
 * Runs the API clients, the session refresher and the realtime socket together against a local
 * service. `Page` joins them: a refused call in one of its clients asks the one refresher, which
 * saves the new tokens and authorizes the clients again. Each test starts with a new service and a
 * newly registered account. Tests move the service's clock ahead to end access tokens, and add
 * faults to lose an answer or fail a part of an upload.
 */
import { createAuthClient, createChatsClient, createUsersClient } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TestService } from '../testing/local-service';
import { RealtimeClient } from './realtime-client';
import type { RealtimeEventName } from './realtime-events';
import { bindRealtimeSessionEvents, SessionRefresher } from './session-refresh';

const MIB = 1024 * 1024;

/** The page's clients, session and socket, put together as the application does. */
class Page {
  /**
   * Null before registration and again once the refresher has cleared it.
   */
  session: { accessToken: string; refreshToken: string } | null = null;
  readonly auth;
  readonly chats;
  readonly users;
  readonly realtime;
  readonly refresher;
  readonly refresh;
  readonly expired = vi.fn();

  constructor(origin: string) {
    this.auth = createAuthClient(origin);
    this.chats = createChatsClient(origin);
    this.users = createUsersClient(origin);
    this.realtime = new RealtimeClient(`${origin}/ws`, { recordSignaling: () => {} });
    // The spy still calls the real method. The refresher looks up `auth.refresh` at each call, so
    // its retries are counted here, too.
    this.refresh = vi.spyOn(this.auth, 'refresh');
    this.refresher = new SessionRefresher({
      getSession: () => this.session,
      saveSession: (accessToken, refreshToken) => {
        this.session = { accessToken, refreshToken };
      },
      clearSession: () => {
        this.session = null;
      },
      refresh: (token, options) => this.auth.refresh(token, options),
      authorize: (token) => this.authorize(token),
      connectRealtime: (token) => this.realtime.connect(token),
      disconnectRealtime: () => this.realtime.disconnect(),
      onRecovered: () => {},
      onTransientFailure: () => {},
      onSessionExpired: this.expired,
      retryDelaysMs: [20, 20, 20],
    });
    for (const client of [this.auth, this.chats, this.users]) {
      // Only 'success' counts as a new token; after 'transient-failure' the refused call is not
      // repeated.
      client.setUnauthorizedHandler(async () => (await this.refresher.refresh('auth-error')) === 'success');
    }
  }

  authorize(token: string): void {
    // The socket is not among them: it gets its token through `connect`.
    for (const client of [this.auth, this.chats, this.users]) client.setAuthorization(token);
  }

  async register(): Promise<void> {
    const codes = ['terms', 'personal-data-consent'];
    const email = `${crypto.randomUUID()}@nadri.example`;
    this.session = await this.auth.register(email, 'long enough', 'Анна', codes, crypto.randomUUID());
    this.authorize(this.session.accessToken);
  }

  next(event: RealtimeEventName): Promise<unknown> {
    // Call this before the step that causes the event, and await the promise after it.
    return new Promise((resolve) => this.realtime.once(event, resolve));
  }

  async createPlainChat(): Promise<string> {
    const request = { title: 'Файлы', participantIds: [], creationRequestId: crypto.randomUUID() };
    return (await this.chats.post<{ chatId: string }>('/chats/group', request)).chatId;
  }
}

let service: TestService;
let page: Page;
/** How far the service's clock is ahead. */
let aheadMs: number;

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  aheadMs = 0;
  // The function reads `aheadMs` at each call, so a test can move the clock while the service
  // runs.
  service = await TestService.start({ clock: () => Date.now() + aheadMs });
  page = new Page(service.origin);
  await page.register();
});
afterEach(async () => {
  page.realtime.disconnect();
  await service.remove();
  vi.restoreAllMocks();
});

const endAccessToken = () => {
  // One hour ends the access token but leaves the session able to refresh, which the tests below
  // depend on.
  aheadMs += 60 * 60 * 1000;
};

test('a token that ends under three calls costs one refresh, also when its response is lost', async () => {
  endAccessToken();
  service.running.faults.add({ path: '^/auth/refresh$', dropAnswer: true });
  const answers = await Promise.all([page.auth.me(), page.chats.getChats(), page.users.getPrivacySettings()]);
  expect(answers[0]?.name).toBe('Анна');
  // Three refused calls share one refresh. The second call of the method is its retry after the
  // lost answer, not a refresh of another client.
  expect(page.refresh).toHaveBeenCalledTimes(2);
  // Both tries carry the same request id, so the set holds one entry.
  expect(new Set(page.refresh.mock.calls.map(([, options]) => options?.requestId)).size).toBe(1);
  expect(page.expired).not.toHaveBeenCalled();
});

test('the service goes and comes back: the session stays and the socket returns by itself', async () => {
  const chatId = await page.createPlainChat();
  page.realtime.connect(page.session!.accessToken);
  await page.realtime.joinChat(chatId);

  // Listening starts before the restart, so the event cannot slip by while the test waits for the
  // service.
  const returned = page.next('realtime:ready');
  await service.restart(async () => {
    // The callback runs while the service is away. A refresh must then report a passing failure
    // and leave the session alone.
    await vi.waitFor(() => expect(page.realtime.connected).toBe(false));
    expect(await page.refresher.refresh('online')).toBe('transient-failure');
  });
  await returned;
  expect(page.session).not.toBeNull();
  const heard = page.next('message:new');
  await page.chats.sendMessage(chatId, 'снова здесь', { clientMessageId: 'm1' });
  expect(await heard).toMatchObject({ chatId, text: 'снова здесь', clientMessageId: 'm1' });
});

test('a socket with an ended token gets a new one; an ended session ends here, too', async () => {
  endAccessToken();
  // Bound before `connect`, so that the refusal of the ended token is heard and leads to a
  // refresh.
  const unbind = bindRealtimeSessionEvents({
    realtime: page.realtime,
    refresh: (reason) => void page.refresher.refresh(reason),
    onReady: () => {},
  });
  const ready = page.next('realtime:ready');
  page.realtime.connect(page.session!.accessToken);
  await ready;
  expect(page.refresh).toHaveBeenCalledTimes(1);

  // This call does not touch `page.session`; the refresher clears it once the page learns that its
  // session is over, hence the wait.
  await page.auth.logoutAll();
  await vi.waitFor(() => expect(page.expired).toHaveBeenCalledTimes(1));
  expect(page.session).toBeNull();
  unbind();
});

function video(size: number): File {
  const piece = new Uint8Array(MIB);
  // One array of 1 MiB serves as every piece, so 100 MiB take a list of 100 references. The size
  // must be a whole number of MiB, as `Array` throws for a fractional length.
  return new File(Array(size / MIB).fill(piece), 'фильм.mp4', { type: 'video/mp4' });
}

test('100 MB go up in parts, over one that fails', async () => {
  const chatId = await page.createPlainChat();
  // Part 3 fails, yet the upload as a whole has to succeed.
  service.running.faults.add({ method: 'PUT', path: '/parts/3$', status: 503 });
  const percents: number[] = [];
  const onProgress = (percent: number) => percents.push(percent);
  const { attachment } = await page.chats.uploadAttachment(chatId, video(100 * MIB), { onProgress });
  expect(attachment).toMatchObject({ originalName: 'фильм.mp4', size: 100 * MIB });
  expect(percents.length).toBeGreaterThan(10);
  // `toSorted` returns a copy, so this compares the order of arrival with the rising one: a
  // repeated part must not move the progress back.
  expect(percents).toEqual(percents.toSorted((left, right) => left - right));
  expect(percents.at(-1)).toBe(100);
  await page.chats.sendMessage(chatId, null, { attachmentIds: [attachment.id] });
});

test('an upload that is cancelled, or whose part keeps failing, leaves nothing behind', async () => {
  const chatId = await page.createPlainChat();
  const requests = vi.spyOn(globalThis, 'fetch');
  // Names the latest request by its method and the last piece of its path, as in 'DELETE
  // multipart'.
  const last = () => {
    const [url, init] = requests.mock.calls.at(-1)!;
    return `${init?.method} ${new URL(String(url)).pathname.split('/').at(-1)}`;
  };

  const cancellation = new AbortController();
  const cancelled = page.chats.uploadAttachment(chatId, video(64 * MIB), {
    signal: cancellation.signal,
    // Cancels at the first sign of progress, when the upload has already begun at the service and
    // must be removed there.
    onProgress: () => cancellation.abort(),
  });
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError' });
  expect(last()).toBe('DELETE multipart');

  // Three failures use up the tries for part 2, unlike the fault in the test before.
  service.running.faults.add({ method: 'PUT', path: '/parts/2$', status: 500, times: 3 });
  const failed = page.chats.uploadAttachment(chatId, video(64 * MIB));
  await expect(failed).rejects.toMatchObject({
    status: 500,
    message: 'Multipart proxy upload failed with status 500',
  });
  expect(last()).toBe('DELETE multipart');
});
