/*
 * Checks, for each kind of thing that can be created, that a retry after a lost response finds the
 * first item instead of making another. The fake service keeps its items in stored and can lose a
 * response after saving, while the real Communities runs on top of it.
 */
import type { CommunitiesClient } from '@nadri/api-client';
import { beforeEach, expect, it, vi } from 'vitest';
import { Communities } from './communities';
import type { CommunityChanges } from './community-changes';
import { quietPage } from './testing/quiet-page';

type Place = 'communities' | 'categories' | 'channels' | 'roles';

let stored: Record<Place, { id: string; name: string }[]>;
let areResponsesLost: boolean;
let communities: Communities;

/** Stores the item even if nobody hears of it. */
function create(place: Place, kind: string, fields: object) {
  const created = { ...fields, id: crypto.randomUUID() } as { id: string; name: string };
  stored[place].push(created);
  // Comes after the push, so the item exists although the caller sees a failure. A TypeError is
  // not an ApiError, so the outcome counts as unknown.
  if (areResponsesLost) throw new TypeError('Failed to fetch');
  return { [kind]: created };
}

const answers: Record<string, (...details: never[]) => unknown> = {
  getCommunities: () => ({ communities: stored.communities }),
  getCommunity: () => ({ community: { id: 'club', name: 'Клуб', ...stored } }),
  getRoles: () => ({ roles: stored.roles }),
  getPinnedChannels: () => ({ channelIds: [] }),
  createCommunity: (fields: object) => create('communities', 'community', fields),
  createCategory: (_: string, fields: object) => create('categories', 'category', fields),
  createChannel: (_: string, fields: object) => create('channels', 'channel', fields),
  createRole: (_: string, fields: object) => create('roles', 'role', fields),
};

// Waits until the club is loaded, because a creation notes what the page already knows as the
// items from before.
beforeEach(async () => {
  stored = { communities: [{ id: 'club', name: 'Клуб' }], categories: [], channels: [], roles: [] };
  areResponsesLost = false;
  communities = new Communities({
    userId: 'anna',
    communitiesApi: new Proxy({} as CommunitiesClient, {
      // The answer is cloned so that the page never holds the arrays of stored. Otherwise a later
      // push would show up in the page's own state without any request.
      get:
        (_, name: string) =>
        async (...details: never[]) =>
          structuredClone(answers[name]?.(...details) ?? {}),
    }),
    ...quietPage,
  });
  communities.start();
  await vi.waitFor(() => expect(communities.state.getState().records['club']).toBeDefined());
});

const role = { name: 'Двор', color: null, permissions: [], mentionable: false };

it.each<[Place, (changes: CommunityChanges) => Promise<unknown>]>([
  ['communities', (changes) => changes.createCommunity('Двор', '')],
  ['categories', (changes) => changes.saveCategory('club', null, 'Двор')],
  ['channels', (changes) => changes.createChannel('club', { name: 'Двор', type: 'voice', categoryId: null })],
  ['roles', (changes) => changes.createRole('club', role)],
])('trying again after a lost response creates no second one: %s', async (place, submit) => {
  // Counts what the service holds, not what the page shows.
  const count = () => stored[place].filter(({ name }) => name === 'Двор').length;
  areResponsesLost = true;
  await expect(submit(communities.changes)).rejects.toThrow('Failed to fetch');
  areResponsesLost = false;
  // The same fields are submitted again, so the item saved by the failed attempt is found by its
  // name and its unfamiliar id, and the count stays at 1.
  await submit(communities.changes);
  expect(count()).toBe(1);
  // Somebody may want another one of the same name.
  await submit(communities.changes);
  // The successful retry settled the earlier doubt, so the third submit is a creation of its own
  // and makes the second item.
  expect(count()).toBe(2);
});
