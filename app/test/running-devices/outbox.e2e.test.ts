/*
 * Puts unsent messages and their drafts directly into an application's stores, restarts it and
 * lets its own page send them. This happens for a plain and a protected group at once, since their
 * drafts are kept in different places. Faults block sending until the first restart is done; a
 * second restart then shows that nothing goes out twice and that the drafts stay ended.
 */
import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { waitUntil } from '../support/application';
import type { RunningDevice } from './running-device';
import { RunningWorld } from './running-world';

let world: RunningWorld;
let anna: RunningDevice;
let boris: RunningDevice;
let safeId: string;
let plainId: string;

beforeAll(async () => {
  world = await RunningWorld.start();
  [anna, boris] = await Promise.all([world.register('Анна'), world.register('Борис')]);
  safeId = await world.createGroup([anna, boris]);
  const group = { title: 'Открыто', participantIds: [boris.userId], cryptoMode: 'legacy_plain' };
  plainId = (await anna.client.post('/chats/group', group)).body.chatId;
});
afterAll(() => world?.close());

async function plainTexts(): Promise<string[]> {
  const { body } = await boris.client.get(`/chats/${plainId}/messages`);
  // The service lists the newest message first; reversed, the texts stand in the order of writing.
  return body.messages.map(({ text }: { text: string }) => text).reverse();
}

/** What the composer puts into the store when its user presses Enter. */
function written(chatId: string, text: string, draftStorage: OutboxItem['draftStorage']) {
  return {
    id: crypto.randomUUID(),
    clientEventId: crypto.randomUUID(),
    route: `chat:${chatId}`,
    chatId,
    text,
    sourceText: text,
    contentFormat: 'plain',
    createdAt: new Date().toISOString(),
    draftMutationId: crypto.randomUUID(),
    draftStorage,
    messageData: {},
  };
}

test('texts in the store of a killed application go out at its next start, and their drafts end', async () => {
  // The application that is killed gets nothing through.
  for (const path of [`${plainId}/messages$`, `${safeId}/events$`]) {
    world.service.faults!.add({ method: 'POST', path, status: 503, times: 100 });
  }
  const plain = [written(plainId, 'раз', 'legacy'), written(plainId, 'два', 'legacy')];
  const safe = [written(safeId, 'три', 'protected'), written(safeId, 'четыре', 'protected')];
  // The draft carries the mutation id of the outbox item with the same text, which ties the two
  // together. Only the second message of each chat gets one, as there is one draft per chat.
  const draftOf = ({ chatId, text, draftMutationId }: (typeof plain)[number]) => ({
    server: { chatId, revision: 0, mutationId: '', value: null },
    local: { text, contentFormat: 'plain', mentions: [], dismissedPreviewUrls: [] },
    mutationId: draftMutationId,
    dirty: true,
  });
  const key = `nadri:draft:v1:${anna.userId}:${plainId}`;
  const storage = (action: 'getItem' | 'setItem', value = '') =>
    anna.application.page.evaluate(
      ([name, at, text]) => localStorage[name as 'setItem'](at!, text!) as unknown as string | null,
      [action, key, value],
    );
  // One after another, because the texts are expected to arrive in the order in which they were
  // stored.
  for (const item of [...plain, ...safe]) await anna.run('outbox_put', { item });
  // The protected chat's draft goes into the journal behind the platform, the plain chat's into
  // the page's localStorage under a key of account and chat.
  await anna.run('set_draft_journal', { chatId: safeId, entry: draftOf(safe[1]!) });
  await storage('setItem', JSON.stringify(draftOf(plain[1]!)));
  // Read only when the application starts, so it must be set before the restart. From then on the
  // page no longer takes itself for offline and works through the outbox by itself.
  anna.isPageQuiet = false;
  await anna.restart();
  world.service.faults!.clear();

  await waitUntil('everything has arrived', async () => {
    // Repeated at each look, so that a page whose earlier attempt met a fault is prompted again.
    await anna.application.page.evaluate("dispatchEvent(new Event('online'))");
    const { items } = await anna.run('outbox_list');
    return items.every(({ state }: OutboxItem) => state === 'accepted');
  });
  expect(await plainTexts()).toEqual(['раз', 'два']);
  expect(await boris.read(safeId)).toEqual(['три', 'четыре']);
  await anna.restart();
  const drafts = async () => {
    const { journal } = await anna.run('get_draft_journal');
    // An ended draft keeps its entry and has null as its local part; a missing entry would make
    // this throw instead.
    return [journal[safeId].local, JSON.parse((await storage('getItem'))!).local];
  };
  await expect.poll(drafts).toEqual([null, null]);
  // The same lists as before the second restart: a message sent again would appear twice.
  expect(await plainTexts()).toEqual(['раз', 'два']);
  expect(await boris.read(safeId)).toEqual(['три', 'четыре']);
});
