/*
 * Runs the operations for first messages, chat partners, history rows and trust checkpoints by
 * name against a TestStore, and checks both their replies and what they leave in the record. A
 * test sets the scene by spreading the existing record and replacing only the parts it needs. The
 * count in store.writes then tells a reply that changed nothing from one that stored a new record.
 * Each test makes its own store, so their order doesn't matter.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { HistoryMessage } from '../message-actions';
import { chatId, TestStore, userId } from './store-fixture';

/**
 * Has no senderUserId unless it is passed in fields: such a row still waits for its owner. Rows
 * differ only in their ID by default.
 */
const row = (messageId: string, fields = {}): HistoryMessage => ({
  messageId,
  textSource: 'Привет',
  contentFormat: 'plain',
  senderDeviceId: 'device',
  sequence: 1,
  createdAt: '',
  ...fields,
});

test('the first message kept for a chat stays until it is cleared', async () => {
  const store = new TestStore();
  const first = { chatId, textSource: 'Первое', contentFormat: 'plain' };
  // The throw comes before a next record is returned, so the single write counted below is that of
  // the valid save.
  await expect(store.run('save_initial_send', { ...first, messageId: 'abc' })).rejects.toThrow(
    'Invalid initial message ID',
  );
  const { initial } = await store.run('save_initial_send', first);
  // An empty text would be refused for a new message. Here it isn't even looked at, because the
  // kept message is returned first.
  expect(await store.run('save_initial_send', { chatId, textSource: '' })).toEqual({ initial });
  expect(store.writes).toBe(1);
  await expect(store.run('clear_initial_send', { chatId, messageId: randomUUID() })).rejects.toThrow(
    'Initial message mismatch',
  );
  await store.run('clear_initial_send', { chatId, messageId: initial.messageId });
  expect(await store.run('get_initial_send', { chatId })).toEqual({ initial: null });
});

test('a chat is known as protected by its group, its history, a backup or a first message that waits', async () => {
  const store = new TestStore();
  // The core knows a group for 'joined' alone, so the other chats must be recognised from the
  // record.
  store.callCore = async ({ chatId: asked }) => ({ groupId: asked === 'joined' ? 'group' : null });
  store.record = {
    ...store.record,
    initialSends: { begun: { messageId: 'a', textSource: 'Привет', contentFormat: 'plain' } },
    historyByChat: { restored: [row('a')], emptied: [] },
    recoveryCheckpoints: { quiet: { groupId: 'group', generation: 1, sequence: 0 } },
  };
  // 'emptied' has a history entry without rows. Its length of 0 doesn't count, and the core knows
  // no group, so it is left out like 'plain'.
  const chatIds = ['plain', 'joined', 'begun', 'restored', 'emptied', 'quiet'];
  expect(await store.run('protected_chats', { chatIds })).toEqual({
    chatIds: ['joined', 'begun', 'restored', 'quiet'],
  });
});

test('a chat of two stays with whom the user has written to, or else with who has written there', async () => {
  // The position of a sender becomes the message ID: from(userId, 'clara') gives the rows '0' and
  // '1'.
  const from = (...senders: string[]) => senders.map((senderUserId, at) => row(`${at}`, { senderUserId }));
  const store = new TestStore();
  store.record = {
    ...store.record,
    historyByChat: {
      answered: from(userId, 'clara'),
      unanswered: from(userId),
      group: from('clara', 'dina'),
    },
  };
  const first = { chatId: 'begun', textSource: 'Привет', contentFormat: 'plain' };
  // With a partnerId, saving the message also notes the chosen partner, so 'begun' needs no
  // history to be recognised.
  await store.run('save_initial_send', { ...first, partnerId: 'clara' });
  const partners = async (toldId: string | null) => {
    const chatIds = ['begun', 'answered', 'unanswered', 'group', 'new'];
    return store.run('chat_partners', { told: Object.fromEntries(chatIds.map((id) => [id, toldId])) });
  };
  // The told ID only lets the history be consulted, it is not believed: 'answered' gives 'clara',
  // not 'eva'. 'unanswered' has nobody but the user, and 'group' has two others, so neither gives
  // a partner.
  expect((await partners('eva')).partners).toEqual({ begun: 'clara', answered: 'clara' });
  // Without a told ID the history isn't consulted, and just the stored partner is left.
  expect((await partners(null)).partners).toEqual({ begun: 'clara' });
  // 'clara' is already the stored partner of 'begun', so another chat that is told to be with her
  // is a double.
  expect((await partners('clara')).doubles).toContain('new');

  // Both ways of choosing must refuse 'eva': in 'begun' she contradicts the stored partner, in the
  // other two chats those who have written.
  for (const chatId of ['begun', 'answered', 'group'])
    for (const message of [
      store.run('save_initial_send', { ...first, chatId, partnerId: 'eva' }),
      store.run('note_partner', { chatId, partnerId: 'eva', isChosen: true }),
    ])
      await expect(message).rejects.toThrow('SECURITY_CHAT_ROSTER');
  // Nobody has written there yet: it may be a group.
  expect(await store.run('note_partner', { chatId: 'new', partnerId: 'eva' })).toEqual({ noted: false });
  // The first note is stored because the chat has rows and no partner yet. The second finds an
  // entry and leaves it, without an error.
  await store.run('note_partner', { chatId: 'unanswered', partnerId: 'clara' });
  await store.run('note_partner', { chatId: 'unanswered', partnerId: 'eva' });
  expect((await partners('eva')).partners).toMatchObject({ unanswered: 'clara' });
});

test('rows get their owners together or not at all', async () => {
  const store = new TestStore();
  // Row 'a' could be bound, but 'b' has an owner whom the owners below don't confirm. The throw at
  // 'b' must also discard what was done for 'a'.
  const rows = [row('a'), row('b', { senderDeviceId: 'other', senderUserId: randomUUID() })];
  store.record = { ...store.record, historyByChat: { [chatId]: rows } };
  const owners = { device: userId };
  await expect(store.run('bind_history_owners', { chatId, owners })).rejects.toThrow(
    'SECURITY_MESSAGE_OWNER',
  );
  expect(store.record.historyByChat?.[chatId]).toEqual(rows);

  store.record = { ...store.record, historyByChat: { [chatId]: [row('a')] } };
  await store.run('bind_history_owners', { chatId, owners });
  // The row has its owner by now, so the same histories come back and the count stays at one
  // write.
  await store.run('bind_history_owners', { chatId, owners });
  expect(store.writes).toBe(1);
  const { messages } = await store.run('get_history', { chatId, messageId: 'a' });
  expect(messages).toEqual([row('a', { senderUserId: userId })]);
  expect(await store.run('get_history', { previewChatIds: [chatId] })).toEqual({
    previews: { [chatId]: messages[0] },
  });
});

test('trust is found by its own key, admissions also where they once were', async () => {
  const store = new TestStore();
  const key = `reset-admission:${chatId}`;
  const old = { version: 1 };
  // The old checkpoint lies among the rosters, where get_trust looks only after the place for
  // admissions.
  store.record = { ...store.record, trustedRosters: { [key]: old as never } };
  expect(await store.run('get_trust', { peerUserId: key })).toEqual({ checkpoint: old });
  await store.run('set_trust', { peerUserId: key, checkpoint: { version: 2 } });
  // Saving has moved the admission: the new version lies in its own place, and the old copy is
  // gone.
  expect(store.record.trustedRosters).toEqual({});
  expect(await store.run('get_trust', { peerUserId: key })).toEqual({ checkpoint: { version: 2 } });
  // Ordinary objects inherit both names, so a plain index would return something that nobody has
  // stored.
  for (const peerUserId of ['constructor', '__proto__']) {
    expect(await store.run('get_trust', { peerUserId })).toEqual({ checkpoint: null });
  }
  await store.run('set_trust', { peerUserId: '__proto__', checkpoint: old });
  expect(await store.run('get_trust', { peerUserId: '__proto__' })).toEqual({ checkpoint: old });
  // Had '__proto__' been assigned as a prototype, the checkpoint's own field 'version' would now
  // look like a stored entry.
  expect(await store.run('get_trust', { peerUserId: 'version' })).toEqual({ checkpoint: null });
});

test('a reader gets what has changed since it last read, or everything when that is not known', async () => {
  const store = new TestStore();
  const setRows = (rows: HistoryMessage[]) => {
    store.record = { ...store.record, historyByChat: { [chatId]: rows } };
  };
  const rows = ['a', 'b', 'c'].map((id) => row(id));
  setRows(rows);
  const first = await store.run('get_history', { chatId, since: null });
  expect(first).toMatchObject({ length: 3, changed: [{ index: 0 }, { index: 1 }, { index: 2 }] });
  const same = await store.run('get_history', { chatId, since: first.revision });
  // toEqual ignores keys that are undefined, such as withheldSince here.
  expect(same).toEqual({ revision: first.revision, length: 3, changed: [] });

  const edited = row('b', { textSource: 'Пока' });
  // The first and third row are the same objects as before, so only index 1 (replaced) and index 3
  // (added) are reported.
  setRows([rows[0]!, edited, rows[2]!, row('d')]);
  const second = await store.run('get_history', { chatId, since: first.revision });
  expect(second.changed).toEqual([
    { index: 1, row: edited },
    { index: 3, row: row('d') },
  ]);
  // Once a newer revision has been handed out, the earlier one is no longer known: all four rows
  // come, though two have changed.
  expect((await store.run('get_history', { chatId, since: first.revision })).changed).toHaveLength(4);

  expect(await store.run('get_history', { chatId, last: 2 })).toEqual({ messages: [rows[2], row('d')] });

  setRows([rows[0]!]);
  const shorter = await store.run('get_history', { chatId, since: second.revision });
  // Removed rows are not listed as changes. The reader learns from the length of 1 that it must
  // cut its own list.
  expect(shorter).toMatchObject({ length: 1, changed: [] });
});
