/*
 * Tests the sidebar as a whole against a made-up API, mostly for what happens to dialogs when a
 * request ends late or the community changes. openSidebar builds a real Communities object over
 * the fake client, renders the sidebar with the contexts it needs and waits for the open
 * community. Requests that save something stay pending until endSaving resolves the latest one, so
 * a test can type, close or switch in between. The last test checks how channels with equal names
 * are told apart.
 */
import type { CommunitiesClient, Community } from '@nadri/api-client';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { SignedInContext } from '../../core/account-context';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import type { VoiceParticipant } from '../../core/realtime-events';
import { Communities } from '../communities';
import { CommunitiesContext } from '../communities-context';
import { quietPage } from '../testing/quiet-page';
import { type VoiceControls, VoiceControlsContext } from '../voice-controls';
import { CommunitySidebar } from './community-sidebar';

/**
 * The id doubles as the name. Fields in structure win over the defaults, and the cast lets a test
 * give only the fields it needs.
 */
const community = (id: string, structure = {}) =>
  ({
    id,
    name: id,
    updatedAt: 'then',
    categories: [],
    channels: [],
    currentMember: { effectivePermissions: ['MANAGE_CHANNELS', 'MANAGE_COMMUNITY'] },
    ...structure,
  }) as unknown as Community;

/**
 * Shared by all the tests and replaced with each new pending request, so it ends only the latest
 * one. Until then it does nothing.
 */
let finishSaving = () => {};
const saving = <Answer,>(answer: Answer) =>
  new Promise<Answer>((resolve) => {
    finishSaving = () => resolve(answer);
  });
/**
 * One mock for the whole file, so its calls add up from test to test unless it is cleared.
 */
const openChannel = vi.fn();

// The test DOM has no layout and lacks both functions, so rendering code that calls them would
// throw.
beforeEach(async () => {
  Element.prototype.scrollIntoView = () => {};
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
});
// Unmounting comes first, so that effects being cleaned up still find the stubbed matchMedia.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * A user who is in no call. The stores are shared between tests, which holds as long as no test
 * changes them.
 */
const voiceControls = {
  state: createStore(() => ({ status: 'idle', error: null, connection: null, participantAudio: {} })),
  levels: createStore(() => ({ speakingUserIds: [], audioLevels: {} })),
  transition: createStore(() => ({ phase: 'idle' })),
} as unknown as VoiceControls;

async function openSidebar(more: Record<string, () => unknown> = {}): Promise<Communities> {
  // Answers by method name. Reading requests answer at once, the creating and updating ones
  // through saving, and an entry in more replaces the default of the same name.
  const answers: Record<string, (id: string) => unknown> = {
    getCommunities: () => ({ communities: [community('club'), community('city')] }),
    getCommunity: (id) => ({ community: community(id) }),
    getPinnedChannels: () => ({ channelIds: [] }),
    getChannelMembers: () => ({ members: [] }),
    getRoles: () => ({ roles: [] }),
    getNotificationSettings: () => ({ settings: { muted: false } }),
    createCategory: () => saving({}),
    createChannel: () => saving({ channel: { id: 'new' } }),
    updateCommunity: () => saving({}),
    createCommunity: () => saving({ community: { id: 'new' } }),
    ...more,
  };
  const communities = new Communities({
    userId: 'anna',
    communitiesApi: new Proxy({} as CommunitiesClient, {
      // Makes each property of the client an async function that looks up its answer when called.
      // A method without an entry resolves to undefined instead of throwing. Only the first
      // argument is passed on.
      get: (_, name: string) => async (id: string) => answers[name]?.(id),
    }),
    ...quietPage,
  });
  communities.start();
  render(
    <SignedInContext value={{ user: { id: 'anna' } } as never}>
      <PageActionsContext value={{ openChannel: openChannel as PageActions['openChannel'] } as PageActions}>
        <CommunitiesContext value={communities}>
          <VoiceControlsContext value={voiceControls}>
            <CommunitySidebar query="" />
          </VoiceControlsContext>
        </CommunitiesContext>
      </PageActionsContext>
    </SignedInContext>,
  );
  // This button needs the full record with MANAGE_CHANNELS, so finding it proves that a community
  // has been loaded and not just listed.
  await screen.findByRole('button', { name: 'Создать категорию' });
  return communities;
}

/** Ends the request and waits until the page has dealt with that. */
const endSaving = async () => {
  // The first act settles the request. The second waits for a timer, which fires after the promise
  // callbacks already queued, so the updates that follow the answer are applied before the test
  // goes on.
  await act(async () => finishSaving());
  await act(async () => new Promise((resolve) => setTimeout(resolve)));
};

const openCategoryDialog = async () => {
  fireEvent.click(screen.getByRole('button', { name: 'Создать категорию' }));
  return screen.findByRole('textbox');
};

it('keeps a newer dialog open when the request of an earlier one ends', async () => {
  await openSidebar();
  fireEvent.change(await openCategoryDialog(), { target: { value: 'Работа' } });
  fireEvent.submit(screen.getByRole('textbox').closest('form') as HTMLFormElement);
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Escape' });
  // The dialog has to be gone while its request is still pending, or the next step would find the
  // old text field.
  await vi.waitFor(() => expect(screen.queryByRole('textbox')).toBeNull());

  fireEvent.change(await openCategoryDialog(), { target: { value: 'Отдых' } });
  // The second dialog hasn't been submitted, so this ends the request of the first one.
  await endSaving();
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('Отдых');
});

it('keeps what is typed while the settings of a community are being saved', async () => {
  await openSidebar();
  fireEvent.click(screen.getByRole('button', { name: 'Открыть настройки сообщества' }));
  const name = await screen.findByRole<HTMLInputElement>('textbox', { name: 'Название' });
  fireEvent.change(name, { target: { value: 'Поход' } });
  fireEvent.submit(name.closest('form') as HTMLFormElement);
  // Typed after the submit: the answer to "Поход" must not put the older text back into the field.
  fireEvent.change(name, { target: { value: 'Поход в горы' } });
  await endSaving();
  expect(name.value).toBe('Поход в горы');
});

it('does not reopen a dialog with the community that it belonged to', async () => {
  const communities = await openSidebar();
  await openCategoryDialog();
  // Going away and coming back is the point: a dialog that was merely hidden for "city" would show
  // up again in "club".
  await act(async () => communities.open('city'));
  await act(async () => communities.open('club'));
  expect(screen.queryByRole('textbox')).toBeNull();
});

// The second value is the menu item to choose after pressing the button, or null where the button
// opens the dialog directly.
it.each([
  ['Создать канал', null],
  ['Создать сообщество или встречу', 'Создать своё сообщество'],
])('%s: opens what was made, unless the user has closed the dialog', async (button, item) => {
  await openSidebar();
  // Both cases run on the same sidebar, the closed one first, so the second also shows that a
  // closed dialog leaves nothing behind that blocks the next.
  for (const isClosed of [true, false]) {
    // Without this, a call from an earlier round or test would count towards the expected 0 or 1.
    openChannel.mockClear();
    fireEvent.click(screen.getByRole('button', { name: button }));
    if (item) fireEvent.click(await screen.findByRole('menuitem', { name: item }));
    const [field] = await screen.findAllByRole('textbox');
    fireEvent.change(field!, { target: { value: 'Поход' } });
    fireEvent.submit(field!.closest('form') as HTMLFormElement);
    if (isClosed) {
      fireEvent.click(screen.getByRole('button', { name: 'Закрыть' }));
      await vi.waitFor(() => expect(screen.queryByRole('textbox')).toBeNull());
    }
    await endSaving();
    expect(openChannel).toHaveBeenCalledTimes(isClosed ? 0 : 1);
  }
});

it('tells channels of the same name apart where their category is not to be seen', async () => {
  const channel = (id: string, name: string, categoryId: string, type = 'text') => ({
    id,
    name,
    categoryId,
    type,
    communityId: 'club',
    chatId: `chat-${id}`,
    position: 0,
    unreadCount: 0,
    effectivePermissions: ['VIEW_CHANNEL', 'MANAGE_CHANNELS', 'MOVE_MEMBERS'],
  });
  // "Домашка" and "домашка" differ only in case and still count as the same name, so both need
  // their category. "Новости" is unique and must stay without one.
  const school = community('club', {
    ownerId: 'anna',
    categories: [
      { id: 'a1', name: 'Английский А1', position: 0 },
      { id: 'a2', name: 'Английский А2', position: 1 },
    ],
    channels: [
      channel('homework1', 'Домашка', 'a1'),
      channel('homework2', 'домашка', 'a2'),
      channel('news', 'Новости', 'a2'),
      channel('lesson1', 'Урок', 'a1', 'voice'),
      channel('lesson2', 'Урок', 'a2', 'voice'),
    ],
  });
  // getCommunity ignores the id here, so this school is the answer whichever community is asked
  // for.
  const communities = await openSidebar({
    getCommunity: () => ({ community: school }),
    getPinnedChannels: () => ({ channelIds: ['homework1', 'homework2', 'news'] }),
    getVoiceMoveDestinations: () => ({ channels: [{ id: 'lesson2', name: 'Урок' }] }),
  });
  const pinned = within(await screen.findByRole('region', { name: 'Закреплённые' }));
  const rows = pinned.getAllByRole('listitem');
  expect(rows.map(({ textContent }) => textContent)).toEqual([
    'ДомашкаАнглийский А1',
    'домашкаАнглийский А2',
    'Новости',
  ]);

  // The pattern is case-sensitive and anchored, so it matches the second homework channel only,
  // and neither the first nor the menu button, whose label begins with other words.
  fireEvent.contextMenu(pinned.getByRole('button', { name: /^домашка/ }));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Удалить канал' }));
  expect((await screen.findByRole('alertdialog')).textContent).toContain('Английский А2');
  fireEvent.click(screen.getByRole('button', { name: 'Отмена' }));
  await vi.waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull());

  const ivan = { userId: 'ivan', displayName: 'Иван' } as VoiceParticipant;
  // Puts Ivan into the first lesson through the presence store, without any realtime event.
  act(() => communities.voice.state.setState({ people: { lesson1: [ivan] } }));
  fireEvent.contextMenu(await screen.findByRole('button', { name: /^Иван/ }));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Переместить в канал' }));
  // The destination comes from the API with a bare name, so the category has to be found through
  // the community's own channels.
  await screen.findByRole('menuitem', { name: 'Урок · Английский А2' });
});
