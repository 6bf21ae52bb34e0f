import type { SharedContentCategory } from '@nadri/shared/chat/message-content';
import { validateAttachments } from '@nadri/shared/e2ee/attachment-envelope';
import type { DeferredContext, DeferredEnvelope } from '@nadri/shared/e2ee/deferred-history';
import { isGroupChangeRefused, isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import type { StoreResult } from '@nadri/shared/e2ee/store/store-operations';
import { groupSharedMedia, type LocalMessage, type SharedContentItem } from '../content/local-content';
import { readEncryptedAttachment } from '../content/register-encrypted-attachment';
import type { Attachments } from './attachments';
import { type ChatCryptoState, type CryptoEvent, chatPath, memberDevices } from './chat-records';
import type { DeviceLink } from './device-link';
import { isGroupWaiting, isIdentityChanged } from './groups/conflicts';
import type { GroupLog } from './groups/group-log';
import { isOverSoon } from './queues';
import { errorText, isCryptoNetworkError } from './transport-errors';

export interface ReadableMessage extends HistoryMessage {
  senderUserId: string;
}

/** Marked as pending when this device can't catch up with the chat for now; `failure` is for its user to know. */
export type ChatHistory = ReadableMessage[] & { pendingMaterial?: true; failure?: unknown };

/**
 * What a caller has read of one chat. Passed to each reading, it makes the store give only what has changed; rows that
 * did not change stay the same objects.
 */
export interface KnownHistory {
  revision: string | null;
  rows: ChatHistory;
  /** When the first message was sent that will be shown once the user believes its sender's new keys. */
  withheldSince?: string;
}

type Alive = () => boolean;

interface DeferredItem {
  context: DeferredContext;
  envelope: DeferredEnvelope;
  event: CryptoEvent;
}

const MAX_DEFERRED_PAGES = 10_000;

const always: Alive = () => true;

/** Until the account's first device is registered, its store accepts nobody else. */
const BEING_REGISTERED = ['SECURITY_OWN_GENESIS_CHANGED', 'SECURITY_BOOTSTRAP_PENDING'];

const NOT_ADMITTED = new Set(['SECURITY_BOOTSTRAP_PENDING', 'SECURITY_TRANSFER_CONFIRMATION_REQUIRED']);

/** Reads what this device has of its chats. Nobody else keeps their history. */
export class History {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly attachments: Attachments,
  ) {}

  async localHistory(chatId: string, known?: KnownHistory): Promise<ChatHistory> {
    if (known) return this.readChanges(chatId, known);
    const { messages } = await this.link.store.get_history({ chatId });
    return readable(chatId, messages, ({ senderUserId }) => senderUserId);
  }

  /** The newest messages alone, which are there long before the whole of a long history. */
  async recentHistory(chatId: string, last: number, known?: KnownHistory): Promise<ChatHistory> {
    const { messages, withheldSince } = await this.link.store.get_history({ chatId, last });
    if (known) known.withheldSince = this.awaitedSince(chatId, withheldSince);
    return readable(chatId, messages, ({ senderUserId }) => senderUserId);
  }

  private async readChanges(chatId: string, known: KnownHistory): Promise<ChatHistory> {
    const since = known.revision;
    const answer = await this.link.store.get_history({ chatId, since });
    // Another reading was faster, and these changes do not fit what it left.
    if (known.revision !== since) return this.readChanges(chatId, known);
    const { revision, length, changed } = answer;
    if (changed.length > 0 || length !== known.rows.length) {
      const rows = known.rows.slice(0, length);
      const added = readable(
        chatId,
        changed.map(({ row }) => row),
        ({ senderUserId }) => senderUserId,
      );
      for (const [place, { index }] of changed.entries()) rows[index] = added[place]!;
      known.rows = rows;
    }
    known.revision = revision;
    known.withheldSince = this.awaitedSince(chatId, answer.withheldSince);
    return known.rows;
  }

  /** Who has left takes what is withheld along: nobody is asked about their keys any more. */
  private awaitedSince(chatId: string, withheldSince: string | undefined): string | undefined {
    const { coordination, userId } = this.link;
    return coordination.decidedChats.has(`${userId}:${chatId}`) ? undefined : withheldSince;
  }

  private async localPending(chatId: string, known?: KnownHistory, failure?: unknown): Promise<ChatHistory> {
    const rows = await this.localHistory(chatId, known);
    return Object.assign(rows.slice(), { pendingMaterial: true, failure } as const);
  }

  /** Each chat's last message that is not deleted; chats whose history can't be trusted are left out. */
  async localPreviews(chatIds: readonly string[]): Promise<Record<string, HistoryMessage | null>> {
    const { previews } = await this.link.store.get_history({ previewChatIds: chatIds });
    if (previews) return previews;
    const found: Record<string, HistoryMessage | null> = {};
    for (const chatId of chatIds) {
      const history = await this.localHistory(chatId).catch(() => undefined);
      if (history) found[chatId] = history.findLast(({ deletedAt }) => !deletedAt) ?? null;
    }
    return found;
  }

  /** Catches up with a chat that nobody is reading. Gives its last message that is not deleted. */
  async latestMessage(chatId: string): Promise<HistoryMessage | null> {
    if (this.link.services.isOnline()) {
      const { groupId } = await this.log.groups.localCheckpoint(chatId);
      await (groupId ? this.log.receiving.sync(chatId) : this.history(chatId));
    }
    return (await this.localPreviews([chatId]))[chatId] ?? null;
  }

  /** The quick reload of a chat that was loaded before. */
  async incrementalHistory(chatId: string, known?: KnownHistory): Promise<ChatHistory> {
    if (!this.link.services.isOnline()) return this.localPending(chatId, known);
    if (!(await this.log.groups.localCheckpoint(chatId)).groupId) return this.history(chatId, always, known);
    try {
      await this.log.receiving.sync(chatId);
      return await this.localHistory(chatId, known);
    } catch (error) {
      if (isGroupWaiting(error)) return this.history(chatId, always, known);
      if (await this.isDeliveryInterrupted(chatId, error)) return this.localPending(chatId, known);
      throw error;
    }
  }

  /** `alive` returns whether anybody still waits for the result. */
  async history(chatId: string, alive: Alive = always, known?: KnownHistory): Promise<ChatHistory> {
    const read = () =>
      this.link.withinSnapshot(async () => {
        await this.importDeferredHistory(chatId, alive);
        return this.onlineHistory(chatId, alive, known);
      });
    try {
      return await read().catch(async (error) => {
        if (!BEING_REGISTERED.includes(errorText(error))) throw error;
        await this.log.rosters.registerFirstDevice();
        return read();
      });
    } catch (error) {
      if (isGroupMaterialPending(error) || (await this.isDeliveryInterrupted(chatId, error))) {
        return this.localPending(chatId, known, isGroupChangeRefused(error) ? error : undefined);
      }
      throw error;
    }
  }

  /** A failure of the network in the middle of a send or commit, which will go on by itself. */
  private async isDeliveryInterrupted(chatId: string, error: unknown): Promise<boolean> {
    if (!isCryptoNetworkError(error) || errorText(error).includes('SECURITY_')) return false;
    const { store } = this.link;
    const { chatIds } = await store.set_aside_chats();
    return (
      chatIds.includes(chatId) ||
      !!(await store.pending_send()).pending ||
      !!(await store.pending_commit()).pending
    );
  }

  /** Takes over what was written for this device before it was let into the group. */
  async importDeferredHistory(chatId: string, alive: Alive = always): Promise<void> {
    if (!alive() || !this.link.services.isOnline()) return;
    this.log.groups.askAhead(chatId);
    const state = await this.log.groups.groupState(chatId);
    if (state?.membershipPolicy !== DEFERRED_HISTORY_POLICY) return;
    try {
      await this.importDeferredPages(chatId, state, alive);
    } catch (error) {
      // The history on this device can still be read, and is shown with a warning.
      if (!isIdentityChanged(error)) throw error;
    }
  }

  private async importDeferredPages(chatId: string, state: ChatCryptoState, alive: Alive): Promise<void> {
    const { rosters, undecided } = await this.log.rosters.groupDevices(chatId);
    const { groupId, generation } = state;
    const path = `${chatPath(chatId)}/deferred-history`;
    for (let page = 0; page < MAX_DEFERRED_PAGES && alive(); page++) {
      let cursor: number = (await this.link.store.deferred_cursor({ chatId, groupId, generation })).sequence;
      const items = await this.link.signedRequest<DeferredItem[]>('GET', `${path}?afterSequence=${cursor}`);
      if (!items.length) break;
      this.link.forgetAnswers();
      const current = await this.log.groups.requireGroupState(chatId);
      for (const item of items) {
        if (!alive()) return;
        if (item.context.sequence <= cursor) throw new Error('SECURITY_DEFERRED_CURSOR');
        const { context, envelope, event } = item;
        const isSenderUndecided = undecided.has(context.senderDeviceId);
        const copy = { context, envelope, event, skipInvalid: true, isSenderUndecided };
        // Hundreds of participants who have nothing to do with it would take longer than the copy itself.
        const concerned = [this.link.userId, context.senderUserId, current.membershipPolicyProof?.userId];
        const theirs = rosters.filter(({ userId }) => concerned.includes(userId));
        await this.link.store.deferred_import({ ...copy, chatId, state: current, rosters: theirs });
        cursor = context.sequence;
        this.log.receiving.received++;
      }
    }
    if (alive()) await this.acknowledgeDeferredHistory(chatId, state);
  }

  private async acknowledgeDeferredHistory(
    chatId: string,
    { groupId, generation }: Pick<ChatCryptoState, 'groupId' | 'generation'>,
  ): Promise<void> {
    const { pending } = await this.link.store.deferred_ack_pending({ chatId, groupId, generation });
    if (!pending) return;
    await this.link.signedRequest('POST', `${chatPath(chatId)}/deferred-history/ack`, pending);
    await this.link.store.deferred_ack({ chatId, ...pending });
  }

  private async onlineHistory(chatId: string, alive: Alive, known?: KnownHistory): Promise<ChatHistory> {
    if (!this.link.services.isOnline()) return this.localPending(chatId, known);
    if ((await this.log.rosters.hasChangedContact(chatId, alive)) || !alive()) {
      return this.localPending(chatId, known);
    }
    const failure = await this.resumeUpload(chatId);
    this.attachments.finishInterruptedUpload();
    await this.log.commits.deliverPendingCommit(chatId);
    await this.log.delivery.retryPendingSend(chatId);
    if (!alive()) return this.localPending(chatId, known);
    const [local, state, me] = await Promise.all([
      this.log.groups.localCheckpoint(chatId),
      this.log.groups.groupState(chatId),
      this.link.identity(),
    ]);
    if (!alive()) return this.localPending(chatId, known);

    const isMember = memberDevices(state).has(me.id);
    const isCurrent = local.groupId && local.epoch === state?.epoch && !state.rekeyRequired && isMember;
    if (!isCurrent) await this.log.welcomes.joinWelcomes(chatId);
    if (!isMember || state?.rekeyRequired) {
      const { present, ready } = await this.log.policy.membershipDifference(chatId);
      if (!present.has(me.id)) return this.outsiderHistory(chatId);
      if (!ready) await this.log.membership.reconcileMembership(chatId);
    }
    // Others who wait for it, too, know of something newer.
    this.link.forgetAnswers();
    await this.log.receiving.sync(chatId);
    const rows = await this.localHistory(chatId, known);
    return failure ? Object.assign(rows.slice(), { failure }) : rows;
  }

  /**
   * Files may take minutes: after a moment the user reads on what others have written. Returns what is wrong with them, unless
   * that may pass.
   */
  private async resumeUpload(chatId: string): Promise<unknown> {
    let failure: unknown;
    const upload = this.attachments.resumeAttachmentUpload(chatId).catch((error) => {
      if (!isGroupMaterialPending(error) && !isCryptoNetworkError(error)) failure = error;
    });
    await isOverSoon(upload);
    return failure;
  }

  /**
   * A user who is no longer in the group keeps what was received before. A device that nobody has let in yet, and for
   * which no copies are made, has nothing: what was written meanwhile must not count as read.
   */
  private async outsiderHistory(chatId: string): Promise<ChatHistory> {
    const { rosters } = await this.log.rosters.groupDevices(chatId);
    const owners = new Map(rosters.flatMap(({ userId, devices }) => devices.map(({ id }) => [id, userId])));
    const { messages } = await this.link.store.get_history({ chatId });
    const { id: ownId } = await this.link.identity();
    const hasCopies = async () =>
      !!(await this.log.groups.groupState(chatId))?.deferredHistoryDeviceIds?.includes(ownId);
    if (messages.length === 0 && !(await hasCopies())) return this.localPending(chatId);
    return readable(chatId, messages, ({ senderDeviceId }) => owners.get(senderDeviceId));
  }

  async localContent(chatId: string): Promise<LocalMessage[]> {
    const history = await this.localHistory(chatId);
    return history.map(({ messageId, textSource, senderUserId, createdAt, deletedAt, attachments }) => ({
      id: messageId,
      text: textSource,
      senderId: senderUserId,
      createdAt,
      isDeleted: !!deletedAt,
      attachments: attachments?.map((envelope) =>
        readEncryptedAttachment(chatId, envelope, this.link.baseUrl),
      ),
    }));
  }

  async sharedLocal(chatId: string, category: SharedContentCategory): Promise<SharedContentItem[]> {
    return groupSharedMedia(await this.localContent(chatId), category);
  }

  /** Those of the chats that this device knows as protected. The service has no say in it. */
  async protectedAmong(chatIds: readonly string[]): Promise<string[]> {
    await this.link.identity();
    try {
      return (await this.link.store.protected_chats({ chatIds })).chatIds;
    } catch (error) {
      // A device that is not admitted yet has no groups.
      if (NOT_ADMITTED.has(errorText(error))) return [];
      throw error;
    }
  }

  /** With whom the chats are, whomever the service names for each; null for a group. */
  checkPartners(told: Readonly<Record<string, string | null>>): Promise<StoreResult<'chat_partners'>> {
    return this.link.store.chat_partners({ told });
  }
}

function readable(
  chatId: string,
  messages: readonly HistoryMessage[],
  senderOf: (message: HistoryMessage) => string | undefined,
): ChatHistory {
  return messages.map((message) => {
    const senderUserId = senderOf(message);
    if (!senderUserId) throw new Error('SECURITY_UNTRUSTED_SENDER');
    return { ...message, senderUserId, attachments: validateAttachments(chatId, message.attachments) };
  });
}
