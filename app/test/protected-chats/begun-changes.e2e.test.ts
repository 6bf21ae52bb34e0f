/*
 * Ends the application in the middle of deleting, forwarding and reacting, and checks that Boris
 * sees the finished result exactly once. Anna acts through a chat window, Boris reads through his
 * device, and every test gets a fresh source chat and target chat. A change has to be noted in the
 * draft journal, or be waited for at closing, and the next window then carries it on without the
 * user.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { finishBeforeClosing } from '../../renderer/core/closing';
import { ChatWindow, playPage } from './chat-window';
import type { Installation } from './installation';
import { surviveDeaths } from './many-deaths';
import { World } from './world';

/** What the user has begun goes on, although the application ends right after. */

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;
let targetId: string;
let window: ChatWindow;

beforeAll(async () => {
  playPage();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
});
beforeEach(async () => {
  anna.restart();
  chatId = await world.createGroup([anna, boris]);
  targetId = await world.createGroup([anna, boris]);
});
afterAll(async () => {
  window.close();
  await world.close();
});

/**
 * Waits until the target chat is listed, since both chats must be known before anything can be
 * forwarded from one to the other.
 */
async function openWindow() {
  window = new ChatWindow(anna, 'Анна');
  await expect.poll(() => window.chats.list.find(targetId)).toBeDefined();
  return window.open(chatId);
}

const shownIds = () =>
  window.chats
    .conversation(chatId)
    .state.getState()
    .messages.map(({ id }) => id);

/**
 * Looks for an object under "changes" in the serialized journal, which appears once a begun change
 * is written down.
 */
const isNoted = async () => JSON.stringify(await anna.run('get_draft_journal')).includes('"changes":{');

const remove = (ids: string[]) => window.chats.conversation(chatId).deleteMessages(ids);
const forward = (ids: string[]) => window.chats.conversation(chatId).forward(ids, targetId, () => 'Анна');

// The last two columns are what must remain in the source chat and what must arrive in the target.
// The first message is forwarded in both cases while the service still answers, so deleting the
// other two leaves one text on each side.
test.each([
  ['deleted', remove, ['раз'], ['раз']],
  ['forwarded', forward, ['раз', 'два', 'три'], ['раз', 'два', 'три']],
])(
  'chosen messages are all %s, though the service answers no more before the application ends',
  async (_, change, left, copies) => {
    for (const text of ['раз', 'два', 'три']) await anna.transport.send(chatId, text);
    const { fetch } = anna.services;
    let isSilent = false;
    // Requests hang instead of failing, so the change sees neither success nor error. The flag is
    // never taken back: the restart has to leave this fetch behind for the change to go out.
    anna.services.fetch = (url, init) => (isSilent ? new Promise(() => {}) : fetch(url, init));
    await openWindow();
    await expect.poll(() => window.texts(chatId)).toEqual(['раз', 'два', 'три']);
    const [first, ...others] = shownIds() as [string, string, string];
    await forward([first]);
    isSilent = true;
    change(others).catch(() => {});
    // Closing any earlier would leave nothing from which the next start could go on.
    await expect.poll(isNoted).toBe(true);
    window.close();
    anna.restart();
    await openWindow();
    await expect.poll(() => boris.read(chatId), { timeout: 10_000 }).toEqual(left);
    await expect.poll(() => boris.read(targetId), { timeout: 10_000 }).toEqual(copies);
  },
);

test('a reaction of the last moment goes out before the application closes', async () => {
  await boris.transport.send(chatId, 'ура');
  const conversation = await openWindow();
  await expect.poll(() => window.texts(chatId)).toEqual(['ура']);
  // Deliberately not awaited: finishBeforeClosing must itself find the request under way and wait
  // for it.
  void conversation.toggleReaction(shownIds()[0]!, '👍');
  await finishBeforeClosing();
  window.close();
  anna.restart();
  expect(await boris.transport.history(chatId)).toMatchObject([{ reactionUsers: { '👍': [anna.userId] } }]);
});

const FORWARDING =
  /^PUT .*attachments|^POST .*(?:events|attachments)$|^core\.(?:attachment_upload|prepare_send|ack_send|set_draft)/;

test('forwarded files arrive once, whatever step the application dies of', async () => {
  for (const text of ['раз', 'два']) {
    const file = new File([text], `${text}.txt`, { type: 'text/plain' });
    await boris.transport.sendAttachments(chatId, text, [{ file, displayMode: 'file' }]);
  }
  // The body runs again after each death, but the user chooses the messages only once. The flag is
  // set before the forwarding starts, so later runs just open the window and the rest must follow
  // from what was stored.
  let isBegun = false;
  const { deaths } = await surviveDeaths(anna, FORWARDING, async () => {
    window.close();
    const conversation = await openWindow();
    if (!isBegun) {
      await expect.poll(() => window.texts(chatId)).toHaveLength(2);
      isBegun = true;
      await conversation.forward(shownIds(), targetId, () => 'Борис');
    }
    await expect.poll(() => boris.read(targetId), { timeout: 20_000 }).toHaveLength(2);
  });
  // Shows that the pattern really met enough steps; without deaths the test would prove nothing.
  expect(deaths.length).toBeGreaterThan(5);
  // Exact equality catches a file that was sent twice as well as one that was lost or out of
  // order.
  expect(await boris.read(targetId)).toEqual(['раз', 'два']);
});
