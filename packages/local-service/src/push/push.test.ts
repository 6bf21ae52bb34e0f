/*
 * Drives the service through HTTP and its socket and checks which pushes reach a fake sender. Each
 * test starts with a new data folder, a group chat in which `boris` writes, and one browser
 * registered for `anna`. The shared variables steer the service: `now` is its clock, `sent`
 * collects what was pushed, and `refusal` makes the sender fail. `start` reuses the current
 * folder, so a test can also restart the service on the same data.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type PushMessage, readPushMessage } from '@nadri/shared/push/push-message';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { DAY, SECOND } from '../core/time';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';
import { CryptoDevice, protectDirectChat } from '../testing/crypto-device';

const PATH = '/web-push/subscriptions/installation-1';
const ENDPOINT = 'https://push.example/1';
const KEYS = { p256dh: 'p', auth: 'a' };

let dataFolder: string;
let service: LocalService;
let anna: TestClient;
let boris: TestClient;
let chatId: string;
let now: number;
let sent: PushMessage[];
let refusal: number | null;

const start = () =>
  startTestService({
    dataFolder,
    // Reads the variable at each call, so a test moves time forward by changing `now`.
    clock: () => now,
    pushSender: async ({ endpoint }, payload) => {
      expect(endpoint).toBe(ENDPOINT);
      // With a status code in `refusal` the sender fails as the real one does, and nothing is
      // added to `sent`.
      if (refusal) throw Object.assign(new Error('refused'), { statusCode: refusal });
      sent.push(readPushMessage(JSON.parse(payload))!);
    },
  });

beforeEach(async () => {
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-push-'));
  // Set before the start, because the service's clock and sender read these variables.
  [now, sent, refusal] = [Date.now(), [], null];
  service = await start();
  anna = await TestClient.register(service.origin, 'Анна');
  boris = await TestClient.register(service.origin, 'Борис');
  const group = { title: 'Поход', participantIds: [anna.id] };
  chatId = (await boris.post('/chats/group', group)).body.chatId;
  // Registered last, so that nothing done during the set-up can be pushed to this browser.
  await register(anna);
});
afterEach(async () => {
  // Closed before its folder is deleted, since the service is still working with it.
  await service.close();
  rmSync(dataFolder, { recursive: true });
});

const register = (client: TestClient) => client.put(PATH, { endpoint: ENDPOINT, keys: KEYS });

/** What the browser gets of a new message. */
async function write(text: string): Promise<PushMessage[]> {
  // Emptied first, so that the result holds only what this message caused. It is read as soon as
  // the request is answered, so the sender must have been called by then.
  sent = [];
  expect((await boris.post(`/chats/${chatId}/messages`, { text })).status).toBeLessThan(300);
  return sent;
}

it('notifies of a message without its text, until the user allows it', async () => {
  expect(await write('секрет')).toMatchObject([
    {
      title: 'Nadri',
      body: 'Новое сообщение',
      notificationType: 'message',
      target: { kind: 'chat', chatId },
    },
  ]);
  // Message texts are off by default, unlike the other three preferences, which is why the first
  // push showed only the general wording.
  await anna.patch(`${PATH}/preferences`, { messagePreviewEnabled: true });
  expect(await write('привет')).toMatchObject([{ title: 'Борис', body: 'привет' }]);
  await anna.patch(`${PATH}/preferences`, { messagesEnabled: false });
  expect(await write('ещё')).toEqual([]);
});

it('sends only the place of a protected message, and only to a browser that can read it', async () => {
  const [reader, writer] = await Promise.all([CryptoDevice.first(anna), CryptoDevice.first(boris)]);
  const chat = await protectDirectChat(writer, reader);
  const send = async (fields = {}) => {
    sent = [];
    const answer = await chat.own.post(await chat.own.message(fields));
    expect(answer.status).toBe(200);
    return answer.body.sequence as number;
  };
  // Both devices exist, but none is bound to the installation yet, so there must be no push at
  // all.
  await send();
  expect(sent).toEqual([]);
  const binding = { transport: 'WEB_PUSH', installationId: 'installation-1' };
  expect((await reader.post('/crypto/push-installation', binding)).status).toBe(200);
  const sequence = await send();
  // The sequence number tells which message is meant; the body stays the general wording.
  expect(sent).toMatchObject([
    {
      body: 'Новое сообщение',
      notificationType: 'encrypted_message',
      target: { kind: 'chat', chatId: chat.chatId },
      sequence,
    },
  ]);
});

it('is silent about a muted chat, and about the one that the browser shows', async () => {
  const report = async (foreground: boolean, activeChatId: string | null) => {
    anna.emit('installation:activity', { installationId: 'installation-1', foreground, activeChatId });
    // The activity event has no answer of its own. The ping follows it on the same connection, so
    // once the pong arrives the report has been handled.
    anna.emit('ping');
    await anna.next('pong');
  };
  await anna.connect();
  await report(true, chatId);
  expect(await write('видно')).toEqual([]);
  // A report counts for 90 seconds. After 91 the tab is taken as gone, although it never said that
  // it lost the focus.
  now += 91 * SECOND;
  expect(await write('вкладка молчит')).toHaveLength(1);
  await report(true, 'another');
  expect(await write('другой чат')).toHaveLength(1);
  await report(true, chatId);
  // Losing the focus removes the entry, so the report just before it no longer silences the chat.
  await report(false, null);
  expect(await write('в фоне')).toHaveLength(1);

  await anna.patch(`/chats/${chatId}/notification-settings`, { muteIndefinitely: true });
  expect(await write('без звука')).toEqual([]);
});

it('notifies of a call at once, and replaces that notification when the call was missed', async () => {
  const enrolled = await boris.post('/chats/direct/enroll', { participantUserId: anna.id });
  const directChatId: string = enrolled.body.chatId;
  await boris.connect();
  const call = { requestId: randomUUID(), chatId: directChatId, targetUserId: anna.id };
  boris.emit('call:start', call);
  const { callId } = await boris.next('call:started');
  boris.emit('call:end', { callId });
  // The second push belongs to the end of the call, so `sent` is looked at only after this event.
  await boris.next('call:ended');
  const notificationTag = `call:${callId}`;
  // Both pushes carry the same tag, which lets the second replace the first in the browser. The
  // target changes from the call, which is over, to the chat.
  expect(sent).toMatchObject([
    { title: 'Борис', notificationTag, target: { kind: 'call', callId } },
    { title: 'Борис', notificationTag, target: { kind: 'chat', chatId: directChatId } },
  ]);
  boris.disconnect();
});

it('sends nothing once the session that registered the browser has ended', async () => {
  const otherDevice = await new TestClient(service.origin, anna.email).login();
  expect(await write('пока здесь')).toHaveLength(1);
  // Ends the session that registered the browser, from a different device.
  await otherDevice.post('/auth/logout-all');
  expect(await write('после выхода')).toEqual([]);
  await anna.login();
  // The new login is a new session, and a registration is shown only to the session that made it.
  expect((await anna.get(PATH)).body).toEqual({ subscription: null });
});

it('sends nothing to a browser that has lost its session by not being used', async () => {
  // The two steps lie on either side of the refresh cookie's lifetime: after 89 days the token
  // still counts, after 91 it no longer does. `boris` logs in again each time, since his own
  // session ages too.
  now += 89 * DAY;
  await boris.login();
  expect(await write('через три месяца')).toHaveLength(1);
  now += 2 * DAY;
  await boris.login();
  expect(await write('ещё позже')).toEqual([]);
});

it('gives a browser that another account takes over none of the former preferences', async () => {
  await anna.patch(`${PATH}/preferences`, { messagePreviewEnabled: true, callsEnabled: false });
  // Registering again as the same user updates the row and keeps its preferences.
  await register(anna);
  expect((await anna.get(PATH)).body.subscription).toMatchObject({ messagePreviewEnabled: true });
  // For another user the row is deleted and made anew, so the defaults apply: calls on, message
  // texts off.
  const { subscription } = (await register(boris)).body;
  expect(subscription).toMatchObject({ messagePreviewEnabled: false, callsEnabled: true, enabled: true });
  expect((await anna.get(PATH)).body).toEqual({ subscription: null });
  expect((await anna.patch(`${PATH}/preferences`, { callsEnabled: true })).status).toBe(404);
});

it('gives up on a browser that its push service no longer knows, until it registers again', async () => {
  refusal = 410;
  await write('ушло в никуда');
  expect((await anna.get(PATH)).body.subscription).toMatchObject({ enabled: false });
  // An invalidated registration is not reachable, so the test message has nowhere to go and the
  // answer is a conflict.
  expect((await anna.post(`${PATH}/test`)).status).toBe(409);
  refusal = null;
  // Registering clears the mark, so the same endpoint is used again.
  await register(anna);
  expect((await anna.post(`${PATH}/test`)).status).toBe(200);
  expect(sent).toMatchObject([{ notificationType: 'test', target: { kind: 'settings' } }]);
});

it('keeps its key pair, without which browsers would refuse it, and accepts public addresses only', async () => {
  const { publicKey } = (await anna.get('/web-push/config')).body;
  await service.close();
  // The same folder is used again, so the key pair has to come from what the first run stored.
  service = await start();
  anna = await new TestClient(service.origin, anna.email).login();
  expect((await anna.get('/web-push/config')).body).toEqual({ enabled: true, publicKey });
  expect((await anna.put(PATH, { endpoint: 'https://127.0.0.1/', keys: KEYS })).status).toBe(400);
});
