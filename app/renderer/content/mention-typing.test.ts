/*
 * Runs the mention helpers over short texts: finding what is being typed, offering candidates,
 * inserting one, and keeping the stored positions right through edits, Markdown formatting and
 * trimming. Positions are mostly checked by cutting the text at them, so a wrong shift shows up as
 * a wrong word.
 */
import type { ChatParticipant, Mention } from '@nadri/api-client';
import { expect, test } from 'vitest';
import { applyMarkdownFormat, type MarkdownFormat } from './composer-editing';
import {
  findMentionTrigger,
  insertMention,
  type MentionContext,
  mentionCandidates,
  rebaseMentions,
  trimTextWithMentions,
} from './mention-typing';

const person = (userId: string, username: string | null, displayName: string): ChatParticipant => ({
  userId,
  username,
  displayName,
  avatarUrl: null,
  role: 'member',
});
/**
 * Holds a duplicate, someone without a username and the current user, so only Анна is left as a
 * candidate.
 */
const people = [
  person('a', 'anna', 'Анна'),
  person('a', 'anna', 'Анна'),
  person('b', null, 'Без имени'),
  person('me', 'me', 'Я'),
];
/**
 * The narrowest rights: neither mass mentions nor the role, which isn't mentionable, may be
 * offered until a case grants them.
 */
const community: MentionContext = {
  channels: [{ id: 'c', name: 'Общий', type: 'text' }],
  roles: [
    { id: 'e', name: 'everyone', color: null, isEveryone: true, mentionable: true },
    { id: 'r', name: 'Редакция', color: '#fff', isEveryone: false, mentionable: false },
  ],
  members: [{ ...people[0]!, roles: [{ color: null }, { color: '#f00' }] }],
  canMentionMass: false,
  canMentionRoles: false,
};

// " АН" shows that spaces and case don't matter, and "nn" matches the username anna rather than
// the display name.
test.each<[string, MentionContext | undefined, '@' | '#', string[]]>([
  ['', undefined, '@', ['all', 'Анна']],
  [' АН', undefined, '@', ['Анна']],
  ['nn', undefined, '@', ['Анна']],
  ['', community, '@', ['Анна']],
  [
    '',
    { ...community, canMentionMass: true, canMentionRoles: true },
    '@',
    ['everyone', 'here', 'Редакция', 'Анна'],
  ],
  ['общ', community, '#', ['Общий']],
  ['', undefined, '#', []],
])('candidates for %j', (query, context, trigger, names) => {
  const candidates = mentionCandidates(people, query, trigger, context, 'me');
  expect(candidates.map(({ displayName }) => displayName)).toEqual(names);
});

const mention = (start: number, length: number): Mention => ({ type: 'user', userId: 'u', start, length });

test.each([
  ['@ан', '@ан'],
  ['a (#x-1', '#x-1'],
  ['a@b', undefined],
  ['@a b', undefined],
  ['@b @', '@'],
])('the mention being typed in %j', (text, typed) => {
  const trigger = findMentionTrigger(text, text.length);
  expect(trigger && text.slice(trigger.start, trigger.end)).toBe(typed);
  // A finished mention at the same sign, long enough to reach the caret in each row, suppresses
  // the trigger.
  expect(findMentionTrigger(text, text.length, [mention(text.search(/[@#][^@#]*$/), 9)])).toBeUndefined();
});

test('a chosen mention takes the place of what was typed, with one space behind it', () => {
  const user = { type: 'user' as const, userId: 'a', username: 'anna', displayName: 'Анна' };
  const result = insertMention('@a и @x', [mention(5, 2)], { start: 0, end: 2 }, user);
  // The existing space is reused, so the cursor is 5 + 1 = 6, and the later mention moves by
  // three, from 5 to 8.
  expect(result).toMatchObject({ text: '@anna и @x', cursor: 6 });
  expect(result.mentions.map(({ start, length }) => [start, length])).toEqual([
    [0, 5],
    [8, 2],
  ]);
  expect(insertMention('@a', [], { start: 0, end: 2 }, user).text).toBe('@anna ');
});

/** Mentions are the words that begin with "@"; the caret is "|". */
test.each([
  ['@ann @anna привет', '|@anna привет', ['@anna']],
  ['@anna', '@|@anna', ['@anna']],
  ['@a @b', '@ax| @b', ['@a', '@b']],
  ['@a @b', 'x|@a @b', ['@a', '@b']],
  ['@abc @b', '@ab| @b', ['@b']],
  ['@a @b', '|', []],
  ['aa @a', 'a|a @a', ['@a']],
])('mentions of %j after the edit to %j', (before, marked, kept) => {
  const mentions = [...before.matchAll(/@\S+/g)].map(({ 0: word, index }) => mention(index, word.length));
  const after = marked.replace('|', '');
  const rebased = rebaseMentions(before, after, mentions, marked.indexOf('|'));
  expect(rebased.map(({ start, length }) => after.slice(start, start + length))).toEqual(kept);
});

/** Mentions are the words that begin with "@"; the selection is what stands between "|". */
test.each<[MarkdownFormat, string, string]>([
  ['bold', 'привет |@anna| и @boris', 'привет **@anna** и @boris'],
  ['bold', '**|@anna и @anna|**', '@anna и @anna'],
  ['ordered', '|@anna\n@boris|', '1. @anna\n2. @boris'],
])('%s keeps the mentions in %j', (format, marked, expected) => {
  const text = marked.replaceAll('|', '');
  // The last bar's index is lowered by one because the first bar is no longer in the text.
  const {
    from,
    to,
    text: inserted,
  } = applyMarkdownFormat(text, marked.indexOf('|'), marked.lastIndexOf('|') - 1, format);
  const after = text.slice(0, from) + inserted + text.slice(to);
  expect(after).toBe(expected);
  const mentionsIn = (value: string) =>
    [...value.matchAll(/@\w+/g)].map(({ 0: word, index }) => mention(index, word.length));
  // Mentions found afresh in the formatted text must equal the moved ones, in both start and
  // length.
  expect(rebaseMentions(text, after, mentionsIn(text), from + inserted.length)).toEqual(mentionsIn(after));
});

test('trimming moves mentions and drops those it cuts', () => {
  // The first mention begins in the cut spaces and lands at -1; the last would end at 5, beyond
  // the 4 characters left. Only the middle one fits.
  expect(trimTextWithMentions('  @a b ', [mention(1, 2), mention(2, 2), mention(5, 2)])).toEqual({
    text: '@a b',
    mentions: [mention(0, 2)],
  });
});
