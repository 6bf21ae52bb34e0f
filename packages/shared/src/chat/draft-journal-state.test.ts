/*
 * Runs the draft journal codec on fresh in-memory states and checks both its answers and the
 * entries left behind. One operation stores, replaces or deletes the entry of a key, the other
 * gives back the whole journal. Refused input must throw and leave the state as it was.
 */
import { expect, test } from 'vitest';
import { draftJournalCodec, RECORD_FIELDS } from './draft-journal-state';

/**
 * The letters matter: with digits alone, the upper-case row below would equal this key and be
 * accepted.
 */
const chatId = 'abcdef01-0000-4000-8000-000000000001';
const entryOf = (key: string, changes: object = {}) => ({
  server: { chatId: key },
  dirty: true,
  local: { text: 'Черновик' },
  more: 1,
  ...changes,
});

test('an entry replaces the earlier one of its chat whole', () => {
  const state = draftJournalCodec.empty();
  const set = (key: string, entry: unknown) =>
    draftJournalCodec.update(state, 'set_draft_journal', { chatId: key, entry });
  expect(set(chatId, entryOf(chatId))).toEqual({ saved: true });
  const cleared = { server: { chatId }, dirty: false, local: null };
  // The replaced entry had a field "more"; its absence from the journal read below shows that
  // nothing is merged.
  set(chatId, cleared);
  set(`direct:${chatId}`, entryOf(`direct:${chatId}`, { local: { text: 'a'.repeat(100_000) } }));
  expect(draftJournalCodec.update(state, 'get_draft_journal', undefined)).toEqual({
    journal: {
      [chatId]: cleared,
      [`direct:${chatId}`]: entryOf(`direct:${chatId}`, { local: { text: 'a'.repeat(100_000) } }),
    },
  });
});

test.each(RECORD_FIELDS)('a record of %s that are done with leaves nothing', (field) => {
  const state = draftJournalCodec.empty();
  // The order counts: the first record is stored, so that the null after it has an entry to
  // delete.
  for (const record of [{ pageId: 'a' }, null]) {
    const entry = { server: { chatId }, dirty: false, local: null, [field]: record };
    draftJournalCodec.update(state, 'set_draft_journal', { chatId, entry });
    expect(Object.keys(state.entries)).toEqual(record ? [chatId] : []);
  }
});

// In the last two rows the key, once made a string, agrees with the server's chat id, so only the
// key pattern can refuse them.
test.each([
  ['no entry', chatId, null],
  ['another letter case', chatId, entryOf(chatId.toUpperCase())],
  ['a text as flag', chatId, entryOf(chatId, { dirty: 'true' })],
  ['no local value', chatId, entryOf(chatId, { local: undefined })],
  ['a long text', chatId, entryOf(chatId, { local: { text: 'a'.repeat(100_001) } })],
  ['no chat', undefined, entryOf('undefined')],
  ['a name of the object itself', '__proto__', entryOf('__proto__')],
])('refuses %s', (_, key, entry) => {
  const state = draftJournalCodec.empty();
  expect(() => draftJournalCodec.update(state, 'set_draft_journal', { chatId: key, entry })).toThrow(
    'Некорректный защищённый черновик.',
  );
  expect(state).toEqual(draftJournalCodec.empty());
});

test('a damaged journal is refused', () => {
  const damaged = { version: 1, entries: [] } as unknown as ReturnType<typeof draftJournalCodec.empty>;
  expect(() => draftJournalCodec.update(damaged, 'get_draft_journal', undefined)).toThrow(
    'Повреждён защищённый черновик.',
  );
});
