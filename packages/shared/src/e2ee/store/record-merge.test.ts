/*
 * Tests how the records of one user's devices are brought together: packageOf makes the part that
 * is sent, merge changes the receiving record in place, and mergeCheckpoints does the same for the
 * floors of chats alone. The tests fix which side wins for each kind of data: known events and
 * signed policies stay, drafts, rosters and floors advance, and some contradictions throw. Several
 * tests run successive merges on one record, so the order of their steps matters.
 */
import { expect, test } from 'vitest';
import type { CryptoRecord } from '../crypto-record';
import { type ApplicationEvent, type HistoryMessage, recordApplications } from '../message-actions';
import { merge, mergeCheckpoints, packageOf } from './record-merge';
import { chatId, message, userId } from './store-fixture';

/**
 * The state is a recognizable word, so that a test can search a package for it.
 */
const create = (fields: Partial<CryptoRecord> = {}): CryptoRecord => ({
  id: 'id',
  publicKey: 'key',
  state: 'secret',
  ...fields,
});
const event = (sequence: number, payload = message(`Сообщение ${sequence}`)): ApplicationEvent => ({
  payload,
  senderDeviceId: 'device',
  senderUserId: userId,
  sequence,
  createdAt: '2026-01-01',
});
/**
 * A history row without an event behind it. Its text is its message id, so texts() shows which
 * rows are there and in what order.
 */
const row = (messageId: string, sequence: number, fields = {}): HistoryMessage => ({
  messageId,
  textSource: messageId,
  contentFormat: 'plain',
  senderDeviceId: 'device',
  sequence,
  createdAt: '',
  ...fields,
});
const texts = (record: CryptoRecord) => record.historyByChat?.[chatId]?.map(({ textSource }) => textSource);
/** As received: converted through JSON. */
const sent = (record: CryptoRecord) => JSON.parse(JSON.stringify(packageOf(userId, record)));

test('two records with parts of one history both get all of it', () => {
  // The first record gets events 1 and 2, the second 2 and 3, so event 2 is on both sides and must
  // not appear twice.
  const events = [1, 2, 3].map((sequence) => event(sequence));
  const [first, second] = [create(), create()];
  recordApplications(first, chatId, events.slice(0, 2));
  recordApplications(second, chatId, events.slice(1));
  merge(userId, first, sent(second));
  merge(userId, second, sent(first));
  // Merging a record's own package changes nothing.
  merge(userId, second, sent(second));
  const expected = events.map(({ payload }) => payload.textSource);
  expect([texts(first), texts(second)]).toEqual([expected, expected]);
  expect(JSON.stringify(packageOf(userId, first))).not.toContain('secret');
});

test('what the record holds of a message stays, whatever another device was told of it', () => {
  const [told, other, unrelated] = [event(1), event(2), event(3)];
  const react = (sequence: number, target: ApplicationEvent, emoji: string) =>
    event(
      sequence,
      message('', {
        kind: 'reaction',
        operation: 'toggle',
        emoji,
        targetMessageId: target.payload.messageId,
        targetSequence: target.sequence,
      }),
    );
  const [first, second] = [create(), create()];
  // The reaction has sequence 4, so it collides with none of the other record's events.
  recordApplications(first, chatId, [told, react(4, told, '👍')]);
  // The other device got another text for the first event, and the second event with that message id.
  const retold = (original: ApplicationEvent, fields: object) =>
    event(original.sequence, { ...original.payload, ...fields });
  recordApplications(second, chatId, [
    retold(told, { textSource: 'Другое', messageId: other.payload.messageId }),
    retold(other, { messageId: told.payload.messageId }),
    unrelated,
  ]);
  // Both packages are made before either merge, so each side meets what the other held originally.
  const [before, after] = [sent(first), sent(second)];
  merge(userId, first, after);
  // Place 1 keeps its own text. Event 2 is left out because it claims the message id that this
  // record already knows from event 1, and only event 3 is new.
  expect(texts(first)).toEqual(['Сообщение 1', 'Сообщение 3']);
  expect(first.historyByChat?.[chatId]?.[0]?.reactionUsers).toEqual({ '👍': [userId] });
  merge(userId, second, before);
  // The second record keeps its own version of events 1 and 2 as well, so the two devices go on
  // showing different texts.
  expect(texts(second)).toEqual(['Другое', 'Сообщение 2', 'Сообщение 3']);
  // Nothing new to publish.
  const settled = JSON.stringify([first, second]);
  // A further exchange must change neither record, or the devices would go on sending each other
  // updates.
  merge(userId, first, sent(second));
  merge(userId, second, sent(first));
  expect(JSON.stringify([first, second])).toBe(settled);
});

test('two different events in one place of a chat are a fork', () => {
  // Sequence and text are the same, but each call builds its own message, whereas the retold
  // events above take over the original payload. Here the merge throws instead of keeping its own
  // side.
  const [first, second] = [create(), create()];
  recordApplications(first, chatId, [event(1)]);
  recordApplications(second, chatId, [event(1)]);
  expect(() => merge(userId, first, sent(second))).toThrow('SECURITY_APPLICATION_EVENT');
});

test('rows of the older form stay when the other side knows events', () => {
  const known = event(2);
  const other = create();
  recordApplications(other, chatId, [known]);
  // The record has plain rows for places 1 and 2, the other side an event for place 2 only. Row 1
  // stays, and row 2 takes the text of the event with its message id.
  const record = create({
    historyByChat: { [chatId]: [row('Старое', 1), row(known.payload.messageId, 2)] },
  });
  merge(userId, record, sent(other));
  expect(texts(record)).toEqual(['Старое', known.payload.textSource]);
});

test('plain rows merge by message and must agree', () => {
  // Row b is equal on both sides and appears once, and the missing row a is put before it by its
  // sequence. A row a with another text then throws.
  const record = create({ historyByChat: { [chatId]: [row('b', 2)] } });
  merge(userId, record, sent(create({ historyByChat: { [chatId]: [row('a', 1), row('b', 2)] } })));
  expect(texts(record)).toEqual(['a', 'b']);
  const forked = create({ historyByChat: { [chatId]: [row('a', 1, { textSource: 'x' })] } });
  expect(() => merge(userId, record, sent(forked))).toThrow('SECURITY_RECOVERY_HISTORY_FORK');
});

test.each([
  { formatVersion: 3 },
  { userId: chatId },
  { state: '' },
  { signingKey: 'key' },
  { historyByChat: undefined },
])('a package with %o is refused', (fields) => {
  // Each case spoils one field of a package that would otherwise be accepted. It isn't converted
  // through JSON, so the undefined history stays in it as a key.
  const content = { ...packageOf(userId, create()), ...fields };
  expect(() => merge(userId, create(), content)).toThrow('SECURITY_RECOVERY_PACKAGE');
});

test('of two drafts the one of the later revision stays, of equals the other side’s', () => {
  const draft = (baseRevision: number, textSource: string) => {
    const payload = message(textSource, { kind: 'draft', userId, baseRevision });
    return create({ draftPayloads: { [chatId]: { clientEventId: payload.clientEventId, payload } } });
  };
  const record = draft(2, 'мой');
  const textAfter = (other: CryptoRecord) => {
    merge(userId, record, sent(other));
    return record.draftPayloads?.[chatId]?.payload.textSource;
  };
  // Both drafts are merged into the same record in turn: revision 1 loses to the stored 2, then
  // the other draft of revision 2 replaces it.
  expect([draft(1, 'старый'), draft(2, 'равный')].map(textAfter)).toEqual(['мой', 'равный']);
});

test('rosters only advance, and a contact’s other identity is not taken over', () => {
  const roster = (version: number, eventHash: string, identityFingerprint = 'f') => ({
    version,
    eventHash,
    identityFingerprint,
    genesisHash: 'g',
  });
  const trusting = (checkpoint: ReturnType<typeof roster>) =>
    sent(create({ trustedRosters: { [chatId]: checkpoint } }));
  // The contact's roster starts at version 2: version 1 is ignored and version 3 is taken.
  const record = create({ trustedRosters: { [chatId]: roster(2, 'b') } });
  merge(userId, record, trusting(roster(1, 'a')));
  expect(record.trustedRosters?.[chatId]?.version).toBe(2);
  merge(userId, record, trusting(roster(3, 'c')));
  expect(record.trustedRosters?.[chatId]?.version).toBe(3);
  // They may have shown each of two computers another device.
  merge(userId, record, trusting(roster(3, 'x')));
  // The same version with another event hash neither replaces the stored roster nor throws.
  expect(record.trustedRosters?.[chatId]).toEqual(roster(3, 'c'));
  // A higher version doesn't help if the identity fingerprint is another one.
  merge(userId, record, trusting(roster(4, 'd', 'other')));
  expect(record.trustedRosters?.[chatId]).toEqual(roster(3, 'c'));

  // For the user's own roster the same contradictions throw: a later version with another
  // fingerprint, and the same version with another event hash.
  const own = create({ trustedRosters: { [userId]: roster(2, 'b') } });
  for (const other of [roster(3, 'c', 'other'), roster(2, 'x')]) {
    const stranger = sent(create({ trustedRosters: { [userId]: other } }));
    expect(() => merge(userId, own, stranger)).toThrow('SECURITY_RECOVERY_ROSTER_FORK');
  }
});

test('a floor of a chat is never lowered', () => {
  const floor = (generation: number, sequence: number, groupId = `group ${generation}`) => ({
    generation,
    sequence,
    groupId,
  });
  const record = create();
  const after = (checkpoint: object) => {
    mergeCheckpoints(record, { [chatId]: checkpoint });
    const { generation, sequence } = record.recoveryCheckpoints?.[chatId] ?? {};
    return [generation, sequence];
  };
  // The generation counts before the sequence: 2/1 replaces 1/5, and 1/9 can't come back after it.
  // Within generation 1, sequence 3 doesn't lower 5.
  expect([floor(1, 5), floor(1, 3), floor(2, 1), floor(1, 9)].map(after)).toEqual([
    [1, 5],
    [1, 5],
    [2, 1],
    [2, 1],
  ]);
  // The same generation with another group id can't be ordered, so it throws even though its
  // sequence is higher.
  expect(() => after(floor(2, 2, 'other'))).toThrow('SECURITY_RECOVERY_CHECKPOINT_FORK');
  expect(() => after({ ...floor(3, 1), sequence: -1 })).toThrow('SECURITY_RECOVERY_CHECKPOINT');
});

test('of two policies that members have signed for one group the one that is known stays', () => {
  // Group policies lie in the same map as the rosters, under a prefixed key.
  const key = `group-policy:${chatId}`;
  const signedBy = (signature: string) =>
    create({ trustedRosters: { [key]: { groupId: 'group', generation: 1, signature } } as never });
  const record = signedBy('Клара');
  merge(userId, record, sent(signedBy('Дина')));
  expect(record.trustedRosters?.[key]).toMatchObject({ signature: 'Клара' });
});

test("a floor that is too high because the service has once counted wrongly gives way to the members' number", () => {
  const policy = { groupId: 'group', generation: 1, signature: 'signature' };
  const floor = (generation: number, sequence: number) => ({
    [chatId]: { groupId: 'group', generation, sequence },
  });
  const trustedRosters = { [`group-policy:${chatId}`]: policy } as never;
  const stored = create({ trustedRosters, recoveryCheckpoints: floor(3, 5) });
  mergeCheckpoints(stored, floor(2, 4));
  // The generation comes from the signed policy, 1 instead of 3 or 2, while the sequence keeps the
  // higher value, 5 rather than 4.
  expect(stored.recoveryCheckpoints).toEqual(floor(1, 5));

  // An empty record gets policy and floor from the same package, and the floor is corrected there
  // too.
  const restored = create();
  merge(userId, restored, sent(create({ trustedRosters, recoveryCheckpoints: floor(3, 5) })));
  expect(restored.recoveryCheckpoints).toEqual(floor(1, 5));

  // The stored floor has the generation of the signed policy but an older group. The floor of the
  // policy's group replaces it despite its lower sequence, and the older one doesn't return.
  // Without a policy, such a pair is a fork, as in the test above.
  const next = { [chatId]: { groupId: 'next', generation: 2, sequence: 0 } };
  const signedNext = { [`group-policy:${chatId}`]: { ...policy, groupId: 'next', generation: 2 } } as never;
  const late = create({ trustedRosters: signedNext, recoveryCheckpoints: floor(2, 5) });
  mergeCheckpoints(late, next);
  mergeCheckpoints(late, floor(2, 5));
  expect(late.recoveryCheckpoints).toEqual(next);
});

test('whom the user has written to first stays the partner, whomever the service has named on another device', () => {
  // The chosen partner replaces the named one. Neither a later package that names another nor one
  // without partners takes that back.
  const record = create({ partners: { [chatId]: { userId: 'named' } } });
  merge(userId, record, sent(create({ partners: { [chatId]: { userId: 'chosen', isChosen: true } } })));
  merge(userId, record, sent(create({ partners: { [chatId]: { userId: 'named' } } })));
  merge(userId, record, sent(create()));
  expect(record.partners?.[chatId]?.userId).toBe('chosen');
});

test('who has written in a chat of two is its partner, whomever the service has given it to on another device', () => {
  // Only Clara's row points to the partner; the other is the user's own.
  const historyByChat = {
    [chatId]: [row('a', 1, { senderUserId: 'clara' }), row('b', 2, { senderUserId: userId })],
  };
  const phone = create({ partners: { [chatId]: { userId: 'clara' } }, historyByChat });
  const laptop = create({ partners: { [chatId]: { userId: 'eva', isChosen: true } } });
  // Made before the laptop learns of Clara, so the phone is really told of Eva, marked as chosen.
  // What was written in the chat outweighs that mark on both sides.
  const told = sent(laptop);
  merge(userId, laptop, sent(phone));
  merge(userId, phone, told);
  expect([phone, laptop].map(({ partners }) => partners?.[chatId]?.userId)).toEqual(['clara', 'clara']);
});
