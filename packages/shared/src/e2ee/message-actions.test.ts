/*
 * Checks how a chat's history is computed from its events and kept in a record. The helpers build
 * events whose ids and times follow from their sequence, and `derive` replays them on an empty
 * base. Replay is the reference: recording events step by step must end in the same rows as
 * `deriveHistory` over all of them. Two kinds of bad input are kept apart: some make the whole
 * replay throw, others are skipped in replay and refused only when the device wants to send them.
 * The last tests cover the routing data beside a payload and the choice of each chat's preview
 * row.
 */
import { describe, expect, test } from 'vitest';
import { localHistoryPreviews } from './history-previews';
import {
  type ApplicationEvent,
  type ApplicationPayload,
  applicationFingerprint,
  assertApplicationBinding,
  assertApplicationFits,
  deriveHistory,
  type HistoryMessage,
  type HistoryRecord,
  recordApplication,
  recordApplications,
} from './message-actions';

/**
 * Gives a well-formed lower-case UUID: `id(10)` ends in `000000000010`.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const chatId = id(1);
const anna = id(10);
const boris = id(11);
const REFUSED = 'SECURITY_APPLICATION_EVENT';

/**
 * `changes` is spread last, so a case can override any payload field. The sender stands both in
 * the payload and beside it; overriding only the payload's makes the two disagree, which one
 * refusal case relies on.
 */
function event(sequence: number, changes: Partial<ApplicationPayload>, sender = anna): ApplicationEvent {
  return {
    payload: {
      contentVersion: 1,
      clientEventId: id(1000 + sequence),
      messageId: `m${sequence}`,
      chatId,
      senderUserId: sender,
      kind: 'message',
      ...changes,
    },
    senderDeviceId: id(20),
    senderUserId: sender,
    sequence,
    createdAt: `2026-01-01T00:00:${String(sequence % 60).padStart(2, '0')}.000Z`,
  };
}
const message = (sequence: number, textSource = 'Привет', changes: Partial<ApplicationPayload> = {}) =>
  event(sequence, { textSource, contentFormat: 'plain', ...changes });
/**
 * Acts on message 1 unless told otherwise. The target's id and sequence are both derived from
 * `target`, so they agree until `changes` overrides one of them.
 */
const action = (
  sequence: number,
  kind: string,
  changes: Partial<ApplicationPayload> = {},
  sender = anna,
  target = 1,
) => event(sequence, { kind, targetMessageId: `m${target}`, targetSequence: target, ...changes }, sender);
const edit = (sequence: number, textSource: string, sender = anna) =>
  action(sequence, 'edit', { textSource, contentFormat: 'plain' }, sender);
const react = (sequence: number, emoji: string, sender = anna, operation: 'toggle' | 'remove' = 'toggle') =>
  action(sequence, 'reaction', { emoji, operation }, sender);

const derive = (...events: ApplicationEvent[]) => deriveHistory(chatId, [], events);

describe('replay', () => {
  test('events recorded out of order give the history of their sequence', () => {
    const events = [
      message(1),
      edit(2, 'Здравствуй'),
      react(3, '👍🏽', boris),
      action(4, 'pin', { moderation: true }, boris),
      action(5, 'pin', { moderation: true }),
      edit(6, 'Здравствуй'),
    ];
    // Reversed input must not matter. Each `edits` entry holds the replaced text with the sequence
    // of the edit that replaced it, so edit 6, which repeats the current text, adds none. The
    // second pin doesn't take over from the first.
    const [row] = derive(...events.toReversed());
    expect(row).toMatchObject({
      textSource: 'Здравствуй',
      edits: [{ textSource: 'Привет', contentFormat: 'plain', sequence: 2 }],
      editedAt: events[1]!.createdAt,
      reactionUsers: { '👍🏽': [boris] },
      pinned: { userId: boris, createdAt: events[3]!.createdAt },
    });
  });

  // The second deletion doesn't move `deletedAt`, and the malformed reaction raises no error,
  // since the message is already deleted. The text is emptied but the earlier edit stays listed.
  test('a deleted message keeps its trace and ignores what follows', () => {
    const first = action(3, 'delete', { moderation: true }, boris);
    const [row] = derive(
      message(1),
      edit(2, 'Текст'),
      first,
      action(4, 'delete'),
      react(5, 'not even an emoji'),
    );
    expect(row).toMatchObject({ textSource: '', deletedAt: first.createdAt, reactionUsers: {} });
    expect(row?.edits).toHaveLength(1);
  });

  // The emoji keeps its key with an empty list, even when it is removed without ever having been
  // set.
  test('toggling twice leaves the emoji with nobody', () => {
    const [row] = derive(message(1), react(2, '1️⃣'), react(3, '1️⃣'), react(4, '🇷🇺', boris, 'remove'));
    expect(row?.reactionUsers).toEqual({ '1️⃣': [], '🇷🇺': [] });
  });

  test('actions on messages that are not held are skipped', () => {
    expect(derive(action(2, 'delete'))).toEqual([]);
  });

  test('base rows come first, can be acted on and stay as they were', () => {
    // These rows lack `edits` and `reactionUsers`, so replay has to cope with both being
    // undefined.
    const base = [
      { ...derive(message(1))[0]!, messageId: 'old', edits: undefined, reactionUsers: undefined },
    ] satisfies HistoryMessage[];
    // A deep copy, so that a change inside a base row would show too.
    const copy = structuredClone(base);
    const pin = event(9, { kind: 'pin', targetMessageId: 'old', targetSequence: 1, moderation: true });
    const rows = deriveHistory(chatId, base, [message(8), pin]);
    expect(rows.map((row) => [row.messageId, row.pinned?.userId])).toEqual([
      ['old', anna],
      ['m8', undefined],
    ]);
    expect(base).toEqual(copy);
    // A new message under an id that the base already holds leaves the base row as it is.
    expect(deriveHistory(chatId, base, [message(8, 'x', { messageId: 'old' })])).toEqual(base);
  });

  // Wraps the number 1 in arrays: `nested(2)` is `[[1]]`.
  const nested = (depth: number): unknown => (depth ? [nested(depth - 1)] : 1);
  // Each of these makes the whole replay throw. `JSON.parse` is needed for `__proto__`, because an
  // object literal would set the prototype instead of creating a member; it also turns `1e999`
  // into Infinity.
  test.each<[string, ApplicationEvent[]]>([
    ['two events of one sequence', [message(1), { ...message(1), payload: message(2).payload }]],
    ['one event id with two contents', [message(1), { ...message(1), createdAt: 'later' }]],
    ['another chat', [message(1, 'x', { chatId: id(2) })]],
    ['another sender', [message(1, 'x', { senderUserId: boris })]],
    ['a member no archive holds', [message(1, 'x', JSON.parse('{"extra":{"__proto__":1}}'))]],
    ['a member name no archive holds', [message(1, 'x', { ['a'.repeat(4097)]: 1 })]],
    ['a number no archive holds', [message(1, 'x', JSON.parse('{"extra":1e999}'))]],
    ['a depth no archive holds', [message(1, 'x', { extra: nested(57) })]],
    ['nothing at all', [{ ...message(1), payload: null as unknown as ApplicationPayload }]],
  ])('refuses %s', (_, events) => {
    expect(() => derive(...events)).toThrow(REFUSED);
  });

  // Unlike the cases above, these are well-formed events that break a rule of the history, so a
  // replay passes over them instead of failing.
  test.each<[string, ApplicationEvent]>([
    ['an empty message', message(2, '')],
    ['a message under the id of another', message(2, 'x', { messageId: 'm1' })],
    ['an edit by another', edit(2, 'x', boris)],
    ['an edit to nothing', edit(2, '')],
    ['an action on no id', action(2, 'delete', { targetMessageId: '?' })],
    ['a wrong target sequence', action(2, 'delete', { targetSequence: 5 })],
    ['a deletion by another', action(2, 'delete', {}, boris)],
    ['a pin without rights', action(2, 'pin')],
    ['two emoji at once', react(2, '👍👍')],
    ['a text as reaction', react(2, 'ok')],
    ['an unknown kind', action(2, 'draft')],
    ['a reply to something else', message(2, 'x', { reply: { messageId: 'a', quote: { id: 'b' } } })],
    [
      'a forward of another text',
      message(2, 'x', { forward: { snapshot: { textSource: 'y' }, attribution: 1 } }),
    ],
  ])('%s changes nothing when it comes, and is never sent', (_, wrong) => {
    // The later edit shows that replay goes on after the wrong event and that nothing of it
    // remains.
    expect(derive(message(1), wrong, edit(3, 'дальше'))).toEqual(derive(message(1), edit(3, 'дальше')));
    const record: HistoryRecord = {};
    recordApplications(record, chatId, [message(1)]);
    // The same payload must throw when this device is about to send it, checked against a record
    // that holds message 1.
    const send = () => assertApplicationFits(record, chatId, wrong.payload, id(20), wrong.senderUserId);
    expect(send).toThrow(REFUSED);
  });
});

// JavaScript lists integer-like names by number, 9 before 10, but as text `10` comes first. An
// undefined member is dropped, while an undefined array entry becomes null and keeps its place.
test('the fingerprint orders number-like names as text and leaves out what JSON would', () => {
  expect(applicationFingerprint({ 9: 1, 10: [undefined, { b: 'ё', a: undefined }] })).toBe(
    '{"10":[null,{"b":"ё"}],"9":1}',
  );
});

describe('recording', () => {
  test('keeps the older rows as base and records an event once', () => {
    // Rows without recorded events, as in a record that holds a history alone.
    const old = derive(message(1));
    const record: HistoryRecord = { historyByChat: { [chatId]: old } };
    // This form lacks the chat and the sender; recording fills both in from its arguments, as the
    // stored payload shows below.
    const { chatId: _, senderUserId: __, ...olderForm } = message(5).payload;
    recordApplication(record, chatId, olderForm as ApplicationPayload, id(20), 5, 'now', anna);
    expect(record.historyBaseByChat?.[chatId]).toBe(old);
    expect(record.applicationEventsByChat?.[chatId]?.[0]?.payload).toMatchObject({
      chatId,
      senderUserId: anna,
    });

    // A shallow copy keeps the references, so the next check can tell that the event list is the
    // same object and was not rebuilt.
    const before = { ...record };
    recordApplication(record, chatId, olderForm as ApplicationPayload, id(20), 5, 'now', anna);
    expect(record.applicationEventsByChat).toBe(before.applicationEventsByChat);
    // Its author may have sent something else to another device.
    recordApplications(record, chatId, [message(5, 'Другое')]);
    // One event id under a second sequence or from a second device is a contradiction and throws,
    // whereas other content at the same place was passed over above.
    for (const other of [
      { ...message(5), sequence: 6 },
      { ...message(5), senderDeviceId: id(21) },
    ]) {
      expect(() => recordApplications(record, chatId, [other])).toThrow(REFUSED);
    }
    // Recording the same event under the `self:` key adds nothing to the record either.
    recordApplication(record, `self:${anna}`, olderForm as ApplicationPayload, id(20), 6, 'now', anna);
    expect(record).toEqual(before);
  });

  test('a batch that fails part way leaves no trace', () => {
    const record: HistoryRecord = {};
    recordApplications(record, chatId, [message(1)]);
    const before = structuredClone(record);
    const foreign = message(3, 'x', { chatId: id(2) });
    // Message 2 is valid and comes first, so this fails only if the batch is applied as a whole or
    // not at all.
    expect(() => recordApplications(record, chatId, [message(2), foreign])).toThrow(REFUSED);
    expect(record).toEqual(before);
    // The edit acts on message 1 by default, hence `x` in the first row and the untouched text in
    // the second.
    recordApplications(record, chatId, [message(2), edit(3, 'x')]);
    expect(record.historyByChat?.[chatId]?.map((row) => row.textSource)).toEqual(['x', 'Привет']);
  });

  test('trying an own payload changes nothing', () => {
    const record: HistoryRecord = {};
    recordApplications(record, chatId, [message(1)]);
    const before = structuredClone(record);
    const send = (payload: ApplicationPayload) =>
      assertApplicationFits(record, chatId, payload, id(20), anna);
    // Message 1 is already held, so its payload can't be sent again.
    expect(() => send(message(1).payload)).toThrow(REFUSED);
    expect(() => send(edit(2, '').payload)).toThrow(REFUSED);
    // The second attempt passes only because the first left no trace of message 2.
    for (let attempt = 0; attempt < 2; attempt++) send(message(2).payload);
    expect(record).toEqual(before);
    recordApplications(record, chatId, [message(2)]);
    expect(record.historyByChat?.[chatId]).toHaveLength(2);
  });

  test('recording step by step, in any order, gives the full replay and never changes what it gave out', () => {
    // A fixed seed repeats the same events in each run. The product stays below 2^53, so the
    // arithmetic is exact, and `random(n)` gives 0 to n - 1.
    let seed = 7;
    const random = (limit: number) => {
      seed = (seed * 48271) % 2147483647;
      return seed % limit;
    };
    for (let round = 0; round < 40; round++) {
      const events = Array.from({ length: 30 }, (_, index) => {
        const sequence = index + 1;
        // From 1 to the event's own sequence, so the target may be an action or the event itself,
        // and such actions find no message.
        const target = 1 + random(sequence);
        const sender = random(2) ? anna : boris;
        // The first event is always a message, later ones about one time in three. All messages
        // are from `anna`, which is why edits and deletions below are hers too.
        if (sequence === 1 || random(3) === 0) return { ...message(sequence) };
        const made = [
          () => action(sequence, 'reaction', { emoji: '👍', operation: 'toggle' }, sender, target),
          () =>
            action(sequence, 'edit', { textSource: `т${random(3)}`, contentFormat: 'plain' }, anna, target),
          () => action(sequence, 'pin', { moderation: true }, sender, target),
          () => action(sequence, 'unpin', { moderation: true }, sender, target),
          () => action(sequence, 'delete', {}, anna, target),
        ];
        return made[random(made.length)]!();
      });
      // Mostly in order, as events arrive, with some late or repeated ones.
      const arriving = events.toSorted((a, b) => a.sequence - b.sequence + (random(8) === 0 ? 9 : 0));
      let record: HistoryRecord = {};
      for (const next of arriving) {
        // The array is a copy but the rows are the record's own, so writing to a row that was
        // given out throws. Freezing is shallow; the snapshot below catches changes deeper inside.
        const frozen = Object.freeze(
          [...(record.historyByChat?.[chatId] ?? [])].map((row) => Object.freeze(row)),
        );
        const snapshot = structuredClone(frozen);
        // About one call in four brings the same event twice in a batch.
        recordApplications(record, chatId, random(4) ? [next] : [next, next]);
        expect(frozen).toEqual(snapshot);
        // A clone has equal content but new objects, so later steps can't depend on object
        // identity.
        if (random(10) === 0) record = structuredClone(record);
      }
      // Fingerprints compare content without regard to the order of names.
      expect(applicationFingerprint(record.historyByChat?.[chatId])).toBe(
        applicationFingerprint(deriveHistory(chatId, [], events)),
      );
    }
  });
});

test('a payload must be what its routing says', () => {
  const { payload } = action(2, 'delete', { moderation: true });
  const routing = {
    applicationKind: 'delete',
    messageId: 'm2',
    targetMessageId: 'm1',
    targetSequence: 1,
    moderation: true,
  };
  // Routing that matches in full passes. An ordinary message also passes with no routing at all or
  // with a null target, but an action without routing is refused.
  assertApplicationBinding(payload, routing);
  assertApplicationBinding(message(1).payload, {});
  assertApplicationBinding(message(1).payload, {
    applicationKind: 'message',
    messageId: 'm1',
    targetMessageId: null,
  });
  expect(() => assertApplicationBinding(payload, {})).toThrow(REFUSED);
  for (const changes of [{ messageId: 'm3' }, { targetSequence: 2 }, { moderation: false }]) {
    expect(() => assertApplicationBinding(payload, { ...routing, ...changes })).toThrow(REFUSED);
  }
});

// Message 2 is deleted, so chat 1 falls back to message 1. Chat 3 has only the deleted row and
// chat 4 no history, and both give null. Chat 2, whose row lacks its sender, gets no entry, and
// the repeated id does no harm.
test('previews show the last visible message and drop only the chat that is unsafe', () => {
  const rows = derive(message(1), message(2), action(3, 'delete', {}, anna, 2));
  const history = {
    [id(1)]: rows,
    [id(2)]: [{ ...rows[0]!, senderUserId: undefined }],
    [id(3)]: rows.slice(1),
  };
  expect(localHistoryPreviews(history, [id(1), id(2), id(3), id(4), id(1)])).toEqual({
    [id(1)]: rows[0],
    [id(3)]: null,
    [id(4)]: null,
  });
  // Every plain object inherits `constructor`, so a lookup by that name would find something that
  // is no history.
  expect(() => localHistoryPreviews(history, ['constructor'])).toThrow('Invalid preview chats');
  // The ids are all the same, so the limit counts entries and not distinct chats.
  expect(() => localHistoryPreviews(history, Array(10_001).fill(id(1)))).toThrow('Invalid preview chats');
});
