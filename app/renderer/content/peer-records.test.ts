/*
 * Feeds the readers of quotes, forwards and mentions with values of wrong types and excessive
 * sizes. Wrong fields must fall back or vanish without an exception, and long names and lists must
 * be cut.
 */
import { expect, test } from 'vitest';
import { readForward, readMentions, readReplyQuote } from './peer-records';

/**
 * The object with a numeric toString can't be turned into a string, so any implicit conversion
 * would throw.
 */
const foreign = [null, 1, [], { toString: 1 }, () => 1];

test.each(foreign)('a quote or forward that holds %j where a text belongs loses it', (value) => {
  expect(readReplyQuote(value)).toBeNull();
  expect(readForward(value)).toBeNull();
  expect(readForward({ senderId: 'a', senderDisplayName: value })).toBeNull();
  expect(
    readReplyQuote({ id: 'm', senderId: value, senderDisplayName: value, text: value, attachment: value }),
  ).toEqual({ id: 'm', senderId: '', senderDisplayName: undefined, text: null, isDeleted: false });
  expect(
    readReplyQuote({ id: 'm', attachment: { id: 'f', originalName: value, type: value } })?.attachment,
  ).toEqual({
    id: 'f',
    originalName: '',
    mimeType: '',
    type: 'file',
    url: '',
    missingAt: null,
  });
  expect(readMentions(value)).toEqual([]);
  // The foreign item disappears, while the valid mention loses only its unusable displayText.
  expect(
    readMentions([value, { type: 'user', start: 0, length: 1, userId: 'u', displayText: value }]),
  ).toEqual([{ type: 'user', start: 0, length: 1, userId: 'u' }]);
});

test('well-formed quotes and forwards stay as they are', () => {
  const quote = { id: 'm', senderId: 'a', senderDisplayName: 'Анна', text: 'Привет', isDeleted: true };
  // The unknown field is dropped because the result is built from known fields alone.
  expect(readReplyQuote({ ...quote, more: 1 })).toEqual(quote);
  expect(readForward({ senderId: 'a', senderDisplayName: 'Анна' })).toEqual({
    senderId: 'a',
    senderDisplayName: 'Анна',
  });
});

test('no message has so many mentions that drawing it would hold up the window', () => {
  const mentions = Array.from({ length: 50_000 }, (_, start) => ({ type: 'all', start, length: 1 }));
  // The first 500 are kept, in their order.
  expect(readMentions(mentions)).toEqual(mentions.slice(0, 500));
});

test('nobody has a name that takes minutes to draw', () => {
  const name = 'А'.repeat(100_000);
  const quote = readReplyQuote({
    id: 'm',
    senderDisplayName: name,
    attachment: { id: 'f', originalName: name },
  });
  const names = [
    readForward({ senderId: 'a', senderDisplayName: name })?.senderDisplayName,
    quote?.senderDisplayName,
    quote?.attachment?.originalName,
  ];
  // Looser than the limit in use, so the limit may change a little without breaking this.
  expect(names.every((one) => one && one.length < 1_000)).toBe(true);
});
