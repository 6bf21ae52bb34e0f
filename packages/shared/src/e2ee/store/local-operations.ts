/*
 * Answers for the parts of the record that need no change of the group state: first messages,
 * histories, partners, drafts and trust checkpoints. Each method reads the record and returns a
 * result, along with a changed copy as next if something is to be stored. The helpers return the
 * very object they were given when nothing changes, and the methods compare references to decide
 * whether to write. IDs from the input are looked up with ownEntry, so that a name such as
 * 'constructor' finds nothing inherited. Only protected_chats asks the core.
 */
import { ownEntry } from '../../values';
import type { ByChat, CryptoRecord, InitialSend } from '../crypto-record';
import { localHistoryPreviews } from '../history-previews';
import { isLooseId } from '../identifiers';
import type { ContentFormat, HistoryMessage } from '../message-actions';
import type { RosterCheckpoint } from '../roster-trust';
import { historyChanges } from './history-revisions';
import { without } from './record-copy';
import { RESET_ADMISSION_KEY, speakers } from './record-merge';
import { requireAccepted, type StoreFamily } from './store-operation';
import { releaseWithheld, withheldSince } from './withheld-messages';

/** Always the same list, so that an empty history has one revision. */
const NO_ROWS: HistoryMessage[] = [];

/** History, trust and drafts in the record. */
export const localOperations = {
  get_initial_send({ record, input }) {
    return { result: { initial: ownEntry(record.initialSends, String(input.chatId)) ?? null } };
  },

  /** The first message stored for a chat stays. */
  save_initial_send({ userId, record, input }) {
    const chatId = String(input.chatId);
    // Comes first because it throws for a partner who contradicts the chat: then no message is
    // stored either.
    const next = { ...record, partners: withChosen(userId, record, chatId, input.partnerId) };
    const kept = ownEntry(record.initialSends, chatId);
    const isPartnerKnown = next.partners === record.partners;
    // The kept message wins over the new text, but a partner chosen just now is still stored.
    if (kept) return { result: { initial: kept }, next: isPartnerKnown ? undefined : next };
    const initial = createInitialSend(input);
    return {
      result: { initial },
      next: { ...next, initialSends: { ...record.initialSends, [chatId]: initial } },
    };
  },

  clear_initial_send({ record, input }) {
    const chatId = String(input.chatId);
    // Also throws when no message is kept, so a second clear of the same message fails.
    if (ownEntry(record.initialSends, chatId)?.messageId !== String(input.messageId)) {
      throw new Error('Initial message mismatch');
    }
    return {
      result: { cleared: true },
      next: { ...record, initialSends: without(record.initialSends, chatId) },
    };
  },

  // Gives rows their sender by the device that wrote them; owners maps device IDs to user IDs. A
  // contradiction in either history throws before anything is returned, so the rows are bound
  // together or not at all.
  bind_history_owners({ record: stored, input }) {
    const chatId = String(input.chatId);
    const undecided = Array.isArray(input.undecided) ? input.undecided : [];
    const owners = (input.owners ?? {}) as Record<string, string>;
    const record = releaseWithheld(stored, chatId, owners, undecided);
    // Works on the record that releaseWithheld returned: starting from the stored one would lose
    // its changes.
    const historyByChat = bindOwners(record.historyByChat, chatId, owners);
    const historyBaseByChat = bindOwners(record.historyBaseByChat, chatId, owners);
    const isChanged =
      historyByChat !== record.historyByChat || historyBaseByChat !== record.historyBaseByChat;
    const next = isChanged ? { ...record, historyByChat, historyBaseByChat } : record;
    // A change by releaseWithheld alone is written too, since the comparison is with the record as
    // it was stored.
    return { result: { bound: true }, next: next === stored ? undefined : next };
  },

  /**
   * With `since`, an earlier revision or null, only the changed rows are returned; with `last`, only that many of the
   * newest.
   */
  get_history({ userId, record, input }) {
    // The first that applies decides: previewChatIds, then since, then last, then messageId.
    // Without any of them the whole history is returned.
    const { previewChatIds, messageId, since, last } = input;
    if (previewChatIds !== undefined) {
      return { result: { previews: localHistoryPreviews(record.historyByChat, previewChatIds) } };
    }
    const chatId = String(input.chatId);
    const rows = ownEntry(record.historyByChat, chatId) ?? NO_ROWS;
    const withheld = { withheldSince: withheldSince(record, chatId) };
    // Null is a valid value here and asks for everything, so only undefined means that no changes
    // were asked for.
    if (since !== undefined) {
      return { result: { ...historyChanges(userId, chatId, rows, since), ...withheld } };
    }
    // A last of 0 must not get here, as slice(-0) would return all rows. If last exceeds the
    // length, all rows are returned.
    if (typeof last === 'number' && last > 0) {
      return { result: { messages: rows.slice(-last), ...withheld } };
    }
    const messages = typeof messageId === 'string' ? rows.filter((row) => row.messageId === messageId) : rows;
    return { result: { messages } };
  },

  /** The first message may still wait for the chat's keys, and a backup or a transfer brings what is known before the group. */
  async protected_chats({ record, input, callCore }) {
    const chatIds: string[] = [];
    for (const chatId of Array.isArray(input.chatIds) ? input.chatIds.map(String) : []) {
      const isKnown =
        ownEntry(record.initialSends, chatId) ||
        ownEntry(record.partners, chatId) ||
        ownEntry(record.historyByChat, chatId)?.length ||
        ownEntry(record.recoveryCheckpoints, chatId);
      // The core is asked only when the record doesn't settle it. If it refuses, the whole request
      // fails, so that no chat is silently reported as unprotected.
      const group = isKnown ? {} : await callCore({ op: 'get_checkpoint', state: record.state, chatId });
      requireAccepted(group);
      if (isKnown || group.groupId) chatIds.push(chatId);
    }
    return { result: { chatIds } };
  },

  // Tells with whom each chat is. A stored partner comes first; otherwise a told ID merely allows
  // a look at the history, and the partner is whoever has written there. If 'eva' is told and only
  // 'clara' has written, the result is 'clara'. Chats without an answer are left out.
  chat_partners({ userId, record, input }) {
    const known = record.partners ?? {};
    const taken = new Set(Object.values(known).map((partner) => partner.userId));
    const told = Object.entries(input.told as Record<string, string | null>);
    const found = told.flatMap(([chatId, toldId]) => {
      const partnerId =
        ownEntry(known, chatId)?.userId ?? (toldId ? onlySpeaker(userId, record, chatId) : undefined);
      return partnerId === undefined ? [] : [[chatId, partnerId] as const];
    });
    // A chat without a stored partner that is told to be with somebody who is the stored partner
    // of another chat. Partners found just now in a history don't count as taken.
    const doubles = told.filter(
      ([chatId, toldId]) => toldId && taken.has(toldId) && !ownEntry(known, chatId),
    );
    return {
      result: { partners: Object.fromEntries(found), doubles: doubles.map(([chatId]) => chatId) },
    };
  },

  // A partner chosen by the user is checked against the chat and stored as chosen. Any other is a
  // weaker note: it never replaces an entry, and it needs a history with rows.
  note_partner({ userId, record, input }) {
    const chatId = String(input.chatId);
    if (input.isChosen) {
      const partners = withChosen(userId, record, chatId, input.partnerId);
      return {
        result: { noted: true },
        next: partners === record.partners ? undefined : { ...record, partners },
      };
    }
    // Reported as noted even if the entry names somebody else, who then stays.
    if (ownEntry(record.partners, chatId)) return { result: { noted: true } };
    if (!ownEntry(record.historyByChat, chatId)?.length) return { result: { noted: false } };
    const partners = { ...record.partners, [chatId]: { userId: String(input.partnerId) } };
    return { result: { noted: true }, next: { ...record, partners } };
  },

  get_draft_payload({ record, input }) {
    return { result: { saved: ownEntry(record.draftPayloads, String(input.chatId)) ?? null } };
  },

  /** What the record still contains in an older form; the journal itself has its own store. */
  get_draft_journal({ record }) {
    return { result: { journal: record.draftJournal ?? {} } };
  },

  // Writes nothing: a journal in an older form stays in the record as it is.
  set_draft_journal() {
    return { result: { saved: true } };
  },

  get_trust({ record, input }) {
    const key = String(input.peerUserId);
    // Admissions have a place of their own. Older ones may still lie among the rosters, which are
    // therefore searched second.
    const admitted = key.startsWith(RESET_ADMISSION_KEY)
      ? ownEntry(record.resetAdmissionCheckpoints, key)
      : undefined;
    return { result: { checkpoint: admitted ?? ownEntry(record.trustedRosters, key) ?? null } };
  },

  set_trust({ record, input }) {
    const key = String(input.peerUserId);
    const checkpoint = input.checkpoint as RosterCheckpoint;
    // An admission leaves the rosters when it is saved, so that no older copy is left for
    // get_trust to fall back on.
    const next = key.startsWith(RESET_ADMISSION_KEY)
      ? {
          resetAdmissionCheckpoints: { ...record.resetAdmissionCheckpoints, [key]: checkpoint },
          trustedRosters: without(record.trustedRosters, key),
        }
      : { trustedRosters: { ...record.trustedRosters, [key]: checkpoint } };
    return { result: { saved: true }, next: { ...record, ...next } };
  },
} satisfies StoreFamily;

/** Undefined also for a group in which several others have written. */
function onlySpeaker(userId: string, record: CryptoRecord, chatId: string): string | undefined {
  // If nobody else has written, speakerId is undefined as well.
  const [speakerId, ...others] = speakers(userId, record, chatId);
  return others.length ? undefined : speakerId;
}

/** From now on the chat is with whom the user has chosen, whatever the service says. */
function withChosen(
  userId: string,
  record: CryptoRecord,
  chatId: string,
  partnerId: unknown,
): CryptoRecord['partners'] {
  // Returning the same object tells the callers that there is nothing to store.
  if (typeof partnerId !== 'string') return record.partners;
  const known = ownEntry(record.partners, chatId);
  // A partner who was only noted goes on from here and is stored again, as chosen.
  if (known?.isChosen && known.userId === partnerId) return record.partners;
  // The stored partner and everybody who has written must be the chosen one. An empty chat passes,
  // as the list is then just partnerId itself. Where 'clara' and 'dina' have written, no choice
  // passes.
  if ([known?.userId ?? partnerId, ...speakers(userId, record, chatId)].some((id) => id !== partnerId)) {
    throw new Error('SECURITY_CHAT_ROSTER');
  }
  return { ...record.partners, [chatId]: { userId: partnerId, isChosen: true } };
}

function createInitialSend(input: Record<string, unknown>): InitialSend {
  const { textSource, contentFormat, messageData, messageId, partnerId } = input;
  const isText = typeof textSource === 'string' && textSource !== '';
  if (!isText || (contentFormat !== 'plain' && contentFormat !== 'markdown')) {
    throw new Error('Invalid initial message');
  }
  if (messageId !== undefined && !isLooseId(messageId)) throw new Error('Invalid initial message ID');
  // An ID given by the caller is kept; otherwise a new one is made, which clear_initial_send will
  // ask for.
  return {
    messageId: messageId ?? crypto.randomUUID(),
    textSource,
    contentFormat: contentFormat satisfies ContentFormat,
    messageData,
    ...(typeof partnerId === 'string' && { partnerId }),
  };
}

/** The same histories if every row of the chat has its sender. */
function bindOwners(
  histories: CryptoRecord['historyByChat'],
  chatId: string,
  owners: Record<string, string>,
): ByChat<HistoryMessage[]> | undefined {
  let isChanged = false;
  const rows = (ownEntry(histories, chatId) ?? []).map((row) => {
    const owner = ownEntry(owners, row.senderDeviceId);
    if (row.senderUserId) {
      // Also throws when owners doesn't name the device at all, so the caller must pass the
      // devices of rows that are already bound, too.
      if (row.senderUserId !== owner) throw new Error('SECURITY_MESSAGE_OWNER');
      return row;
    }
    // An unknown device is no error for a row without a sender: the row waits for a later call.
    if (!owner) return row;
    isChanged = true;
    return { ...row, senderUserId: owner };
  });
  // Returning the same object spares bind_history_owners a write.
  return isChanged ? { ...histories, [chatId]: rows } : histories;
}
