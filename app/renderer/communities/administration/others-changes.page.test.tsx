/*
 * Checks that the dialogs for channels, categories, roles and communities save correctly when the
 * page knows less than the service, when a request fails and when the user has already left. A
 * proxy takes the place of the API client: reading requests are answered from fixed data and from
 * `stored`, which a test can change without telling the page, and the others are recorded by
 * `sent`, which a test can also make fail. A new store is made for each test, and the dialogs are
 * rendered inside the contexts that they read.
 */
import type { CommunitiesClient, PermissionOverride } from '@nadri/api-client';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { SignedInContext } from '../../core/account-context';
import { PageActionsContext } from '../../core/page-actions';
import { UserError } from '../../core/user-error';
import { playHeights } from '../../testing/stub-layout';
import { Communities } from '../communities';
import { CommunitiesContext } from '../communities-context';
import { ModerationDialog } from '../members/moderation-dialog';
import { quietPage } from '../testing/quiet-page';
import { CategoryDialog } from './category-dialog';
import { ChannelDialog, NewChannelDialog } from './channel-dialogs';
import { CommunityDialogs } from './community-dialogs';
import { PermissionOverridesEditor } from './permission-overrides-editor';
import { RolesPanel } from './roles-panel';
import { SettingsDialog } from './settings-dialog';

const everyone = {
  id: 'all',
  name: '@everyone',
  color: null,
  position: 0,
  isEveryone: true,
  permissions: [],
};
/**
 * Starts with two rights, so that a test can take one away from it and find the other one kept.
 */
const helpers = {
  id: 'helpers',
  name: 'Помощники',
  color: null,
  position: 1,
  permissions: ['MANAGE_MEMBERS', 'SPEAK'],
  mentionable: false,
};
/**
 * Shared by the community below and by the dialogs. The cast lets one test put the channel into a
 * category for its own duration.
 */
const channel = {
  id: 'plans',
  communityId: 'club',
  name: 'планы',
  type: 'voice',
  categoryId: null as string | null,
  position: 0,
};
/**
 * Its owner is the signed-in user, so in the permissions editor the rules are saved before the
 * name. The two blanks in the name are intended: the last test is about them.
 */
const club = {
  id: 'club',
  name: 'Клуб  друзей',
  ownerId: 'anna',
  categories: [{ id: 'work', name: 'Работа', position: 0 }],
  channels: [channel],
};

/** What the service has now. Nothing has told this page of a change: the computer may have slept until this moment. */
let stored: { roles: object[]; overrides: PermissionOverride[] };
/**
 * Receives the method's name and the last argument of each request that doesn't start with "get".
 * The ids that come before the last argument are not recorded.
 */
const sent = vi.fn();
let communities: Communities;

beforeEach(() => {
  // Also removes an implementation that throws, which would otherwise refuse the requests of the
  // next test.
  sent.mockReset();
  stored = { roles: [everyone, helpers], overrides: [] };
  // Functions and not values, so that `stored` is looked up when the request is made and a test
  // can change it between two readings.
  const answers: Record<string, () => unknown> = {
    getCommunities: () => ({ communities: [club] }),
    getCommunity: () => ({ community: club }),
    getPinnedChannels: () => ({ channelIds: [] }),
    getChannelMembers: () => ({ members: [] }),
    getMembers: () => ({ members: [] }),
    getRoles: () => ({ roles: stored.roles }),
    getCategoryPermissionOverrides: () => ({ overrides: stored.overrides }),
    getChannelPermissionOverrides: () => ({ overrides: stored.overrides, syncState: 'custom' }),
    getEffectiveChannelPermissions: () => ({ details: [] }),
    createChannel: () => ({ channel }),
  };
  communities = new Communities({
    userId: 'anna',
    communitiesApi: new Proxy({} as CommunitiesClient, {
      // Any method name gives an async function. One without an answer above resolves to an empty
      // object, which is enough for most writing requests.
      get:
        (_, name: string) =>
        async (...details: unknown[]) => {
          // Comes before the answer. When `sent` throws, the async function turns that into a
          // rejected promise, just as a refused request would look to the page.
          if (!name.startsWith('get')) sent(name, details.at(-1));
          // The page gets a copy, so a later change to the fixtures can't reach what it has
          // already read. It has to ask again to learn of it.
          return structuredClone(answers[name]?.() ?? {});
        },
    }),
    ...quietPage,
  });
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Gives the content the user, the page actions and the store of the current test. Only the parts
 * that are needed are there, hence the casts.
 */
const inPage = (content: ReactNode) => (
  <SignedInContext value={{ user: { id: 'anna' } } as never}>
    <PageActionsContext value={{ openChannel() {} } as never}>
      <CommunitiesContext value={communities}>{content}</CommunitiesContext>
    </PageActionsContext>
  </SignedInContext>
);
/**
 * Waits for the button to appear, clicks it and lets the promises that the click has started
 * settle before the test goes on.
 */
const press = (name: string) => act(async () => fireEvent.click(await screen.findByRole('button', { name })));

/**
 * Sets the rule for seeing the channel, for whichever role or member is selected at that moment.
 */
const choose = async (rule: string) =>
  fireEvent.click(within(await screen.findByLabelText('Правило: Просматривать канал')).getByText(rule));

/** Closes a channel or category to all but one role, and leaves the saving to the button under the name. */
async function closeToAllBut(dialog: ReactNode) {
  // The list of roles is virtualized and shows rows according to its height, so it is given one
  // before a role is looked for in it.
  playHeights(() => 400);
  const page = render(inPage(dialog));
  await choose('Запретить');
  fireEvent.click(await screen.findByText('Помощники'));
  await choose('Разрешить');
  return page;
}

// Both dialogs use the same editor. The place completes the request names: "Channel" gives
// updateChannelPermissionOverride and updateChannel.
it.each([
  { place: 'Channel', Settings: ChannelDialog, dialog: { channel } },
  { place: 'Category', Settings: CategoryDialog, dialog: { category: club.categories[0] } },
])('$place settings save the rights with the name, and close only when all is saved', async (settings) => {
  const { place, Settings, dialog } = settings;
  const onClose = vi.fn();
  await closeToAllBut(<Settings community={club as never} dialog={dialog as never} onClose={onClose} />);
  fireEvent.change(screen.getByRole('textbox', { name: 'Название' }), { target: { value: 'цели' } });
  const requests = [`update${place}PermissionOverride`, `update${place}`];
  // First the rule is refused, then the new name. After either failure the dialog has to stay
  // open, show the reason and keep the whole draft, since the attempt after the loop is expected
  // to send everything.
  for (const refused of requests) {
    sent.mockImplementation((name) => {
      if (name === refused) throw new UserError('Не вышло.');
    });
    await act(async () => fireEvent.click(screen.getByText('Сохранить')));
    expect(onClose).not.toHaveBeenCalled();
    expect(screen.getByText('Не вышло.')).toBeTruthy();
  }
  // Ends the refusals and forgets the calls of the two failed attempts, so that the list below
  // holds the last attempt alone.
  sent.mockReset();
  await act(async () => fireEvent.click(screen.getByText('Сохранить')));
  expect(sent.mock.calls).toEqual([
    // First, or an administrator who has that role could not open the channel to it any more.
    [requests[0], { targetType: 'role', targetId: 'helpers', allow: ['VIEW_CHANNEL'], deny: [] }],
    [requests[0], { targetType: 'role', targetId: 'all', allow: [], deny: ['VIEW_CHANNEL'] }],
    // The new name is only for those who are left.
    [requests[1], expect.objectContaining({ name: 'цели' })],
  ]);
  expect(onClose).toHaveBeenCalledOnce();
});

it('closes a channel although its settings are left at once', async () => {
  const page = await closeToAllBut(
    <ChannelDialog community={club as never} dialog={{ channel } as never} onClose={() => {}} />,
  );
  fireEvent.click(screen.getByText('Сохранить'));
  page.unmount();
  await vi.waitFor(() =>
    expect(sent.mock.lastCall).toEqual([
      'updateChannelPermissionOverride',
      expect.objectContaining({ deny: ['VIEW_CHANNEL'] }),
    ]),
  );
});

it('tells somebody who has left the settings that the channel could not be closed', async () => {
  // A failure told outside the dialog is looked for in the store's actionError. The three tests
  // that expect one read and open the community first.
  await communities.refresh('club');
  communities.open('club');
  const page = await closeToAllBut(
    <ChannelDialog community={club as never} dialog={{ channel } as never} onClose={() => {}} />,
  );
  sent.mockImplementation((_, { targetId }) => {
    if (targetId === 'all') throw new UserError('Не вышло.');
  });
  fireEvent.click(screen.getByText('Сохранить'));
  page.unmount();
  await vi.waitFor(() =>
    expect(communities.state.getState().actionError).toEqual({
      title: 'Не все изменения сохранены',
      reason: 'Не вышло.',
    }),
  );
});

it('tells somebody who has closed the settings that a role still has its rights', async () => {
  await communities.refresh('club');
  communities.open('club');
  // The rights allow editing roles, and position 9 is above the helpers, who are at 1.
  const policy = { ...stored, effectivePermissions: ['MANAGE_ROLES'], isOwner: true, maxRolePosition: 9 };
  const page = render(
    inPage(<RolesPanel communityId="club" policy={policy as never} reload={async () => {}} />),
  );
  await press('Открыть роль Помощники');
  // The helpers have this right, so the click takes it away. When the request fails they keep it,
  // and the user has to hear of that.
  fireEvent.click(screen.getByRole('checkbox', { name: 'Управлять участниками' }));
  sent.mockImplementation(() => {
    throw new UserError('Не вышло.');
  });
  fireEvent.click(screen.getByText('Сохранить'));
  page.unmount();
  await vi.waitFor(() => expect(communities.state.getState().actionError?.reason).toBe('Не вышло.'));
});

it('shows a rule as it was saved although it can not be read again', async () => {
  render(inPage(<PermissionOverridesEditor community={club as never} channel={channel as never} />));
  await choose('Запретить');
  sent.mockImplementation(() => {
    // Set up by the first write itself. The readings before it still work, including the one that
    // saving begins with, and only the one after it fails. The editor must then keep the choice in
    // its draft instead of showing the old rule.
    Object.defineProperty(stored, 'overrides', { get: () => expect.fail('Offline') });
  });
  await press('Сохранить права');
  const rule = within(screen.getByLabelText('Правило: Просматривать канал'));
  expect(rule.getByRole('button', { name: 'Запретить', pressed: true })).toBeTruthy();
});

it('tells somebody who has closed the dialog that they are still in the community', async () => {
  await communities.refresh('club');
  communities.open('club');
  const page = render(inPage(<CommunityDialogs dialog={{ kind: 'leave' } as never} onClose={() => {}} />));
  // Refuses the request to leave. The dialog is unmounted before the answer comes, so the reason
  // can only appear in the store.
  sent.mockImplementation(() => {
    throw new UserError('Не вышло.');
  });
  fireEvent.click(await screen.findByRole('button', { name: 'Покинуть сообщество' }));
  page.unmount();
  await vi.waitFor(() =>
    expect(communities.state.getState().actionError).toEqual({
      title: 'Не удалось покинуть сообщество',
      reason: 'Не вышло.',
    }),
  );
});

it('opens a channel only after those who are to be kept out can no longer come in', async () => {
  playHeights(() => 400);
  render(inPage(<PermissionOverridesEditor community={club as never} channel={channel as never} />));
  await choose('Разрешить');
  fireEvent.click(screen.getByText('Помощники'));
  await choose('Запретить');
  fireEvent.click(within(screen.getByLabelText('Правило: Говорить')).getByText('Разрешить'));
  await press('Сохранить права');
  expect(sent.mock.calls.map(([, { targetId }]) => targetId)).toEqual(['helpers', 'all']);
});

it('does not open a channel again that another admin has closed', async () => {
  render(inPage(<PermissionOverridesEditor community={club as never} channel={channel as never} />));
  const choice = await screen.findByRole('group', { name: 'Правило: Говорить' });
  // Changed after the page has read the rules, in the place of another admin. The page isn't told.
  stored.overrides = [{ id: 'rule', targetType: 'role', targetId: 'all', allow: [], deny: ['VIEW_CHANNEL'] }];
  fireEvent.click(within(choice).getByRole('button', { name: 'Запретить' }));
  await press('Сохранить права');
  // The user chose only the rule for speaking. The other one comes from the reading at the start
  // of the save, which joins the stored rules with the choices.
  expect(sent).toHaveBeenCalledWith('updateChannelPermissionOverride', {
    targetType: 'role',
    targetId: 'all',
    allow: [],
    deny: ['VIEW_CHANNEL', 'SPEAK'],
  });
  // The form goes on from there.
  const closed = screen.getByRole('group', { name: 'Правило: Просматривать канал' });
  expect(within(closed).getByRole('button', { name: 'Запретить', pressed: true })).toBeTruthy();
});

it('opens no closed channel by giving it the rules of a category that it is not in any more', async () => {
  // Renders the editor for a page that believes the channel to be in the given category. The
  // service's own answer has it in none, which is what the check before synchronizing finds.
  const editorIn = (categories: object[], categoryId: string | null = 'work') =>
    inPage(
      <PermissionOverridesEditor
        community={{ ...club, categories } as never}
        channel={{ ...channel, categoryId } as never}
      />,
    );
  const { rerender } = render(editorIn(club.categories));
  fireEvent.click(await screen.findByRole('button', { name: 'Синхронизировать с категорией' }));
  await press('Синхронизировать');
  expect(screen.getByRole('alert').textContent).toBe('Канал больше не относится к этой категории.');
  expect(sent).not.toHaveBeenCalled();
  // Now the page is told of it as well.
  for (const editor of [editorIn([]), editorIn(club.categories, null)]) {
    // Goes back to the category first and makes sure that the button is there, so that its
    // disappearance afterwards proves something in both cases: the category deleted, and the
    // channel moved out.
    rerender(editorIn(club.categories));
    expect(screen.queryAllByText(/^Синхронизировать/)).not.toHaveLength(0);
    rerender(editor);
    expect(screen.queryAllByText(/^Синхронизировать/)).toHaveLength(0);
  }
});

it('gives up the choices made before the channel took the rules of its category', async () => {
  // The community holds this same object, so the page and the service agree on the category.
  // Otherwise the synchronizing would be refused.
  channel.categoryId = 'work';
  // The channel is shared by all tests, so it has to leave the category again even if this one
  // fails.
  onTestFinished(() => {
    channel.categoryId = null;
  });
  render(
    inPage(<ChannelDialog community={club as never} dialog={{ channel } as never} onClose={() => {}} />),
  );
  await choose('Разрешить');
  await press('Синхронизировать с категорией');
  await press('Синхронизировать');
  await press('Сохранить');
  // Synchronizing has emptied the draft, so the save after it finds nothing to send. A rule left
  // over would have given the channel its own rights again.
  expect(sent.mock.calls.map(([name]) => name)).toEqual(['syncChannelPermissions']);
});

it('gives a role neither a right nor a name back that another admin has taken away', async () => {
  const policy = { ...stored, effectivePermissions: ['MANAGE_ROLES'], isOwner: true, maxRolePosition: 9 };
  render(inPage(<RolesPanel communityId="club" policy={policy as never} reload={async () => {}} />));
  await press('Открыть роль Помощники');
  fireEvent.click(screen.getByRole('checkbox', { name: 'Демонстрировать экран' }));
  // Changed by mistake, and back.
  const banning = screen.getByRole('checkbox', { name: 'Управлять участниками' });
  // Two clicks lead back to the start and must not count as a choice. If they did, the save would
  // return the right that is taken away just below.
  for (const _ of [1, 2]) fireEvent.click(banning);
  // Another admin has renamed and coloured the role and left it only the right to speak.
  stored.roles = [everyone, { ...helpers, name: 'Судьи', color: '#00ff00', permissions: ['SPEAK'] }];
  await press('Сохранить');
  // The stored right and the one chosen here are joined: SPEAK from the service, SHARE_SCREEN from
  // the user. The old name is not sent, as it would undo "Судьи".
  expect(sent).toHaveBeenCalledWith('updateRole', {
    color: '#00ff00',
    mentionable: false,
    permissions: ['SPEAK', 'SHARE_SCREEN'],
  });
});

it('renames a community without taking back the description that another admin has just written', async () => {
  // A test DOM without layout may lack this method, so an empty one is put in its place.
  Element.prototype.scrollIntoView = () => {};
  const community = { ...club, description: null, currentMember: { effectivePermissions: [] } };
  render(
    inPage(
      <SettingsDialog community={community as never} dialog={{ kind: 'settings' }} onClose={() => {}} />,
    ),
  );
  fireEvent.change(await screen.findByLabelText('Название'), { target: { value: 'Кружок' } });
  await act(async () => fireEvent.click(screen.getByText('Сохранить')));
  // The description was not touched, so it is left out. Sending the null that the page still knows
  // would erase a newer text.
  expect(sent).toHaveBeenCalledWith('updateCommunity', { name: 'Кружок' });
});

it('shows the new name of a community although it could not be read again', async () => {
  Element.prototype.scrollIntoView = () => {};
  const community = { ...club, currentMember: { effectivePermissions: [] } } as never;
  communities.state.setState({ records: { club: community } });
  // Resolves without reading anything, so the store does not get the new name from the service.
  // The field has to keep it nevertheless.
  vi.spyOn(communities, 'refresh').mockResolvedValue();
  render(inPage(<SettingsDialog community={community} dialog={{ kind: 'settings' }} onClose={() => {}} />));
  const name = await screen.findByLabelText('Название');
  fireEvent.change(name, { target: { value: 'Кружок' } });
  await act(async () => fireEvent.click(screen.getByText('Сохранить')));
  expect(name).toHaveProperty('value', 'Кружок');
});

it('renames a channel without moving it out of the closed category that it has come to', async () => {
  render(
    inPage(
      <ChannelDialog
        community={club as never}
        dialog={{ kind: 'channel-settings', channel } as never}
        onClose={() => {}}
      />,
    ),
  );
  fireEvent.change(await screen.findByRole('textbox', { name: 'Название' }), { target: { value: 'цели' } });
  await press('Сохранить');
  // The request holds the name alone. A category sent along from what the page knows would move
  // the channel.
  expect(sent).toHaveBeenCalledWith('updateChannel', { name: 'цели' });
});

it('creates a channel outside its category, which is deleted meanwhile, only once its user knows', async () => {
  const dialogIn = (categories: object[]) =>
    inPage(
      <NewChannelDialog
        community={{ ...club, categories } as never}
        dialog={{ kind: 'new-channel', type: 'text', categoryId: 'work' }}
        onClose={() => {}}
      />,
    );
  const { rerender } = render(dialogIn(club.categories));
  fireEvent.change(await screen.findByRole('textbox'), { target: { value: 'цели' } });
  // The category disappears while the form is open. The first click then sends nothing and only
  // shows where the channel would go, and the second one, made with that knowledge, creates it
  // with a null category.
  rerender(dialogIn([]));
  await press('Создать');
  expect(sent).not.toHaveBeenCalled();
  expect(screen.getByText(/Проверьте, где окажется канал/)).toBeTruthy();
  expect(screen.getByText('Без категории')).toBeTruthy();
  await press('Создать');
  expect(sent).toHaveBeenCalledWith('createChannel', expect.objectContaining({ categoryId: null }));
});

const handOverDialog = () =>
  inPage(
    <ModerationDialog
      community={club as never}
      moderation={{ action: 'transfer', member: { userId: 'boris', displayName: 'Борис' } as never }}
      onClose={() => {}}
    />,
  );

it('lets somebody see channels for a hand-over no longer than its dialog is open', () => {
  const end = vi.spyOn(communities.handOver, 'giveUp');
  const { rerender, unmount } = render(handOverDialog());
  // Renders again with new but equal props. That must not count as closing the dialog; only
  // unmounting does, and then giveUp is called once.
  rerender(handOverDialog());
  expect(end).not.toHaveBeenCalled();
  unmount();
  expect(end).toHaveBeenCalledOnce();
});

// HTML shows several blanks as one, so the user types the name with one blank. It has to be
// accepted, while the request carries the stored name with both.
it('hands over a community whose name has two blanks in a row, which look like one', async () => {
  render(handOverDialog());
  fireEvent.change(await screen.findByRole('textbox'), { target: { value: 'Клуб друзей' } });
  await press('Передать владение');
  expect(sent).toHaveBeenCalledWith('transferOwnership', 'Клуб  друзей');
});
