/*
 * Renders the chat list over a fake list store and drives it by keyboard, pointer and context
 * menu. The checks cover focus, the number of rows drawn, updates that arrive during a press, and
 * the calls that reach the list. A fresh list and a fresh render precede every test, while the
 * people store and the `onOpen` mock are created once for the module. The menu and dialog tests go
 * through the real components down to the fake list's record of what it was asked.
 */
import { ApiError } from '@nadri/api-client';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import type { PeopleState } from '../../people/people';
import { PeopleContext } from '../../people/people-context';
import { playHeights } from '../../testing/stub-layout';
import { type Chats, ChatsContext } from '../chats';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { ChatEntries } from './chat-entries';

/**
 * On screen the order is Работа, Анна, Клуб: the pinned chat goes ahead of the regular ones, and
 * those keep the order given here.
 */
const chats = [
  aChat({
    id: 'anna',
    title: 'Анна',
    directUserId: 'user-anna',
    lastMessagePreview: '**Привет**, как дела?',
  }),
  aChat({ id: 'club', title: 'Клуб', type: 'group', muted: true }),
  aChat({ id: 'work', title: 'Работа', type: 'group', pinnedAt: '2026-01-01T00:00:00Z' }),
];

let list: ReturnType<typeof fakeChatList>;
const people = createStore<PeopleState>(() => ({ onlineUserIds: new Set(), typingUsers: {} }));
const onOpen = vi.fn();

beforeEach(async () => {
  onOpen.mockClear();
  // An element that contains a list answers 620 and any other 62, so ten entries fit into the
  // view. Without heights the virtual list could not work out which entries to draw.
  playHeights((element) => (element.querySelector('[role="list"]') ? 620 : 62));
  list = fakeChatList({ chats });
  await act(async () =>
    render(
      <ChatsContext value={{ list } as unknown as Chats}>
        <PeopleContext value={{ state: people, refresh: async () => {} }}>
          <PageActionsContext value={{} as PageActions}>
            <ChatEntries selectedChatId="club" query="" onOpen={onOpen} />
          </PageActionsContext>
        </PeopleContext>
      </ChatsContext>,
    ),
  );
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Patterns are anchored at the start because an entry's accessible name begins with its title, and
 * its states follow after a comma.
 */
const entry = (name: RegExp) => screen.getByRole('button', { name });

it('is one stop of the Tab key, with the arrow keys inside', async () => {
  const user = userEvent.setup();
  await user.tab();
  // Клуб is the last entry, yet Tab lands on it because it is the selected chat and nothing has
  // had the focus before.
  expect(document.activeElement).toBe(entry(/^Клуб/));
  // Home goes to Работа, one step down is Анна, and Enter clicks that button.
  await user.keyboard('{Home}{ArrowDown}{Enter}');
  expect(onOpen).toHaveBeenCalledWith('anna');
  // The other entries have a `tabIndex` of -1, so the next Tab leaves the list altogether.
  await user.tab();
  expect(document.activeElement).toBe(document.body);
});

it('draws only what is in view of a long list, and leads to all of it', async () => {
  const many = Array.from({ length: 600 }, (_, index) =>
    aChat({ id: `chat-${index}`, title: `Чат ${index}` }),
  );
  // That makes 603 chats: one pinned and 602 regular.
  await act(async () => list.state.setState({ chats: [...chats, ...many] }));
  expect(screen.getAllByRole('listitem').length).toBeLessThan(30);
  const user = userEvent.setup();
  const press = async (key: string) => {
    await user.keyboard(key);
    // What comes into view is measured.
    await act(async () => {});
  };
  await user.tab();
  // End can only focus an entry that is already in the page, which is why the section keeps its
  // last one mounted.
  await press('{End}');
  expect(document.activeElement).toBe(entry(/^Чат 599/));
  const { ariaPosInSet, ariaSetSize } = document.activeElement!.closest('[role="listitem"]')!;
  // Positions count within the section, so the pinned Работа is left out and the last entry is 602
  // of 602.
  expect([ariaPosInSet, ariaSetSize]).toEqual(['602', '602']);
  await press('{ArrowUp}');
  // The second step depends on the neighbours of the newly focused entry having been mounted after
  // the first: 599, 598, 597.
  await press('{ArrowUp}');
  expect(document.activeElement).toBe(entry(/^Чат 597/));
  await press('{Home}');
  expect(document.activeElement).toBe(entry(/^Работа/));
});

it('shows the last message without its markup, and who is typing in its place', () => {
  expect(entry(/^Анна/).textContent).toContain('Привет, как дела?');
  // The record is keyed by chat id and lists user ids; a single typist gives the singular form.
  act(() => people.setState({ typingUsers: { anna: ['user-anna'] } }));
  expect(entry(/^Анна/).textContent).toContain('печатает…');
});

it('leaves the chats in their places while one is being clicked', async () => {
  const places = () => screen.getAllByRole('listitem').map(({ textContent }) => textContent?.slice(0, 4));
  const before = places();
  // Pressing freezes the order, so the reversal in the store stays invisible until the hold of 500
  // ms runs out. That is within the default patience of `waitFor`.
  fireEvent.pointerDown(entry(/^Клуб/));
  act(() => list.state.setState({ chats: chats.toReversed() }));
  expect(places()).toEqual(before);
  await waitFor(() => expect(places()).not.toEqual(before));
});

// The last column is what the fake list records: the method's name, then its arguments.
it.each([
  [/^Клуб/, 'Включить звук и уведомления', ['unmute', 'club']],
  [/^Анна/, 'Закрепить', ['togglePinned', 'anna']],
  [/^Работа/, 'Открепить', ['togglePinned', 'work']],
  [/^Работа/, 'Зафиксировать прокрутку', ['toggleScrollPin', 'work']],
])('the menu of %s offers "%s"', async (name, item, asked) => {
  fireEvent.contextMenu(entry(name));
  await userEvent.click(await screen.findByRole('menuitem', { name: item }));
  expect(list.asked).toEqual([asked]);
});

it('deletes a chat after a question, which says why it failed', async () => {
  const refusal = new ApiError('Only owners and admins may do this', 403);
  // Only the first call rejects; later ones fall back to the resolving implementation.
  list.deleteChat = vi.fn(async () => {}).mockRejectedValueOnce(refusal);
  fireEvent.contextMenu(entry(/^Анна/));
  await userEvent.click(await screen.findByRole('menuitem', { name: 'Удалить' }));
  await userEvent.click(await screen.findByRole('button', { name: 'Удалить' }));
  // The dialog has to stay open with the reason in Russian, although the error's own message is
  // English, so that the same button can try again.
  expect((await screen.findByRole('alert')).textContent).toContain('У вас недостаточно прав');
  await userEvent.click(screen.getByRole('button', { name: 'Удалить' }));
  await vi.waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull());
  expect(list.deleteChat).toHaveBeenCalledTimes(2);
});

it('mutes for the chosen time', async () => {
  fireEvent.contextMenu(entry(/^Анна/));
  await userEvent.click(await screen.findByRole('menuitem', { name: 'Выключить уведомления' }));
  await userEvent.click(await screen.findByRole('menuitem', { name: 'На время…' }));
  await userEvent.click(await screen.findByRole('radio', { name: '3 дня' }));
  await userEvent.click(screen.getByRole('button', { name: 'Готово' }));
  // The radio value is the string "72", which the dialog turns back into a number.
  expect(list.asked).toEqual([['mute', 'anna', { hours: 72 }]]);
});
