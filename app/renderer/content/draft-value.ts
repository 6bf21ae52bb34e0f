import type { ContentFormat, DraftState, DraftVersion, Mention, ReplyQuote } from '@nadri/api-client';
import { applicationFingerprint } from '@nadri/shared/e2ee/application-fingerprint';
import { isPlainRecord } from '@nadri/shared/values';
import type { Message } from './message';
import { readReplyQuote } from './peer-records';

const MAX_TEXT_LENGTH = 100_000;

/** The composer's content for an unsent message. */
export interface DraftValue {
  text: string;
  contentFormat: ContentFormat;
  mentions: Mention[];
  /** Links whose preview the user closed. */
  dismissedPreviewUrls: string[];
  replyToMessageId?: string;
  replyQuote?: ReplyQuote;
  /** For whom alone it is, in a protected chat of two. Absent in drafts of earlier versions. */
  partnerId?: string;
  /** What this corrects, as it was. Such a text stays on the device. */
  editedMessage?: Message;
  /** The texts with which that may still be the same message. Absent in drafts of earlier versions. */
  editedVersions?: readonly string[];
}

export interface DraftServerState extends DraftState<DraftValue> {
  chatId: string;
  /** The group of the account's own devices that can read it. A restore begins a new one. Absent in plain chats. */
  groupId?: string;
}

/** One chat's draft as it is stored on the device. */
export interface DraftEntry {
  server: DraftServerState;
  local: DraftValue | null;
  /** Names the local version: a new one for each change. */
  mutationId: string;
  /** The service does not have the local version yet. */
  dirty: boolean;
  /** Another device's newer version that competes with the local one. */
  conflict?: DraftServerState;
  /** The version last written to the service, whose response may have been lost. */
  writing?: string;
  /** Versions that went out as messages. */
  queuedMutations?: string[];
  queuedVersions?: DraftVersion[];
}

export function emptyDraftValue(): DraftValue {
  return { text: '', contentFormat: 'markdown', mentions: [], dismissedPreviewUrls: [] };
}

export function emptyDraftEntry(chatId: string): DraftEntry {
  return {
    server: { chatId, revision: 0, mutationId: '', value: null },
    local: null,
    mutationId: '',
    dirty: false,
  };
}

/** JSON text that does not depend on the order in which members were added. */
export const canonicalJson: (value: unknown) => string = applicationFingerprint;

export function sameDraftValue(first: unknown, second: unknown): boolean {
  if (first === undefined || second === undefined) return first === second;
  return canonicalJson(first) === canonicalJson(second);
}

const isMention = (value: unknown) =>
  isPlainRecord(value) && typeof value['start'] === 'number' && typeof value['length'] === 'number';

/** Whether the composer can show it. */
export function isDraftValue(value: unknown): value is DraftValue {
  if (!isPlainRecord(value)) return false;
  const { text, contentFormat, mentions, dismissedPreviewUrls, replyQuote } = value;
  return (
    typeof text === 'string' &&
    (contentFormat === 'plain' || contentFormat === 'markdown') &&
    Array.isArray(mentions) &&
    mentions.every(isMention) &&
    Array.isArray(dismissedPreviewUrls) &&
    dismissedPreviewUrls.every((url) => typeof url === 'string') &&
    (replyQuote === undefined || readReplyQuote(replyQuote) !== null)
  );
}

export function isValidDraftValue(value: unknown): value is DraftValue {
  return isDraftValue(value) && value.text.length <= MAX_TEXT_LENGTH;
}
