/*
 * Checks that a history which arrives late is not taken for new messages. NewMessages starts with
 * nothing from others, then receives fifty old messages, and the log must stay empty until one
 * dated after the opening arrives.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { Message } from '../../content/message';
import { aMessage, aMessageView } from '../../messages/testing/message-view';
import { fakeConversation } from '../testing/fake-conversation';
import { NewMessages } from './new-messages';

afterEach(cleanup);

const NOW = Date.now();
const written = (text: string, seconds: number, changes: Partial<Message> = {}) =>
  aMessage({ id: text, text, createdAt: new Date(NOW + seconds * 1000).toISOString(), ...changes });
/**
 * Fifty messages one second apart, in ascending order, all written about 25 hours before the
 * start.
 */
const old = Array.from({ length: 50 }, (_, index) => written(`старое ${index}`, index - 90_000));

test.each([
  ['could not be loaded at first, or waited for its keys', []],
  ['ends with many own messages', [written('своё', -60, { senderId: 'me' })]],
])('old messages of a chat that %s are not read aloud', async (_, first) => {
  // With nobody else's message to begin with, the time of opening becomes the limit, and the old
  // ones fall before it.
  const conversation = fakeConversation({ messages: first, loaded: false, isCaughtUp: true });
  const { Surroundings } = aMessageView();
  render(<NewMessages conversation={conversation} />, { wrapper: Surroundings });
  const set = (messages: Message[]) => act(async () => conversation.state.setState({ messages }));
  await set([...old, ...first]);
  expect(screen.getByRole('log').textContent).toBe('');
  await set([...old, ...first, written('новое', 60)]);
  expect(screen.getByRole('log').textContent).toBe('Анна Орлова: новое');
});
