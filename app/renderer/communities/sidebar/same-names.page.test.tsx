/*
 * Renders the whole sidebar over a fake service and checks three spots where two channels of one
 * name could be confused: the pinned list, the dialog that deletes a channel and the menu that
 * moves somebody to another voice channel. The fixture has a text and a voice channel repeated in
 * two categories, and one channel whose name is unique. The steps share one rendered page, so each
 * has to close what it opened before the next begins.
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
 * All channels share the position and the permissions, so only id, name, category and type tell
 * them apart. MOVE_MEMBERS is there for the last step, in which a person is moved.
 */
const channel = (id: string, name: string, categoryId: string, type = 'text') => ({
  id,
  name,
  categoryId,
  communityId: 'school',
  chatId: `chat-${id}`,
  type,
  position: 0,
  unreadCount: 0,
  effectivePermissions: ['VIEW_CHANNEL', 'MANAGE_CHANNELS', 'MOVE_MEMBERS'],
});

const silence = () => ({ speakingUserIds: [], audioLevels: {} });
const voiceState = {
  status: 'idle',
  desired: { kind: 'idle' },
  participantAudio: {},
  error: null,
  connection: null,
};

/** Each course has its own "Домашка". */
const school = {
  id: 'school',
  name: 'Школа',
  ownerId: 'marina',
  updatedAt: 'then',
  categories: [
    { id: 'a1', name: 'Английский А1', position: 0 },
    { id: 'a2', name: 'Английский А2', position: 1 },
  ],
  channels: [
    channel('one', 'Домашка', 'a1'),
    channel('two', 'Домашка', 'a2'),
    channel('news', 'Новости', 'a2'),
    channel('lesson1', 'Урок', 'a1', 'voice'),
    channel('lesson2', 'Урок', 'a2', 'voice'),
  ],
  currentMember: { effectivePermissions: ['MANAGE_CHANNELS', 'MANAGE_COMMUNITY'] },
} as unknown as Community;

// Rendering must not depend on whether the test's DOM can scroll or answer media queries; here no
// query matches.
beforeEach(() => {
  Element.prototype.scrollIntoView = () => {};
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
});
// Unmounts first, while the stubbed matchMedia is still there for whatever the components do as
// they go.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('tells channels of the same name apart where their category is not to be seen', async () => {
  const answers: Record<string, () => unknown> = {
    getCommunities: () => ({ communities: [school] }),
    getCommunity: () => ({ community: school }),
    // Pins both namesakes and the unique channel, so the list shows when a category is added and
    // when it is left out.
    getPinnedChannels: () => ({ channelIds: ['one', 'two', 'news'] }),
    getRoles: () => ({ roles: [] }),
    getChannelMembers: () => ({ members: [] }),
    // The answer holds only an id and a name, so the category in the menu has to come from the
    // community itself.
    getVoiceMoveDestinations: () => ({ channels: [{ id: 'lesson2', name: 'Урок' }] }),
    getNotificationSettings: () => ({ settings: { muted: false } }),
  };
  // The proxy turns any method name into an async function. One without an entry in answers
  // resolves to undefined instead of throwing.
  const communities = new Communities({
    userId: 'marina',
    communitiesApi: new Proxy({} as CommunitiesClient, {
      get: (_, name: string) => async () => answers[name]?.(),
    }),
    ...quietPage,
  });
  communities.start();
  render(
    <SignedInContext value={{ user: { id: 'marina' } } as never}>
      <PageActionsContext value={{} as PageActions}>
        <CommunitiesContext value={communities}>
          <VoiceControlsContext
            value={
              {
                state: createStore(() => voiceState),
                levels: createStore(silence),
                transition: createStore(() => ({ phase: 'idle' })),
              } as unknown as VoiceControls
            }
          >
            <CommunitySidebar query="" />
          </VoiceControlsContext>
        </CommunitiesContext>
      </PageActionsContext>
    </SignedInContext>,
  );
  // Loading is asynchronous, so this waits for the region. The search then stays inside it, away
  // from the rows that the categories have for the same channels.
  const pinned = await screen.findByRole('region', { name: 'Закреплённые' });
  const rows = within(pinned).getAllByRole('listitem');
  expect(rows.map(({ textContent }) => textContent)).toEqual([
    'ДомашкаАнглийский А1',
    'ДомашкаАнглийский А2',
    'Новости',
  ]);

  // The second row is the channel of А2. A dialog that looked the channel up by name alone could
  // find the one in А1 and fail here.
  fireEvent.contextMenu(within(rows[1]!).getByRole('button', { name: /^Домашка/ }));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Удалить канал' }));
  expect((await screen.findByRole('alertdialog')).textContent).toContain('Английский А2');

  fireEvent.click(screen.getByRole('button', { name: 'Отмена' }));
  // The dialog must be gone before the next menu is opened and searched for by role.
  await vi.waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull());
  const ivan = { userId: 'ivan', displayName: 'Иван' } as VoiceParticipant;
  // Puts Иван into the voice channel of А1 as if the service had reported him; act lets React draw
  // his row first.
  act(() => communities.voice.state.setState({ people: { lesson1: [ivan] } }));
  fireEvent.contextMenu(await screen.findByRole('button', { name: /^Иван/ }));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Переместить в канал' }));
  // This is the last check: findByRole rejects when no item names both the channel and its
  // category.
  await screen.findByRole('menuitem', { name: /Урок.*Английский А2/ });
});
