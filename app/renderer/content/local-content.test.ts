import { expect, test, vi } from 'vitest';
import { groupSharedMedia, type LocalMessage, searchMessageFragments } from './local-content';
import { plainPreview } from './markdown/plain-preview';
import type { MessageAttachment } from './register-encrypted-attachment';

vi.mock('./markdown/plain-preview', async (original) => {
  const real = await original<typeof import('./markdown/plain-preview')>();
  return { plainPreview: vi.fn(real.plainPreview) };
});

const file = (originalName: string, mimeType: string) =>
  ({ originalName, mimeType, displayMode: 'media' }) as MessageAttachment;

const messages: LocalMessage[] = [
  { id: 'a', text: 'Встреча в Парке, https://example.org/map.', senderId: 'anna', createdAt: '2026-01-01' },
  {
    id: 'b',
    text: 'смотри',
    senderId: 'boris',
    senderDisplayName: 'Борис',
    createdAt: '2026-01-02',
    attachments: [file('парк.png', 'image/png'), file('парк.mov', 'video/quicktime')],
  },
  { id: 'c', text: 'парк', senderId: 'anna', createdAt: '2026-01-03', isDeleted: true },
];

test('texts and names of files are searched, the newest first, without what was deleted', () => {
  expect(searchMessageFragments(messages, ' ПАРК ')).toEqual([
    {
      messageId: 'b',
      fragment: 'парк.png',
      author: { id: 'boris', displayName: 'Борис' },
      createdAt: '2026-01-02',
    },
    expect.objectContaining({ messageId: 'a', author: { id: 'anna', displayName: 'Пользователь' } }),
  ]);
  expect(searchMessageFragments(messages, ' ')).toEqual([]);
});

test.each([
  ['Вот отчёт за год', 'отчет'],
  ['Вот отчет за год', 'ОТЧЁТ'],
])('"%s" is found by "%s"', (text, query) => {
  const [message] = messages;
  expect(searchMessageFragments([{ ...message!, text }], query)).toMatchObject([{ fragment: text }]);
});

test.each([
  ['интервью с *Омаром*', 'интервью с Омаром'],
  ['План **«Зимний сад»** такой', '«Зимний сад» такой'],
  ['смотри [наш сайт](https://example.org) там', 'наш сайт там'],
  ['Видели **зеб**ру в парке', 'зебру'],
  ['Видели [зеб](https://example.org)ру в парке', 'зебру'],
  ['и\u00a0неразрывным', 'и неразрывным'],
  ['2 * 3', '2 * 3'],
])('"%s" is found as it is read', (text, query) => {
  expect(searchMessageFragments([{ ...messages[0]!, text }], query)).toHaveLength(1);
});

test('in a long chat the markup is read only of messages that may have the words', () => {
  const [message] = messages;
  const texts = ['Встреча в 10:30\nу входа', 'Видели **зеб**ру\nв парке', '**Зебу** не приехал'];
  vi.mocked(plainPreview).mockClear();
  searchMessageFragments(
    texts.map((text) => ({ ...message!, text })),
    'зебру в',
  );
  expect(vi.mocked(plainPreview).mock.calls.map(([text]) => text)).toEqual([texts[1]]);
});

test('materials are listed by kind', () => {
  expect(groupSharedMedia(messages, 'photos')).toMatchObject([{ originalName: 'парк.png', messageId: 'b' }]);
  expect(groupSharedMedia(messages, 'videos')).toEqual([]);
  expect(groupSharedMedia(messages, 'files')).toMatchObject([{ originalName: 'парк.mov' }]);
  expect(groupSharedMedia(messages, 'links')).toMatchObject([{ id: 'a:0', url: 'https://example.org/map' }]);
});
