import { isPlainRecord } from '../values';
import { copyJson, type ProtectedJsonCodec } from './protected-json-state';

/**
 * An entry with one of these is no draft: it records a message with files that is being sent, or messages that are being
 * deleted or forwarded. Null ends it.
 */
export const RECORD_FIELDS = ['files', 'changes'] as const;

/** The fields of the page's draft record that the journal uses. */
export interface DraftJournalEntry {
  server: { chatId: string; [field: string]: unknown };
  dirty: boolean;
  local: { text: string; [field: string]: unknown } | null;
  [field: string]: unknown;
}

export interface DraftJournal {
  version: 1;
  /** By chat id, or "direct:" and a user id; a record by an id of its own. */
  entries: Record<string, DraftJournalEntry>;
}

const CHAT_KEY = /^(?:direct:)?[0-9a-f-]{36}$/i;
const MAX_TEXT_LENGTH = 100_000;

export const draftJournalCodec: ProtectedJsonCodec<DraftJournal> = {
  namespace: 'draft-journal',
  readOp: 'get_draft_journal',
  empty: () => ({ version: 1, entries: {} }),
  update(state, op, input) {
    if (state?.version !== 1 || !isPlainRecord(state.entries))
      throw new Error('Повреждён защищённый черновик.');
    if (op === 'get_draft_journal') return { journal: state.entries };
    const { chatId, entry } = (input ?? {}) as Record<string, unknown>;
    const key = String(chatId);
    if (op !== 'set_draft_journal' || !CHAT_KEY.test(key) || !isEntryOf(key, entry)) {
      throw new Error('Некорректный защищённый черновик.');
    }
    if (RECORD_FIELDS.some((field) => entry[field] === null)) delete state.entries[key];
    else state.entries[key] = copyJson(entry);
    return { saved: true };
  },
};

function isEntryOf(key: string, entry: unknown): entry is DraftJournalEntry {
  if (!isPlainRecord(entry) || !isPlainRecord(entry.server)) return false;
  const { server, dirty, local } = entry;
  const isLocalValid =
    local === null ||
    (isPlainRecord(local) && typeof local.text === 'string' && local.text.length <= MAX_TEXT_LENGTH);
  return server.chatId === key && typeof dirty === 'boolean' && isLocalValid;
}
