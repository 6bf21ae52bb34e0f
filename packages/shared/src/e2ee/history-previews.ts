import { validateAttachments } from './attachment-envelope';
import type { HistoryMessage } from './history-types';
import { isLooseId } from './identifiers';

const MAX_PREVIEW_CHATS = 10_000;

/** The last visible message of each chat, leaving out chats whose stored rows are invalid. */
export function localHistoryPreviews(
  history: Record<string, HistoryMessage[]> | undefined,
  chatIds: unknown,
): Record<string, HistoryMessage | null> {
  if (!Array.isArray(chatIds) || chatIds.length > MAX_PREVIEW_CHATS || !chatIds.every(isLooseId)) {
    throw new Error('Invalid preview chats');
  }
  const previews: Record<string, HistoryMessage | null> = {};
  for (const chatId of new Set<string>(chatIds)) {
    try {
      previews[chatId] = lastVisible(chatId, history?.[chatId] ?? []);
    } catch {
      // An invalid chat doesn't affect the previews of the others.
    }
  }
  return previews;
}

function lastVisible(chatId: string, rows: readonly HistoryMessage[]): HistoryMessage | null {
  for (const row of rows) {
    if (!row.senderUserId) throw new Error('SECURITY_UNTRUSTED_SENDER');
    validateAttachments(chatId, row.attachments);
  }
  return rows.findLast((row) => !row.deletedAt) ?? null;
}
