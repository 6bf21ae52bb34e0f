/*
 * Checks ChatMaterials against a made-up chat whose service hands out pictures in pages of two.
 * The chat can get a new picture at any time through arrive(), which also calls the listener as a
 * real change would. The tests cover how new and loaded pages are joined, late and failed answers,
 * and protected chats.
 */
import { expect, test, vi } from 'vitest';
import type { SharedContentItem } from '../../content/local-content';
import { ChatMaterials } from './chat-materials';

/**
 * Adding 1000 gives all places used here four digits, so that their times sort as text just as
 * they do as numbers.
 */
const itemOf = (place: number) =>
  ({
    id: `${place}`,
    url: '/a',
    createdAt: String(1000 + place),
    messageId: `${place}`,
  }) as SharedContentItem;

/** A chat with so many pictures, newest first, in pages of two. */
function chatWith(count: number, mode: 'legacy_plain' | 'e2ee_required' = 'legacy_plain') {
  let all = Array.from({ length: count }, (_, index) => itemOf(count - index));
  let changed = () => {};
  const getSharedContent = vi.fn(async (_chatId, category: string, { cursor }: { cursor?: string }) => {
    if (category !== 'photos') return { items: [itemOf(7777)], hasMore: false };
    // The cursor is the id of the last item handed out, and the page starts right after it.
    const from = cursor ? all.findIndex(({ id }) => id === cursor) + 1 : 0;
    const items = all.slice(from, from + 2);
    return { items, nextCursor: items.at(-1)?.id, hasMore: from + 2 < all.length };
  });
  const services = {
    chatsApi: { getSharedContent: getSharedContent as never },
    protectedChats: { sharedLocal: vi.fn(async () => all) },
    cryptoMode: async () => mode,
    onChange: (_chatId: string, listener: () => void) => {
      changed = listener;
      return () => {};
    },
  };
  const materials = new ChatMaterials('chat', services);
  const ids = () => materials.state.getState().items.map(({ id }) => id);
  const arrive = (place: number) => {
    all = [itemOf(place), ...all];
    changed();
  };
  return { materials, ids, arrive, getSharedContent, services };
}

/**
 * A timer fires only after the waiting promise callbacks have run, so the mocked answers have
 * arrived by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test('new pictures appear above, and loaded pages stay with the place to go on from', async () => {
  const { materials, ids, arrive, getSharedContent } = chatWith(5);
  materials.open();
  await settled();
  // The second call finds the first still loading and returns: two requests in all, counting the
  // one from open().
  await Promise.all([materials.loadMore(), materials.loadMore()]);
  expect([ids(), getSharedContent.mock.calls.length]).toEqual([['5', '4', '3', '2'], 2]);
  arrive(6);
  await settled();
  // The new first page is 6 and 5; 4, 3 and 2 stay below it, and the cursor stays at 2, so the
  // next page brings 1.
  expect(ids()).toEqual(['6', '5', '4', '3', '2']);
  await materials.loadMore();
  expect([ids(), materials.state.getState().hasMore]).toEqual([['6', '5', '4', '3', '2', '1'], false]);
});

test('a late page of another kind is dropped, and a failure leaves what is shown', async () => {
  const { materials, ids, getSharedContent } = chatWith(3);
  materials.open();
  // Called before the photos have arrived; their answer must not replace the files.
  materials.show('files');
  await settled();
  expect(ids()).toEqual(['7777']);
  getSharedContent.mockRejectedValueOnce(new TypeError('fetch failed'));
  await materials.refresh();
  expect([ids(), materials.state.getState().error === null]).toEqual([['7777'], false]);
});

test('the service is never asked what a protected chat holds', async () => {
  const { materials, ids, getSharedContent } = chatWith(5, 'e2ee_required');
  materials.open();
  await settled();
  // All five at once and not a page of two: they come from sharedLocal.
  expect([ids().length, materials.state.getState().hasMore]).toEqual([5, false]);
  expect(getSharedContent).not.toHaveBeenCalled();
});
