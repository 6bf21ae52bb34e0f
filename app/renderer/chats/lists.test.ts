import { expect, test } from 'vitest';
import { messagePreviewText, notificationBodyText } from '../content/message-preview';
import { unreadBadgeText } from '../ui/unread-count-badge';
import {
  findMessageIndex,
  type ListedMessage,
  mergeLoadedMessages,
  mergeMessagesById,
  prependOlderMessages,
  upsertMessage,
} from './conversation/message-list';
import { isChatMuted, participantCountLabel, typingLabel } from './list/chat-summary';

interface Row extends ListedMessage {
  status?: string;
  text?: string;
}

const unsent = (message: Row) => message.status === 'sending' || message.status === 'error';

test('a message is one message under its local and its own id', () => {
  const local: Row[] = [
    { id: 'temp-1', serverId: '1', clientMessageId: 'c1', status: 'sent', text: 'old' },
    { id: 'temp-2', clientMessageId: 'c2', status: 'sending' },
    { id: '0', status: 'sent' },
  ];
  expect(findMessageIndex(local, { messageId: '1' })).toBe(0);
  expect(findMessageIndex(local, { clientMessageId: 'c2' })).toBe(1);
  expect(findMessageIndex(local, { messageId: 'x', clientMessageId: '' })).toBe(-1);

  const merged = mergeLoadedMessages(local, [{ id: '1', text: 'new' }], unsent, {
    id: 'pending',
    clientMessageId: 'c2',
  });
  expect(merged).toEqual([
    { id: '1', serverId: '1', clientMessageId: 'c1', status: 'sent', text: 'new' },
    { id: 'temp-2', clientMessageId: 'c2', status: 'sending' },
  ]);
  expect(mergeLoadedMessages(local, [], unsent, { id: 'pending' }).map(({ id }) => id)).toEqual([
    'temp-2',
    'pending',
  ]);

  expect(mergeMessagesById(local, [{ id: '1', text: 'x' }, { id: '9' }]).map(({ id }) => id)).toEqual([
    '1',
    'temp-2',
    '0',
    '9',
  ]);
  expect(upsertMessage(local, { messageId: 'z' }, (known) => known ?? { id: 'z' })).toHaveLength(4);
});

test('older messages that are all known change nothing', () => {
  const current: Row[] = [{ id: 'temp', serverId: '5' }];
  expect(prependOlderMessages(current, [{ id: '5' }])).toBe(current);
  expect(prependOlderMessages(current, [{ id: '4' }, { id: '5' }]).map(({ id }) => id)).toEqual([
    '4',
    'temp',
  ]);
});

test('previews of texts and attachments', () => {
  const image = { mimeType: 'IMAGE/png', displayMode: 'media', type: 'image' } as const;
  expect(messagePreviewText('\n\n  первая\r\nвторая')).toBe('первая');
  expect(messagePreviewText('', [image])).toBe('Изображение');
  expect(messagePreviewText(null, [{ ...image, missingAt: 'x' }])).toBe('Вложение недоступно');
  expect(messagePreviewText(null, [{ ...image, displayMode: 'file' }])).toBe('Файл');
  expect(messagePreviewText(null)).toBe('Новое сообщение');
  expect(notificationBodyText('1\n\n3\n4\n5')).toBe('1\n3\n4');
});

test.each([
  [1, 'участник'],
  [21, 'участник'],
  [22, 'участника'],
  [11, 'участников'],
  [111, 'участников'],
  [1000, 'участников'],
])('%i %s', (count, word) => {
  expect(participantCountLabel(count).split(/\s/).at(-1)).toBe(word);
});

test('labels of counts, typists and mutes', () => {
  expect([100, 99, -3].map(unreadBadgeText)).toEqual(['99+', '99', '0']);
  expect([[], ['А'], ['А', 'Б'], ['А', 'Б', 'В', 'Г', 'Д']].map(typingLabel)).toEqual([
    null,
    'А печатает…',
    'А и Б печатают…',
    'А, Б и ещё 3 печатают…',
  ]);
  expect(isChatMuted({ mutedUntil: '2020-01-01T00:00:00.000Z', muted: true })).toBe(false);
  expect(isChatMuted({ mutedUntil: null, muted: true })).toBe(true);
});
