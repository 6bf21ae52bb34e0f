/*
 * Checks which changes of a conversation's messages end up in the live log that screen readers
 * announce. The tests push states into a fake conversation's store and look at what the log gains.
 * The long test is one continuous story: each step builds on the messages and the limit left by
 * the step before, so its steps cannot be reordered freely.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import type { MessageAttachment } from '../../content/register-encrypted-attachment';
import { aMessage, aMessageView } from '../../messages/testing/message-view';
import type { ConversationState } from '../conversation/conversation';
import { fakeConversation } from '../testing/fake-conversation';
import { NewMessages } from './new-messages';

// The visibility spy has to be undone as well, or the document would keep its mocked state in the
// tests that follow.
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

const NOW = Date.now();
/** `seconds` after the chat was opened. */
const written = (text: string, seconds: number, changes: Partial<Message> = {}) =>
  aMessage({ id: text, text, createdAt: new Date(NOW + seconds * 1000).toISOString(), ...changes });

test('what others write is read aloud once, and nothing else', async () => {
  const conversation = fakeConversation({ messages: [written('вчера', -90_000)], loaded: false });
  const { Surroundings } = aMessageView();
  render(<NewMessages conversation={conversation} />, { wrapper: Surroundings });
  const log = screen.getByRole('log');
  const heard: (string | null)[] = [];
  // Applies the state, waits for React and the observer, then empties `heard`, so each expectation
  // sees what its own change caused.
  const change = async (state: Partial<ConversationState>) => {
    await act(async () => conversation.state.setState(state));
    return heard.splice(0);
  };
  const shown = () => conversation.state.getState().messages;
  // Sorted by time because the component takes the time of the last message as its new limit.
  const add = (...added: Message[]) =>
    change({ messages: [...shown(), ...added].sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1)) });
  // Records what enters the log as well as changed text, so a line that is rewritten or added
  // twice would show up too.
  const observer = new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      // A changed line is read anew.
      if (target !== log) heard.push(target.textContent);
      for (const { textContent } of addedNodes) heard.push(textContent);
    }
  });
  observer.observe(log, { childList: true, characterData: true, subtree: true });

  // The chat is still being opened.
  expect(await add(written('утром', -3_600), written('при открытии', 60))).toEqual([]);
  // The last message before the opening, 'утром', sets the limit. The one dated 60 seconds after
  // it is newer and is read as soon as the chat has caught up.
  expect(await change({ isCaughtUp: true, loaded: true })).toEqual(['Анна Орлова: при открытии']);

  const both = ['Анна Орлова: сразу', 'Анна Орлова: две'];
  // Both carry the same time, so time alone could not tell them apart from what was heard; the ids
  // of that moment do.
  expect(await add(written('сразу', 70), written('две', 70))).toEqual(both);
  expect(await add(written('своё', 80, { senderId: 'me' }))).toEqual([]);
  // Own messages do not move the limit, which is still at 70, so a message from 75 is read
  // although one from 80 is already there.
  expect(await add(written('раньше своего', 75))).toEqual(['Анна Орлова: раньше своего']);
  const file = { id: 'a', mimeType: 'audio/webm', originalName: 'voice-1798524670284.weba', type: 'voice' };
  // The text is empty and the first attachment is a voice note, so fixed words are read in place
  // of the file name.
  const note = written('запись', 85, { text: '', attachments: [file as MessageAttachment] });
  expect(await add(note)).toEqual(['Анна Орлова: Голосовое сообщение']);
  expect(await add(written('старая страница', -100_000))).toEqual([]);
  // Edits keep id and time: the latest message is known by its id, and the others lie before the
  // limit.
  const edited = shown().map((message) => ({ ...message, text: 'исправлено', isEdited: true }));
  expect(await change({ messages: edited })).toEqual([]);

  // While the page is hidden the component leaves its limit at 85, so the message from 90 is still
  // new on return and is read then.
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  await act(async () => document.dispatchEvent(new Event('visibilitychange')));
  expect(await add(written('пока окно скрыто', 90))).toEqual([]);
  visibility.mockReturnValue('visible');
  await act(async () => document.dispatchEvent(new Event('visibilitychange')));
  expect(heard).toEqual(['Анна Орлова: пока окно скрыто']);
  observer.disconnect();

  // Nobody comes across it later, also when its place in the history is left.
  await change({ messages: shown().map((one) => ({ ...one, isDeleted: one.id === 'две' })) });
  // The lines are kept apart from the messages, so 'сразу' outlasts the emptied list, while 'две'
  // was taken out when it was marked deleted.
  await change({ messages: [] });
  expect(log.textContent).toContain('сразу');
  expect(log.textContent).not.toContain('две');
});

test.each([
  ['could not be loaded at first, or waited for its keys', []],
  ['ends with many own messages', [written('своё', -60, { senderId: 'me' })]],
])('old messages of a chat that %s are not read aloud', async (_, first) => {
  // In both cases nobody else's message is there at first, since own ones are not counted, so the
  // limit is the time of opening.
  const conversation = fakeConversation({ messages: first, loaded: false, isCaughtUp: true });
  const { Surroundings } = aMessageView();
  render(<NewMessages conversation={conversation} />, { wrapper: Surroundings });
  const show = (...messages: Message[]) => act(async () => conversation.state.setState({ messages }));
  // Two days and one day old, thus before the limit, though they reach the component after it has
  // caught up.
  const old = [written('позавчера', -180_000), written('вчера', -90_000)];
  await show(...old, ...first);
  expect(screen.getByRole('log').textContent).toBe('');
  await show(...old, ...first, written('новое', 60));
  expect(screen.getByRole('log').textContent).toBe('Анна Орлова: новое');
});
