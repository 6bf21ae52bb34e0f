/*
 * Builds the messages of a chat by replaying its events onto a base list of rows. `apply` first
 * registers an event, which checks its form and tells repetitions from conflicts, and then lets it
 * append a row or overlay changed fields on the row it targets. The work is done on a copy of the
 * list that becomes current at the end. A failed registration aborts the batch, while a refusal in
 * the second step is dropped unless `mustFit` is set, and that event stays registered.
 */
import { applicationFingerprint } from './application-fingerprint';
import { isArchivableName } from './archive-records';
import { validateAttachments } from './attachment-envelope';
import type { ApplicationEvent, ApplicationPayload, ContentFormat, HistoryMessage } from './history-types';
import { isLooseId, matches } from './identifiers';
import { validatePreview } from './link-preview';
import { validateNadriPreview } from './nadri-link-preview';

const MESSAGE_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;
const MAX_EMOJI_LENGTH = 32;
/**
 * Matches exactly one emoji from start to end: a pair of regional indicators, a keycap, or a
 * pictograph with optional modifiers, joined parts and a tag sequence. Two emoji in a row don't
 * match.
 */
const ONE_EMOJI =
  /^(?:\p{Regional_Indicator}{2}|[0-9#*]\uFE0F?\u20E3|\p{Extended_Pictographic}(?:\uFE0F|\p{Emoji_Modifier})?(?:\u200D\p{Extended_Pictographic}(?:\uFE0F|\p{Emoji_Modifier})?)*(?:[\u{E0020}-\u{E007E}]+\u{E007F})?)$/u;

/** Smaller than an archive's own limit, because a package of the whole history contains the payload. */
export const MAX_PAYLOAD_DEPTH = 56;

export function requireApplicationEvent(condition: unknown): asserts condition {
  if (!condition) throw new Error('SECURITY_APPLICATION_EVENT');
}

/**
 * The history of one chat, derived from its events in rising sequence. Returned rows and lists never change: an event
 * puts a new row into a new list.
 */
export class HistoryReplay {
  #rows: HistoryMessage[];
  /**
   * Lower than every number, so any first sequence counts as later.
   */
  #lastSequence = Number.NEGATIVE_INFINITY;
  /** Position of the first row of each message id. */
  readonly #positions = new Map<string, number>();
  readonly #byClientEventId = new Map<string, ApplicationEvent>();
  readonly #bySequence = new Map<number, ApplicationEvent>();

  constructor(
    private readonly chatId: string,
    base: HistoryMessage[],
  ) {
    this.#rows = base;
    for (const [position, { messageId }] of base.entries()) {
      if (!this.#positions.has(messageId)) this.#positions.set(messageId, position);
    }
  }

  get rows(): HistoryMessage[] {
    return this.#rows;
  }

  get lastSequence(): number {
    return this.#lastSequence;
  }

  /** An applied event with the same client event id or, if there is none, with the same sequence. */
  findRecorded({ payload, sequence }: ApplicationEvent): ApplicationEvent | undefined {
    return this.#byClientEventId.get(payload?.clientEventId) ?? this.#bySequence.get(sequence);
  }

  /**
   * Applies events in rising sequence, all later than the earlier ones, or none of them if one is malformed or has the
   * position of another event. The returned function undoes them, as long as nothing else has been applied.
   *
   * A forbidden action, such as editing another member's message, changes nothing: it must neither be shown nor block
   * the chat. Only an own event that has not been sent yet `mustFit`.
   */
  apply(events: readonly ApplicationEvent[], mustFit = false): () => void {
    const before = { rows: this.#rows, lastSequence: this.#lastSequence };
    const rows = before.rows.slice();
    const applied: ApplicationEvent[] = [];
    // Rows changed by the batch need no repair, since they were replaced only in the copy. The
    // rows past the old length are the added ones, and their ids were new, so deleting their
    // positions cannot drop an older row.
    const undo = () => {
      for (const { payload, sequence } of applied) {
        this.#byClientEventId.delete(payload.clientEventId);
        this.#bySequence.delete(sequence);
      }
      for (const { messageId } of rows.slice(before.rows.length)) this.#positions.delete(messageId);
      this.#rows = before.rows;
      this.#lastSequence = before.lastSequence;
    };
    try {
      for (const event of events) {
        // Stands outside the inner `try`, so a malformed or conflicting event ends the whole batch
        // even without `mustFit`.
        if (!this.#register(event)) continue;
        // Noted before it takes effect, so that `undo` also unregisters an event whose action is
        // refused.
        applied.push(event);
        try {
          this.#applyOne(rows, event);
        } catch (error) {
          if (mustFit) throw error;
        }
      }
    } catch (error) {
      undo();
      throw error;
    }
    this.#rows = rows;
    return undo;
  }

  /** Checks the event's form and identity; returns false for an exact repetition, which has no effect. */
  #register(event: ApplicationEvent): boolean {
    // A missing event or payload makes the first comparison below false, so the later ones don't
    // read from it.
    const payload = event?.payload;
    requireApplicationEvent(
      payload?.contentVersion === 1 &&
        isLooseId(payload.clientEventId) &&
        matches(MESSAGE_ID, payload.messageId) &&
        isLooseId(event.senderUserId) &&
        payload.chatId === this.chatId &&
        payload.senderUserId === event.senderUserId &&
        Number.isSafeInteger(event.sequence) &&
        isArchivable(payload, 0),
    );
    // Looked up before the sequence check, because an exact repetition has its own sequence
    // already taken and would otherwise be refused as a conflict.
    const repeated = this.#byClientEventId.get(payload.clientEventId);
    if (repeated) {
      requireApplicationEvent(applicationFingerprint(repeated) === applicationFingerprint(event));
      return false;
    }
    requireApplicationEvent(!this.#bySequence.has(event.sequence));
    this.#byClientEventId.set(payload.clientEventId, event);
    this.#bySequence.set(event.sequence, event);
    // Relies on the rising order that `apply` asks for; the sequence isn't compared with the
    // previous one here.
    this.#lastSequence = event.sequence;
    return true;
  }

  #applyOne(rows: HistoryMessage[], event: ApplicationEvent): void {
    const { payload } = event;
    if (payload.kind === 'message') {
      requireApplicationEvent(!this.#positions.has(payload.messageId));
      // `createRow` may throw, and it does so before the list or the positions change, so the two
      // stay in step.
      rows.push(createRow(this.chatId, event));
      this.#positions.set(payload.messageId, rows.length - 1);
      return;
    }
    const { targetMessageId, targetSequence } = payload;
    requireApplicationEvent(matches(MESSAGE_ID, targetMessageId));
    const position = this.#positions.get(targetMessageId);
    const row = position === undefined ? undefined : rows[position];
    // An action on an unknown message has no effect and isn't an error, even with `mustFit`.
    if (position === undefined || !row) return;
    requireApplicationEvent(targetSequence === row.sequence);
    // A deleted row stays as it is: later edits, reactions and pins are ignored without an error.
    // The spread makes a new object, so lists handed out earlier keep the old row.
    if (!row.deletedAt) rows[position] = { ...row, ...changesOf(row, event) };
  }
}

function createRow(chatId: string, event: ApplicationEvent): HistoryMessage {
  const { payload, senderDeviceId, senderUserId, sequence, createdAt } = event;
  const { messageId, mentions, reply, forward } = payload;
  const { textSource, contentFormat } = readText(payload);
  const attachments = validateAttachments(chatId, payload.attachments);
  // Empty text is allowed when there is an attachment; `editOf` applies the same rule with the
  // row's existing attachments.
  requireApplicationEvent(textSource || attachments.length > 0);
  if (reply != null) {
    requireApplicationEvent(matches(MESSAGE_ID, reply.messageId) && reply.quote?.id === reply.messageId);
  }
  if (forward != null) {
    requireApplicationEvent(forward.snapshot?.textSource === textSource && forward.attribution);
  }
  return {
    messageId,
    textSource,
    contentFormat,
    senderDeviceId,
    senderUserId,
    sequence,
    createdAt,
    attachments,
    mentions,
    reply,
    forward,
    ...readPreviews(payload),
    edits: [],
    editedAt: undefined,
    reactionUsers: {},
  };
}

/**
 * The result is spread over the row, so a key set to undefined clears that field, while a key left
 * out keeps its value.
 */
function changesOf(row: HistoryMessage, event: ApplicationEvent): Partial<HistoryMessage> {
  const { payload, senderUserId, createdAt } = event;
  switch (payload.kind) {
    case 'edit':
      requireApplicationEvent(senderUserId === row.senderUserId);
      return editOf(row, event);
    case 'reaction':
      return { reactionUsers: react(row.reactionUsers ?? {}, payload, senderUserId) };
    case 'pin':
      requireApplicationEvent(payload.moderation);
      // A second pin keeps the user and time of the first.
      return { pinned: row.pinned ?? { userId: senderUserId, createdAt } };
    case 'unpin':
      requireApplicationEvent(payload.moderation);
      return { pinned: undefined };
    case 'delete':
      requireApplicationEvent(senderUserId === row.senderUserId || payload.moderation);
      return {
        deletedAt: createdAt,
        textSource: '',
        attachments: [],
        reactionUsers: {},
        pinned: undefined,
        linkPreview: undefined,
        nadriLinkPreview: undefined,
      };
    default:
      throw new Error('SECURITY_APPLICATION_EVENT');
  }
}

function editOf(
  row: HistoryMessage,
  { payload, sequence, createdAt }: ApplicationEvent,
): Partial<HistoryMessage> {
  const { textSource, contentFormat } = readText(payload);
  requireApplicationEvent(textSource || row.attachments?.length);
  const isUnchanged =
    textSource === row.textSource &&
    contentFormat === row.contentFormat &&
    Boolean(payload.linkPreviewDisabled) === Boolean(row.linkPreviewDisabled);
  // Without a change there is no new entry in `edits` and no new `editedAt`. Differing previews
  // alone don't count as a change.
  if (isUnchanged) return {};
  // Pairs the old text with the new edit's sequence: if an edit at sequence 7 turns "a" into "b",
  // the entry holds "a" and 7.
  const replaced = { textSource: row.textSource, contentFormat: row.contentFormat, sequence };
  return {
    textSource,
    contentFormat,
    edits: [...(row.edits ?? []), replaced],
    editedAt: createdAt,
    ...readPreviews(payload),
  };
}

function readText({ textSource, contentFormat }: ApplicationPayload): {
  textSource: string;
  contentFormat: ContentFormat;
} {
  requireApplicationEvent(
    typeof textSource === 'string' && (contentFormat === 'plain' || contentFormat === 'markdown'),
  );
  return { textSource, contentFormat };
}

/**
 * Returns all three keys even when they are undefined, so an edit that disables previews also
 * clears those of the earlier text.
 */
function readPreviews(payload: ApplicationPayload) {
  const linkPreviewDisabled = Boolean(payload.linkPreviewDisabled);
  return {
    linkPreviewDisabled,
    linkPreview: linkPreviewDisabled ? undefined : validatePreview(payload.linkPreview),
    nadriLinkPreview: linkPreviewDisabled ? undefined : validateNadriPreview(payload.nadriLinkPreview),
  };
}

function react(
  reactionUsers: Record<string, string[]>,
  { emoji, operation }: ApplicationPayload,
  userId: string,
): Record<string, string[]> {
  requireApplicationEvent(
    typeof emoji === 'string' && emoji.length <= MAX_EMOJI_LENGTH && ONE_EMOJI.test(emoji),
  );
  requireApplicationEvent(operation === 'toggle' || operation === 'remove');
  const users = new Set(reactionUsers[emoji]);
  // `delete` tells whether the user was there. With users a and b, a toggle by a leaves b, and
  // another brings a back; a removal by an absent user changes nothing.
  if (!users.delete(userId) && operation === 'toggle') users.add(userId);
  return { ...reactionUsers, [emoji]: [...users].sort() };
}

/** A payload that doesn't fit into an archive would make every later backup and device transfer of the account fail. */
function isArchivable(value: unknown, depth: number): boolean {
  // JSON has no form for NaN or the infinities, so they are refused at any depth.
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value !== 'object' || value === null) return true;
  // The payload itself has depth 0, so objects and lists are accepted down to depth 55. A plain
  // value at depth 56 still passes, because it returns before this check. The limit also ends the
  // descent into a value that contains itself.
  if (depth >= MAX_PAYLOAD_DEPTH) return false;
  if (Array.isArray(value)) return value.every((item) => isArchivable(item, depth + 1));
  return Object.entries(value).every(
    ([name, member]) => isArchivableName(name) && isArchivable(member, depth + 1),
  );
}
