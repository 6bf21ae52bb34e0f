/*
 * Carries a chat message from its text to delivery. Sending first settles whether this device may
 * and can encrypt for the chat, then catches up with the group's events, reconciles its members,
 * and only then builds the payload and hands it to delivery. The order matters, since each step
 * relies on the group state that the earlier ones left behind. The message id ties repeated
 * attempts together: one that is already stored is returned instead of being sent again. Where the
 * chat isn't ready, the caller gets a ChatWaitingError that names what it waits for.
 */
import { type AttachmentEnvelope, validateAttachments } from '@nadri/shared/e2ee/attachment-envelope';
import { startCryptoTimer, withCryptoTiming } from '@nadri/shared/e2ee/crypto-diagnostics';
import {
  ChatWaitingError,
  existingChatKeyWaiting,
  existingChatPeerWaiting,
  groupRekeyWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import type { ApplicationPayload, ContentFormat } from '@nadri/shared/e2ee/history-types';
import { fetchLocalLinkPreview } from '@nadri/shared/e2ee/link-preview';
import { fetchNadriPreview } from '@nadri/shared/e2ee/nadri-link-preview';
import { parsePublicInviteLink } from '@nadri/shared/links/public-invite';
import { firstPreviewUrl } from '../../content/first-preview-url';
import { chatPath, memberDevices } from '../chat-records';
import type { DeviceLink } from '../device-link';
import { errorText } from '../transport-errors';
import { cancelledText, isStuck } from './conflicts';
import type { Delivery } from './delivery';
import type { GroupPolicy } from './group-policy';
import type { Groups } from './groups';
import type { KeyPackages } from './key-packages';
import type { Membership } from './membership';
import type { Receiving } from './receiving';
import type { Rosters } from './rosters';
import type { DraftVersion } from './self-delivery';
import type { Welcomes } from './welcomes';

/** What accompanies a message's text: mentions, reply, forward and link previews. */
export type MessageData = Record<string, unknown>;

/** What a message has beside its text. Whoever repeats one passes the same ids. */
export interface MessageDetails {
  contentFormat?: ContentFormat | undefined;
  /**
   * Without one, a random id is made for each attempt, so only a caller that passes its own id can
   * have a repeat recognised by it.
   */
  messageId?: string | undefined;
  draftVersion?: DraftVersion | undefined;
  /**
   * Spread into the payload first, so a key such as chatId or textSource in here can't replace the
   * real one.
   */
  messageData?: MessageData | undefined;
  /** Asked right before the message is encrypted: the user may have deleted it since. */
  isWanted?: (() => Promise<boolean>) | undefined;
}

export interface SendDetails extends MessageDetails {
  attachments?: AttachmentEnvelope[];
  clientEventId?: string | undefined;
  /** For whom alone it was written, in a chat of two. */
  partnerId?: string | undefined;
}

/** The message's event was taken back: the message can go out only under a new event id. */
export const isGivenUp = (error: unknown): boolean =>
  [cancelledText, 'SEND_CANCELLED'].some((text) => errorText(error).includes(text));

/** Sends messages, whatever their chat needs before. */
export class Sending {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly rosters: Rosters,
    private readonly keyPackages: KeyPackages,
    private readonly policy: GroupPolicy,
    private readonly welcomes: Welcomes,
    private readonly receiving: Receiving,
    private readonly delivery: Delivery,
    private readonly membership: Membership,
  ) {}

  /** Resolves with the message's id once the service has taken it. */
  send(chatId: string, textSource: string, details: SendDetails = {}): Promise<string> {
    return this.link.withMetadataSnapshot(() => this.sendWithMetadata(chatId, textSource, details));
  }

  /** For a step that has just asked who may read the chat. */
  async sendWithMetadata(
    chatId: string,
    textSource: string,
    { contentFormat = 'plain', attachments = [], draftVersion, partnerId, ...given }: SendDetails,
  ): Promise<string> {
    if (partnerId) await this.rosters.keepForPartner(chatId, partnerId);
    const { messageId: givenId } = given;
    validateAttachments(chatId, attachments);
    const ids = { chatId, messageId: givenId };
    const checks = await Promise.allSettled([
      withCryptoTiming('send.contacts', ids, () => this.rosters.assertContactSend(chatId)),
      withCryptoTiming('send.prepare-chat', ids, () => this.prepareChatSend(chatId)),
    ]);
    // Both checks have finished by now, so neither is still running when the error is thrown. If
    // both failed, the contact error is the one reported, because it comes first in the list.
    for (const check of checks) if (check.status === 'rejected') throw check.reason;

    const earlier = (await this.delivery.pendingSend(chatId)) ?? (await this.delivery.overtakenSend(chatId));
    // The shortcut is open only when no earlier message of this chat is pending or overtaken;
    // otherwise the full sync runs, which may settle that message.
    if (!earlier && (await this.currentSendHead(chatId))) {
      startCryptoTimer('send.sync.head-current', ids)();
    } else {
      await withCryptoTiming('send.sync', ids, () => this.receiving.sync(chatId));
      await this.regroupForOvertaken(chatId);
      // Regrouping didn't free this very message, so it goes on waiting under its id instead of
      // being encrypted a second time.
      if (givenId && (await this.delivery.isOvertaken(chatId, givenId)))
        throw new ChatWaitingError(groupRekeyWaiting);
    }
    const isRegrouped = await withCryptoTiming('send.membership', ids, () =>
      this.membership.reconcileMembership(chatId),
    );
    // A true result means the group has changed, so its events are taken in before stored messages
    // are looked up and anything is encrypted.
    if (isRegrouped) await this.receiving.sync(chatId);

    if (givenId && (await this.delivery.storedMessage(chatId, givenId))) return givenId;
    // Recognises a repeat made without an id. If "hello" was pending and is stored by now, sending
    // "hello" again in the same format returns the earlier id, while "hello!" goes on as a new
    // message. Only text and format are compared, so a message with attachments doesn't qualify.
    if (earlier && (!givenId || givenId === earlier.messageId) && !attachments.length) {
      const sent = await this.delivery.storedMessage(chatId, earlier.messageId);
      if (sent?.textSource === textSource && sent.contentFormat === contentFormat) return sent.messageId;
    }
    await this.policy.assertReaders(chatId);
    await withCryptoTiming('send.rotation', ids, () => this.membership.routineUpdate(chatId));

    const payload: ApplicationPayload = {
      ...(await this.previewData(textSource, contentFormat, given.messageData)),
      chatId,
      senderUserId: this.link.userId,
      contentVersion: 1,
      kind: 'message',
      messageId: givenId ?? crypto.randomUUID(),
      clientEventId: given.clientEventId ?? crypto.randomUUID(),
      textSource,
      contentFormat,
      ...(attachments.length && { attachments }),
      ...(draftVersion && { draftVersion }),
    };
    const { messageId } = payload;
    try {
      await this.delivery.prepareAndDeliver(chatId, payload, messageId, given.isWanted);
    } catch (error) {
      // Only a message overtaken by a change of members gets a second chance here. If regrouping
      // leaves it stored, the send counts as done; otherwise the first error is thrown, unless
      // regrouping fails with its own.
      if (!(await this.delivery.isOvertaken(chatId, messageId))) throw error;
      await this.regroupForOvertaken(chatId);
      if (!(await this.delivery.storedMessage(chatId, messageId))) throw error;
    }
    return messageId;
  }

  /** A message waits when the members have changed while it was sent. Its group may have nobody else to settle that. */
  async regroupForOvertaken(chatId: string): Promise<void> {
    const overtaken = await this.delivery.overtakenSend(chatId);
    if (!overtaken) return;
    try {
      if (await this.membership.reconcileMembership(chatId)) await this.receiving.sync(chatId);
    } catch (error) {
      // A stuck group would hold this message, and with it the chat, so the message is taken back.
      // The error is still thrown, as the regrouping itself failed.
      if (isStuck(error)) await this.delivery.takeBackOvertaken(chatId, overtaken.messageId);
      throw error;
    }
    // Nothing else of the chat goes out before it.
    if (await this.delivery.overtakenSend(chatId)) await this.policy.assertReaders(chatId);
  }

  /** Whether the group needs no catching up but for messages, by what this operation has read already. */
  private async currentSendHead(chatId: string): Promise<boolean> {
    const state = await this.groups.knownState(chatId);
    if (!state) return false;
    const [local, { pending: send }, { pending: commit }, { chatIds }] = await Promise.all([
      this.groups.localCheckpoint(chatId),
      this.link.store.pending_send(),
      this.link.store.pending_commit(),
      this.link.store.set_aside_chats(),
    ]);
    // Any doubt leads to the full sync. A pending send or commit counts whichever chat it belongs
    // to, and a rekeyRequired that is missing counts like true. With a local epoch of 7 and a
    // known epoch of 8, the answer is false.
    if (
      chatIds.includes(chatId) ||
      !local.groupId ||
      send ||
      commit ||
      local.rotationRequired ||
      state.rekeyRequired !== false ||
      !Number.isSafeInteger(state.sequence) ||
      state.epoch !== local.epoch
    ) {
      return false;
    }
    await this.rosters.groupDevices(chatId);
    // With both sequences at 40 there is nothing to fetch. If the group is at 43, the events after
    // 40 are requested, and takeNews decides whether they are enough.
    if (state.sequence <= local.sequence) return true;
    return this.receiving.takeNews(chatId, await this.groups.groupEvents(chatId, local.sequence));
  }

  /** Returns once this device can encrypt for the chat; otherwise fails with what it waits for. */
  async prepareChatSend(chatId: string): Promise<void> {
    await this.welcomes.ensureCurrentAdmission(chatId);
    const local = await this.groups.localCheckpoint(chatId);
    if (local.groupId) {
      const [state, me] = await Promise.all([this.groups.groupState(chatId), this.link.identity()]);
      const isCurrent = state?.epoch === local.epoch && state.rekeyRequired === false;
      // A group that is behind or needs a rekey doesn't fail here: after the welcomes are tried,
      // having any local group is enough, and the sync in sendWithMetadata does the catching up.
      if (isCurrent && memberDevices(state).has(me.id)) return;
    }
    await this.welcomes.joinWelcomes(chatId);
    if ((await this.groups.localCheckpoint(chatId)).groupId) return;
    // Members need a key package of this device to add it, so one is ensured before they are asked
    // to let it in again.
    await this.keyPackages.ensureKeyPackage();
    const { present, needsPeerAdmission } = await this.policy.membershipDifference(chatId);
    const me = await this.link.identity();
    if (present.has(me.id)) await this.link.signedRequest('POST', `${chatPath(chatId)}/rejoin`, {});
    await this.policy.completeRosters(chatId);
    throw new ChatWaitingError(needsPeerAdmission ? existingChatPeerWaiting : existingChatKeyWaiting);
  }

  /** Settles the link previews, which only the sender ever fetches. */
  async previewData(
    textSource: string,
    contentFormat: ContentFormat,
    data: MessageData = {},
  ): Promise<MessageData> {
    // Clears both previews even if the data already carries them.
    if (data['linkPreviewDisabled']) return { ...data, linkPreview: null, nadriLinkPreview: null };
    const url = firstPreviewUrl(textSource, contentFormat);
    if (url && parsePublicInviteLink(url)) {
      // Presence of the key decides, not its value: a preview stored as null is kept and not
      // fetched again.
      const nadriLinkPreview =
        'nadriLinkPreview' in data
          ? data['nadriLinkPreview']
          : await fetchNadriPreview(url, this.link.baseUrl);
      return { ...data, linkPreview: null, nadriLinkPreview };
    }
    if ('linkPreview' in data) return data;
    const { runtime } = this.link;
    const fetcher =
      runtime.fetchPreviewResource &&
      (async (address: string, image: boolean) =>
        (await runtime.fetchPreviewResource?.(address, image)) ?? null);
    return {
      ...data,
      linkPreview: url ? await fetchLocalLinkPreview(url, fetcher, this.link.baseUrl) : null,
    };
  }
}
