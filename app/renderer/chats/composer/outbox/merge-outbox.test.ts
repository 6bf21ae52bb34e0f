/*
 * Merges three outbox items into a short history and compares the order of the texts, with and
 * without older messages still to load.
 */
import { expect, test } from 'vitest';
import type { Message } from '../../../content/message';
import { mergeOutboxIntoMessages } from './merge-outbox';
import type { QueuedItem } from './outbox-delivery-queue';

const at = (minute: number) => new Date(Date.UTC(2026, 2, 1, 10, minute)).toISOString();

test('a refused message stays where it was written while the conversation goes on, and keeps nothing out of sight', () => {
  const written = (text: string, minute: number) => ({ id: text, text, createdAt: at(minute) });
  const history = [written('привет', 1), written('есть кто?', 5), written('ау', 6)] as Message[];
  const items = [
    { ...written('мне нельзя', 2), state: 'error', failureCode: 'SEND_FORBIDDEN' },
    { ...written('нет сети', 3), state: 'error', failureCode: 'SEND_NETWORK' },
    { ...written('я здесь', 7), state: 'waiting' },
  ] as unknown as QueuedItem[];
  const shown = (messages: readonly Message[], hasMoreHistory: boolean) =>
    mergeOutboxIntoMessages(messages, items, 'me', hasMoreHistory).map(({ text }) => text);

  // The network failure of minute 3 comes after minute 6, because only what is left behind keeps
  // its time.
  const newest = ['есть кто?', 'ау', 'нет сети', 'я здесь'];
  expect(shown(history, true)).toEqual(['привет', 'мне нельзя', ...newest]);
  // Without minute 1 the refused message of minute 2 would come first, so it stays out until older
  // history is loaded.
  expect(shown(history.slice(1), true)).toEqual(newest);
  expect(shown(history.slice(1), false)).toEqual(['мне нельзя', ...newest]);
});
