/*
 * Tests the message menu through real rows: which actions it offers for a message, which message
 * it acts on, and where the focus goes afterwards. `show` draws a list inside one MessageMenu and
 * returns the view with its `actions`, on which the tests check the calls. A test that needs a
 * later state changes its array in place and calls `redraw`.
 */
import { cleanup, createEvent, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { Message } from '../content/message';
import { MessageMenu } from './message-menu';
import type { MessageView } from './message-view';
import { MessageRow } from './row/message-row';
import { aMessage, aMessageView } from './testing/message-view';

afterEach(() => {
  cleanup();
  vi.clearAllMocks();
});

function show(messages: Message[], rights: Partial<MessageView> = {}, chats = [{ id: 'b', title: 'Борис' }]) {
  const view = aMessageView(rights);
  // New elements are made on each call, so `redraw` reads the arrays as they are by then. The
  // wrapper of each message carries the id prefix and the slot name by which the menu finds its
  // message. `forwardTargets` returns a copy, because a test reverses `chats` in place and a list
  // the menu had kept would turn with it.
  const draw = () => (
    <MessageMenu
      findMessage={(id) => messages.find((message) => message.id === id)}
      isSelected={() => false}
      isPinned={(id) => id === 'pinned'}
      pinBusyMessageId={null}
      quickReactions={() => ['👍', '🔥']}
      forwardTargets={() => [...chats]}
    >
      {messages.map((message) => (
        <div key={message.id} id={`message-${message.id}`} data-slot="message-scroller-item" tabIndex={-1}>
          <MessageRow message={message} />
        </div>
      ))}
    </MessageMenu>
  );
  const { rerender } = render(draw(), { wrapper: view.Surroundings });
  return { ...view, redraw: () => rerender(draw()) };
}

/**
 * Waits for the menu to open and leaves out disabled items. Items with only a picture are known by
 * their `aria-label`.
 */
const enabledItems = async () =>
  (await screen.findAllByRole('menuitem'))
    .filter((item) => item.getAttribute('aria-disabled') !== 'true')
    .map((item) => item.getAttribute('aria-label') ?? item.textContent);

// Each case gives its name, the changes to the message, the changes to the rights, and the first
// words of the enabled items in their order.
test.each<[string, Partial<Message>, Partial<MessageView>, string]>([
  ['a foreign message in a group', {}, {}, 'Выделить Ответить Копировать Закрепить Переслать Удалить'],
  ['an own one', { senderId: 'me' }, {}, 'Выделить Ответить Изменить Копировать Закрепить Переслать Удалить'],
  [
    'a foreign one in a channel that only others may write to',
    {},
    { canSend: false, canPin: false, canModerate: false },
    'Выделить Копировать Переслать',
  ],
  [
    'one on its way out',
    { senderId: 'me', outbox: { id: 'o', state: 'waiting', error: '', durable: true } },
    {},
    'Копировать Удалить',
  ],
  [
    'one that has just gone out',
    { senderId: 'me', outbox: { id: 'o', state: 'accepted', error: '', durable: true } },
    {},
    'Копировать',
  ],
])('%s offers what can be done with it', async (_name, changes, rights, expected) => {
  show([aMessage({ id: 'm', ...changes })], rights);
  fireEvent.contextMenu(screen.getByText('Привет'));
  // Reactions are left out, and only the first word of the other names counts, so `Копировать
  // текст` is compared as `Копировать`.
  const items = (await enabledItems()).filter((name) => !/реакци/i.test(name ?? ''));
  expect(items.map((name) => name?.split(' ')[0]).join(' ')).toBe(expected);
});

test('the one menu is filled for the message on which it opens, by keyboard too', async () => {
  const { actions } = show([aMessage({ id: 'm' }), aMessage({ id: 'pinned', text: 'Второе' })]);
  // The key goes to the row itself, since Enter on anything inside it is not taken as a wish for
  // the menu. The second message is the pinned one, so the name `Открепить` shows that the menu
  // was filled for it.
  fireEvent.keyDown(document.getElementById('message-pinned')!, { key: 'Enter' });
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Открепить' }));
  expect(actions.togglePin).toHaveBeenCalledWith('pinned');
});

test('whoever reacts with the mouse while writing writes on', async () => {
  const { actions } = show([aMessage({ id: 'm' })]);
  // This field stands outside what `render` added, so `cleanup` doesn't remove it and the test has
  // to.
  const field = document.body.appendChild(document.createElement('textarea'));
  field.focus();
  const text = screen.getByText('Привет');
  // `fireEvent` returns false when the default was prevented, which is what keeps the focus in the
  // field.
  expect(fireEvent.mouseDown(text, { button: 2 })).toBe(false);
  const opening = createEvent.contextMenu(text);
  // The menu reads `pointerType` to choose where the focus returns: to the field for a mouse while
  // writing, otherwise to the row.
  Object.defineProperty(opening, 'pointerType', { value: 'mouse' });
  fireEvent(text, opening);
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Реакция 👍' }));
  expect(actions.toggleReaction).toHaveBeenCalledWith('m', '👍');
  await waitFor(() => expect(document.activeElement).toBe(field));
  field.remove();
});

test('a placeholder has no menu', () => {
  show([aMessage({ id: 'm', isDeleted: true })]);
  fireEvent.contextMenu(screen.getByText('Сообщение удалено'));
  expect(screen.queryByRole('menu')).toBeNull();
});

test('the menu closes when its message is deleted', async () => {
  const messages = [aMessage({ id: 'm' })];
  const { redraw } = show(messages);
  fireEvent.contextMenu(screen.getByText('Привет'));
  await screen.findByRole('menuitem', { name: 'Ответить' });
  // `findMessage` searches this same array, so after `redraw` the open menu finds the deleted
  // message and closes.
  messages[0] = aMessage({ id: 'm', isDeleted: true });
  redraw();
  await waitFor(() => expect(screen.queryByRole('menu')).toBeNull());
});

test('the chats to forward to keep their places under the pointer while others write', async () => {
  const chats = [
    { id: 'a', title: 'Сергей' },
    { id: 'b', title: 'Олег' },
  ];
  const { redraw } = show([aMessage({ id: 'm' })], {}, chats);
  fireEvent.contextMenu(screen.getByText('Привет'));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Переслать' }));
  await screen.findByRole('menuitem', { name: 'Олег' });
  // The order changes while the submenu is open; the items must keep the order they had when the
  // menu was filled.
  chats.reverse();
  redraw();
  const names = screen.getAllByRole('menuitem').map(({ textContent }) => textContent);
  // The items of the main menu have the same role, so only the titles of chats are compared.
  expect(names.filter((name) => chats.some(({ title }) => title === name))).toEqual(['Сергей', 'Олег']);
});

test('a space chooses the chat to forward to, unless it belongs to a name that is typed slowly', async () => {
  const { actions } = show([aMessage({ id: 'm' })]);
  fireEvent.contextMenu(screen.getByText('Привет'));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Переслать' }));
  const chat = await screen.findByRole('menuitem', { name: 'Борис' });
  fireEvent.keyDown(chat, { key: 'Б' });
  // The pause makes the space come late in the name, when it would otherwise choose the chat.
  await new Promise((resolve) => setTimeout(resolve, 800));
  fireEvent.keyDown(chat, { key: ' ' });
  expect(actions.forward).not.toHaveBeenCalled();
  // An arrow key ends the typing of a name, so the next space chooses.
  fireEvent.keyDown(chat, { key: 'ArrowDown' });
  fireEvent.keyDown(chat, { key: ' ' });
  expect(actions.forward).toHaveBeenCalledWith('m', 'b');
});
