/*
 * Saves changes in the real `ChannelDialog` against a service played in memory, and checks who
 * could see the channel after each single request. A test first sets the category and rules, then
 * calls `open`, makes its choices on the page and saves. Every `update…` request changes the
 * played state and adds an entry to `seen`. The last entry tells the outcome, and the whole list
 * tells whether anybody got in on the way.
 */
import {
  ApiError,
  type CommunitiesClient,
  type CommunityPermission,
  type PermissionOverride,
} from '@nadri/api-client';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SignedInContext } from '../../core/account-context';
import { PageActionsContext } from '../../core/page-actions';
import { playHeights } from '../../testing/stub-layout';
import { Communities } from '../communities';
import { CommunitiesContext } from '../communities-context';
import { quietPage } from '../testing/quiet-page';
import { ChannelDialog } from './channel-dialogs';

const role = (id: string, name: string, isEveryone = false) => ({
  id,
  name,
  color: null,
  position: 0,
  isEveryone,
  permissions: [],
});
const [everyone, newcomers] = [role('all', '@everyone', true), role('new', 'Новички')];
const roles = [everyone, newcomers, role('guests', 'Гости')];

/** The service: rules of the category, then of the channel; in each the base role first, then the others. */
let name: string;
/**
 * Null is outside all categories. Only 'closed' brings rules with it; 'open' has none.
 */
let categoryId: string | null;
/**
 * At most one rule for each target, which `updateChannelPermissionOverride` below keeps up by
 * replacing.
 */
let rules: PermissionOverride[];
let closed: PermissionOverride[];
const keepingOut = (targetId: string): PermissionOverride => ({
  id: targetId,
  targetType: 'role',
  targetId,
  allow: [],
  deny: ['VIEW_CHANNEL'],
});
/** Anna owns the community; Boris is a newcomer who may manage its channels. */
let userId: 'anna' | 'boris';
/**
 * Later rules overrule earlier ones: the category before the channel, and everyone before the held
 * roles. If the category denies 'all' and the channel allows 'new', `seenBy('new')` is true and
 * `seenBy()` is false.
 */
function seenBy(...held: string[]): boolean {
  let sees = true;
  for (const level of [categoryId === 'closed' ? closed : [], rules]) {
    for (const id of ['all', ...held]) {
      const rule = level.find(({ targetId }) => targetId === id);
      // Deny is applied before allow, so within one rule an allow would win.
      if (rule?.deny.includes('VIEW_CHANNEL')) sees = false;
      if (rule?.allow.includes('VIEW_CHANNEL')) sees = true;
    }
  }
  return sees;
}
/** After each request: whether a newcomer and any other member see the channel. */
let seen: [newcomer: boolean, member: boolean][];

/**
 * A function, since name and category change during a test; each call gives the state of that
 * moment.
 */
const channel = () => ({
  id: 'plans',
  communityId: 'club',
  name,
  type: 'text',
  categoryId,
  position: 0,
});
const club = () => ({
  id: 'club',
  name: 'Клуб',
  ownerId: 'anna',
  categories: [
    { id: 'closed', name: 'Команда', position: 0 },
    { id: 'open', name: 'Общее', position: 1 },
  ],
  channels: [channel()],
});

let communities: Communities;
beforeEach(() => {
  seen = [];
  name = 'планы';
  categoryId = null;
  rules = [];
  closed = [keepingOut('all')];
  userId = 'anna';
  // Requests that aren't listed here are answered with an empty object.
  const answers: Record<string, (...details: never[]) => unknown> = {
    getCommunities: () => ({ communities: [club()] }),
    getCommunity: () => ({ community: club() }),
    getPinnedChannels: () => ({ channelIds: [] }),
    getChannelMembers: () => ({ members: [] }),
    getMembers: () => ({
      members: [
        { userId: 'anna', displayName: 'Анна', roles: [everyone] },
        { userId: 'boris', displayName: 'Борис', roles: [newcomers, everyone] },
      ],
    }),
    getRoles: () => ({ roles }),
    getChannelPermissionOverrides: () => ({ overrides: rules, syncState: 'custom' }),
    getEffectiveChannelPermissions: () => ({ details: [] }),
    updateChannel: (_: string, __: string, change: { name: string; categoryId?: string | null }) => {
      name = change.name;
      // Undefined means that the category isn't part of the request, whereas null moves the
      // channel out of its category.
      if (change.categoryId === undefined) return;
      // Outside all categories a channel keeps the rules that it had there.
      for (const rule of !change.categoryId && categoryId === 'closed' ? closed : []) {
        // The channel's own rule for the same target is merged into the category's. If it denies
        // SEND_MESSAGES and the category denies VIEW_CHANNEL, one rule denying both remains.
        const own = rules.find(({ targetId }) => targetId === rule.targetId);
        const deny = [...(own?.deny ?? []), ...rule.deny];
        rules = [...rules.filter((one) => one !== own), { ...rule, deny }];
      }
      // Set last, because the loop above has to compare with the category that is being left.
      categoryId = change.categoryId;
    },
    updateChannelPermissionOverride: (_: string, __: string, rule: PermissionOverride) => {
      rules = [...rules.filter(({ targetId }) => targetId !== rule.targetId), rule];
    },
  };
  // Boris can manage the channel only while newcomers see it and no rule denies managing. A save
  // that shuts him out too early therefore makes its remaining requests fail.
  const mayManage = () =>
    userId === 'anna' || (seenBy('new') && !rules.some(({ deny }) => deny.includes('MANAGE_CHANNELS')));
  communities = new Communities({
    userId: 'anna',
    communitiesApi: new Proxy({} as CommunitiesClient, {
      get:
        (_, name: string) =>
        async (...details: never[]) => {
          // Checked before each change is applied, with the rules as the previous requests left
          // them.
          if (name.startsWith('update') && !mayManage()) throw new ApiError('Missing permission', 403);
          // Copied, so that the page never holds the service's own arrays.
          const answer = structuredClone(answers[name]?.(...details) ?? {});
          // Recorded after the change, so an entry shows what holds between this request and the
          // next.
          if (name.startsWith('update')) seen.push([seenBy('new'), seenBy()]);
          return answer;
        },
    }),
    ...quietPage,
  });
});
afterEach(cleanup);

/**
 * To be called after the test has set its state: the dialog gets the community, channel and user
 * as they are at this moment.
 */
async function open() {
  playHeights((element) => (element.matches('section') ? 1000 : 52));
  render(
    <SignedInContext value={{ user: { id: userId } } as never}>
      <PageActionsContext value={{ openChannel() {} } as never}>
        <CommunitiesContext value={communities}>
          <ChannelDialog
            community={club() as never}
            dialog={{ channel: channel() } as never}
            onClose={() => {}}
          />
        </CommunitiesContext>
      </PageActionsContext>
    </SignedInContext>,
  );
  // The rules are loaded asynchronously, and there is nothing to choose from before that.
  await screen.findByLabelText('Правило: Просматривать канал');
}
/**
 * Searches within the control of one permission, as the same words appear for the others.
 */
const choose = (rule: string, permission = 'Просматривать канал') =>
  fireEvent.click(within(screen.getByLabelText(`Правило: ${permission}`)).getByText(rule));
const save = () => act(async () => fireEvent.click(screen.getByText('Сохранить')));
/**
 * Plays the whole sequence of pointer and mouse events and not just a click, first on the field
 * and then on the option, which is awaited.
 */
async function moveTo(name: string) {
  const field = screen.getByRole('combobox', { name: 'Категория' });
  await act(async () => {
    fireEvent.pointerDown(field);
    fireEvent.mouseDown(field);
    fireEvent.click(field);
  });
  const option = await screen.findByRole('option', { name });
  await act(async () => {
    fireEvent.pointerMove(option);
    fireEvent.mouseMove(option);
    fireEvent.pointerDown(option);
    fireEvent.pointerUp(option);
    fireEvent.click(option);
  });
}

// By `savingRank` the deny for everyone comes at 4 and the newcomers' inherit at 8. The other way
// round, the newcomers' rule would be gone while everyone could still see the channel, and `seen`
// would hold [true, true].
it('lets nobody see a channel who was kept out and will be, while it is closed to all', async () => {
  categoryId = 'open';
  rules = [keepingOut('new')];
  await open();
  choose('Запретить');
  fireEvent.click(screen.getByText('Новички'));
  choose('Наследовать');
  await save();
  await vi.waitFor(() => expect(seen.at(-1)).toEqual([false, false]));
  expect(seen.some(([newcomer]) => newcomer)).toBe(false);
});

// The deny has rank 4 and the move 6. Moved first, the channel would stand in the open category
// without any rule.
it('opens a closed channel to nobody while it moves to an open category and is closed there', async () => {
  categoryId = 'closed';
  await open();
  await moveTo('Общее');
  choose('Запретить');
  await save();
  await vi.waitFor(() => expect([categoryId, seen.at(-1)]).toEqual(['open', [false, false]]));
  expect(seen.some(([, member]) => member)).toBe(false);
  // `updateChannel` always sets the name, so a move has to send the present one along.
  expect(name).toBe('планы');
});

// Here the rule goes last: inherit for everyone has rank 7, after the move at 6. Before the move,
// the channel's own deny is all that closes it.
it('opens a channel to nobody while it moves to a closed category and follows its rules', async () => {
  categoryId = 'open';
  rules = structuredClone(closed);
  await open();
  await moveTo('Команда');
  choose('Наследовать');
  await save();
  await vi.waitFor(() => expect([categoryId, seen.at(-1)]).toEqual(['closed', [false, false]]));
  expect(seen.some(([, member]) => member)).toBe(false);
});

it('leaves a channel closed that takes the rules of its category along, whatever else is changed', async () => {
  categoryId = 'closed';
  rules = [{ id: 'r', targetType: 'role', targetId: 'all', allow: [], deny: ['SEND_MESSAGES'] }];
  await open();
  await moveTo('Без категории');
  choose('Наследовать', 'Отправлять сообщения');
  await save();
  // The move leaves one rule that denies both permissions. Dropping SEND_MESSAGES must keep the
  // VIEW_CHANNEL that came along, so the rule can't be built from what the channel had before.
  await vi.waitFor(() => expect([categoryId, rules[0]?.deny]).toEqual([null, ['VIEW_CHANNEL']]));
  expect(seen.some(([, member]) => member)).toBe(false);
});

it('keeps those out whom its category keeps out while a channel leaves that and opens to all others', async () => {
  categoryId = 'closed';
  closed = [keepingOut('new')];
  await open();
  await moveTo('Без категории');
  choose('Разрешить');
  await save();
  // Two rules remain: the newcomers' deny from the category and everyone's allow. Saved before the
  // move, that allow would overrule the category's deny, since the channel's rules are applied
  // later.
  await vi.waitFor(() => expect([categoryId, rules.length, seen.at(-1)]).toEqual([null, 2, [false, true]]));
  expect(seen.some(([newcomer]) => newcomer)).toBe(false);
});

// Each case gives the end of the title, a first change, the target that is denied and what it is
// denied.
it.each<[string, () => void, deniedTo: string, CommunityPermission[]]>([
  [
    'renames a channel and closes it to all',
    () => fireEvent.change(screen.getByRole('textbox', { name: 'Название' }), { target: { value: 'архив' } }),
    'all',
    ['VIEW_CHANNEL'],
  ],
  [
    'gives up seeing and managing a channel',
    () => {
      fireEvent.click(screen.getByText('Новички'));
      choose('Запретить', 'Управлять каналами');
    },
    'new',
    ['VIEW_CHANNEL', 'MANAGE_CHANNELS'],
  ],
])('saves everything when somebody who is not the owner %s', async (_, change, targetId, denied) => {
  userId = 'boris';
  await open();
  change();
  // Applies to whatever target is selected: everyone in the first case, the newcomers in the
  // second, where both denials end up in one rule.
  choose('Запретить');
  await save();
  await vi.waitFor(() => expect(seenBy('new')).toBe(false));
  expect(screen.queryByText(/Missing permission/)).toBeNull();
  expect(rules).toMatchObject([{ targetId, deny: expect.arrayContaining(denied) }]);
  expect(name).toBe(targetId === 'all' ? 'архив' : 'планы');
});

// The own role is chosen first on the page but has to be saved last: the guests' deny has rank 2,
// the own one 3. In the order of the clicks, Boris would no longer see the channel and the second
// request would be refused.
it('closes a channel to another role as well when a moderator closes it to their own', async () => {
  userId = 'boris';
  await open();
  for (const name of ['Новички', 'Гости']) {
    fireEvent.click(screen.getByText(name));
    choose('Запретить');
  }
  await save();
  await vi.waitFor(() => expect([seenBy('new'), seenBy('guests')]).toEqual([false, false]));
});
