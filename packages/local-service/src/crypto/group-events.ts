/*
 * Decides whether a posted event enters the log of its group, and carries out what follows from
 * it. GroupEvents.post does this in one database.write: it answers repeats, compares the expected
 * position with the stored one and passes the event on. A commit changes the members and raises
 * the epoch by one; an application event leaves the epoch as it is and, in a chat, also updates
 * timeline, drafts and deferred copies. Both add one row and advance the sequence by one, so of
 * two events made for the same position only the first gets in.
 */
import {
  type DeferredContext,
  type DeferredEnvelope,
  deferredAuthorCredentials,
  deferredEnvelopeText,
} from '@nadri/shared/e2ee/deferred-history';
import type { ChatRow } from '../chats/chat-directory';
import { badRequest, conflict } from '../core/http-error';
import type { Service } from '../service';
import type { ChatStates } from './chat-state';
import type { DeferredHistory } from './deferred-history';
import type { EncryptedObjects } from './encrypted-objects';
import type { PostedApplication, PostedCommit, Routing } from './event-input';
import { acceptance, type EventLog } from './event-log';
import { type Group, type Groups, policyOf } from './groups';
import type { KeyPackages } from './key-packages';
import { type Device, historyCertificate, type Rosters } from './rosters';
import { isSignedWith, sha256 } from './signatures';
import type { Welcomes } from './welcomes';

const groupChanged = () => conflict('Group state changed');

/**
 * The order of events in each group. An event prepared for an outdated state is refused with 409; the client catches up
 * and prepares it again. A commit is never refused in another way, since its sender's account waits for it.
 */
export class GroupEvents {
  constructor(
    private readonly service: Service,
    private readonly rosters: Rosters,
    private readonly groups: Groups,
    private readonly states: ChatStates,
    private readonly log: EventLog,
    private readonly keyPackages: KeyPackages,
    private readonly welcomes: Welcomes,
    private readonly objects: EncryptedObjects,
    private readonly deferred: DeferredHistory,
  ) {}

  post(groupKey: string, sender: Device, event: PostedCommit | PostedApplication) {
    return this.service.database.write(() => {
      const { clientEventId } = event;
      // Comes first, so that an event cancelled before its arrival is never stored.
      if (this.log.isCancelled(groupKey, sender.id, clientEventId)) throw conflict('SEND_CANCELLED');
      const known = this.log.byClientEventId(groupKey, clientEventId);
      // Has to precede the position check: an accepted event has itself moved the group on, so its
      // repeat would look outdated. A repeat from the same device with equal kind and bytes gets
      // the stored acceptance and changes nothing.
      if (known) {
        const isRepeat =
          known.senderDeviceId === sender.id && known.kind === event.kind && known.bytes === event.bytes;
        if (!isRepeat) throw conflict('Event ID reused with different bytes');
        return acceptance(known);
      }
      const group = this.groups.find(groupKey);
      // With the group at sequence 41 and epoch 3, an event made for 41 and 3 is stored as 42. A
      // second one made for 41 then gets a conflict.
      const isCurrent = group?.sequence === event.expectedSequence && group.epoch === event.expectedEpoch;
      if (!group || !isCurrent || !this.groups.member(groupKey, sender.id)) throw groupChanged();

      if (event.kind === 'commit') this.#commit(group, sender, event);
      else this.#append(group, sender, event);
      // The own devices' group has no chat, so nothing is announced for it.
      if (group.chatId !== null) {
        // Counts from the group as it was read before the event, which is why the new event's
        // number is one higher.
        const sequence = group.sequence + 1;
        this.service.chats.announce(group.chatId, 'mls:event', { chatId: group.chatId, sequence });
      }
      return acceptance(this.log.byClientEventId(groupKey, clientEventId)!);
    });
  }

  /**
   * Checks the roster versions, changes the membership according to the action and then logs the
   * commit. The checks in the methods it calls throw groupChanged and not badRequest, which keeps
   * the promise about commits given above the class.
   */
  #commit(group: Group, sender: Device, commit: PostedCommit): void {
    const versions = this.groups.rosterVersions(group.key);
    const expected = commit.expectedRosterVersions;
    // Equal counts together with equal values rule out missing and surplus users: { a: 3 } doesn't
    // match { a: 3, b: 1 }, nor does { a: 2, b: 1 }.
    const isCurrent =
      Object.keys(expected).length === Object.keys(versions).length &&
      Object.entries(versions).every(([userId, version]) => expected[userId] === version);
    if (!isCurrent) throw groupChanged();

    const sequence = group.sequence + 1;
    // Without a target the commit concerns the sender's own leaf.
    const targetId = commit.targetDeviceId ?? sender.id;
    const isAdmission = commit.membershipAction === 'add' || commit.membershipAction === 'refresh';
    if (isAdmission) this.#admit(group, sender, commit, targetId, sequence);
    else if (commit.membershipAction === 'update') this.#updateLeaf(group, sender, targetId);
    else this.#takeOut(group, commit, targetId);

    this.log.add(group.key, sender, {
      kind: 'commit',
      sequence,
      generation: group.generation,
      epoch: group.epoch + 1,
      bytes: commit.bytes,
      clientEventId: commit.clientEventId,
      createdAt: this.service.clock(),
      ...(isAdmission && { admittedDeviceId: targetId }),
    });
    this.groups.advance(group.key, sequence, group.epoch + 1);
  }

  /**
   * Puts a device into the group, or renews one that is already in it. Both need a key package
   * that this sender claimed for this target and group, and an active target device whose user is
   * a reader of the group.
   */
  #admit(group: Group, sender: Device, commit: PostedCommit, targetId: string, sequence: number): void {
    const { membershipAction, keyPackageId = '', refreshWelcomeId } = commit;
    const target = this.rosters.device(targetId);
    const member = this.groups.member(group.key, targetId);
    const keyPackage = this.keyPackages.findClaimed(keyPackageId, group.key, sender.id, targetId);
    const isEntitled = target?.status === 'active' && this.groups.readers(group.key).includes(target.userId);
    if (!keyPackage || !isEntitled || !target) throw groupChanged();
    if (membershipAction === 'add') {
      if (member) throw groupChanged();
    } else {
      // A refresh has to be due: either the target asked for it through the named welcome, or, if
      // none is named, its leaf has expired.
      const isDue = refreshWelcomeId
        ? this.welcomes.isRequested(group.key, targetId, refreshWelcomeId)
        : member && this.states.hasExpiredLeaf(member);
      if (!member || !isDue) throw groupChanged();
    }
    // Earlier welcomes of the device are withdrawn, since the new admission replaces them.
    this.welcomes.withdraw(group.key, targetId);
    // The package is marked with the sequence of this commit, which is also the member's
    // admissionSequence.
    this.keyPackages.markUsed(keyPackage.id, sequence);
    this.groups.putMember(group.key, {
      deviceId: targetId,
      userId: target.userId,
      publicKey: keyPackage.publicKey,
      admissionSequence: sequence,
      leafExpiresAt: keyPackage.expiresAt,
    });
  }

  /**
   * A device can only update its own leaf. Its admissionSequence is kept, the key is replaced by
   * the device's present one, and the expiry taken from a key package is cleared.
   */
  #updateLeaf(group: Group, sender: Device, targetId: string): void {
    const member = this.groups.member(group.key, sender.id);
    if (!member || targetId !== sender.id) throw groupChanged();
    this.groups.putMember(group.key, { ...member, publicKey: sender.publicKey, leafExpiresAt: null });
  }

  /**
   * Handles "remove" and "suspend", the actions that #commit hasn't sent elsewhere.
   */
  #takeOut(group: Group, { membershipAction }: PostedCommit, targetId: string): void {
    const member = this.groups.member(group.key, targetId);
    if (!member) throw groupChanged();
    const isEntitled =
      this.rosters.device(targetId)?.status === 'active' &&
      this.groups.readers(group.key).includes(member.userId);
    // A removal is only for devices that have lost their right to be inside, because they are no
    // longer active or their user is no longer a reader. A suspension needs a group with a policy
    // and a target that can't be joined now, has an expired leaf and leaves another member of the
    // same owner behind.
    const isAllowed =
      membershipAction === 'remove'
        ? !isEntitled
        : policyOf(group) !== undefined &&
          !this.states.joinableDevices(group.key).has(targetId) &&
          this.states.hasExpiredLeaf(member) &&
          this.states.hasOtherMemberOfOwner(group.key, member);
    if (!isAllowed) throw groupChanged();
    this.groups.removeMember(group.key, targetId);
    this.welcomes.withdraw(group.key, targetId);
  }

  #append(group: Group, sender: Device, event: PostedApplication): void {
    // After a change that demands a rekey, application events have to wait; commits don't pass
    // through here and can still go in.
    if (this.groups.needsRekey(group.key)) throw groupChanged();
    const { service } = this;
    const { routing, bytes, clientEventId } = event;
    const sequence = group.sequence + 1;
    const chat = group.chatId === null ? undefined : service.chats.find(group.chatId);
    if (chat && routing) {
      // Has to run before the event is logged, or the search for a reused message id would find
      // the new message itself.
      this.#requireRoutingFits(chat, sender, routing);
      this.#requirePermission(chat, sender, routing);
      this.#keepDeferredCopies(chat, group, sender, event, routing.deferredEnvelopes);
      this.objects.bind(chat.id, sender, routing.attachmentObjectIds, sequence);
    }
    const isMessage = routing !== undefined && (routing.applicationKind ?? 'message') === 'message';
    // The timeline sets the time of a message, and the log stores the same value. Other kinds, and
    // events of the own devices' group, take the clock.
    const createdAt =
      chat && isMessage
        ? service.timeline.append(chat.id, {
            id: routing.messageId ?? clientEventId,
            kind: 'message',
            authorId: sender.userId,
            counts: true,
          })
        : service.clock();
    this.log.add(group.key, sender, {
      kind: 'application',
      sequence,
      generation: group.generation,
      epoch: group.epoch,
      bytes,
      clientEventId,
      createdAt,
      routing,
    });
    // Only the sequence moves; the epoch changes with commits alone.
    this.groups.advance(group.key, sequence, group.epoch);
    if (!chat || !routing) return;

    if (routing.applicationKind === 'delete' && routing.targetMessageId) {
      // A deleted message no longer counts, though its event stays in the log.
      service.timeline.stopCounting(chat.id, routing.targetMessageId);
    }
    if (isMessage) {
      service.drafts.clearSent(sender.userId, chat.id, routing.draftVersion);
      // Others learn about their unread messages only from the chat list.
      service.chats.announce(chat.id, 'chat:updated', { chatId: chat.id }, sender.userId);
      service.pushes.protectedMessage(chat, {
        senderId: sender.userId,
        eventId: clientEventId,
        sequence,
        createdAt,
      });
    }
  }

  /** Members would skip an event that doesn't fit, so the sender is refused here. */
  #requireRoutingFits(chat: ChatRow, sender: Device, routing: Routing): void {
    const { applicationKind = 'message', messageId, targetMessageId, targetSequence, moderation } = routing;
    if (applicationKind === 'message') {
      // Only stored messages count as a reuse, so an edit or reaction may carry an id that is
      // already known.
      if (messageId && this.log.message(chat.id, messageId)) throw badRequest('Message id reused');
      return;
    }
    if (!targetMessageId) throw badRequest('targetMessageId is required');
    const target = this.log.message(chat.id, targetMessageId);
    const isOwn = target?.senderUserId === sender.userId;
    // An unknown target is let through, but a known one must stand at the stated sequence: for a
    // message at 12, a targetSequence of 11 is refused. Only the author may edit. Deleting
    // somebody else's message needs the moderation flag, and so does pinning or unpinning, even of
    // one's own.
    const fits =
      (!target || target.sequence === targetSequence) &&
      (applicationKind !== 'edit' || !target || isOwn) &&
      (applicationKind !== 'delete' || !target || isOwn || moderation) &&
      ((applicationKind !== 'pin' && applicationKind !== 'unpin') || moderation);
    if (!fits) throw badRequest('The action does not fit its message');
  }

  #requirePermission(chat: ChatRow, sender: Device, { applicationKind, moderation }: Routing): void {
    const { chats } = this.service;
    const isMessage = (applicationKind ?? 'message') === 'message';
    // Corrections and reactions reach the other person, too. What was said can always be taken back.
    if (chat.type === 'direct' && applicationKind !== 'delete') chats.requireWriter(sender.userId, chat.id);
    if (chat.type !== 'channel') return;
    // In a channel, a reaction or the deletion of one's own message needs no permission here.
    if (isMessage || applicationKind === 'edit')
      chats.requireChannelPermission(sender.userId, chat, 'SEND_MESSAGES');
    // For channels this backs up the posted moderation flag, which #requireRoutingFits takes as
    // given.
    if (moderation) chats.requireChannelPermission(sender.userId, chat, 'MANAGE_MESSAGES');
  }

  /**
   * Exactly the devices that will join later get a copy, each encrypted for its present key and signed by the author.
   */
  #keepDeferredCopies(
    chat: ChatRow,
    group: Group,
    sender: Device,
    { bytes, clientEventId }: PostedApplication,
    envelopes: readonly DeferredEnvelope[],
  ): void {
    // Worked out anew from the present state, so copies made for an older set of devices are
    // noticed.
    const recipients = new Map(this.states.deferredDevices(chat, group).map((device) => [device.id, device]));
    // All three conditions are needed. For recipients d1 and d2, the envelopes d1 and d1 have the
    // right count but only one distinct device; d1 and d3 are distinct, but d3 isn't expected.
    // With no recipients, no envelopes may be posted.
    const isComplete =
      envelopes.length === recipients.size &&
      new Set(envelopes.map(({ recipientDeviceId }) => recipientDeviceId)).size === recipients.size &&
      envelopes.every((envelope) => {
        const device = recipients.get(envelope.recipientDeviceId);
        return (
          device?.userId === envelope.recipientUserId &&
          historyCertificate(device)?.publicKey === envelope.recipientPublicKey
        );
      });
    // A mismatch is a conflict, so the client prepares its copies again; a wrong signature below
    // is a bad request.
    if (!isComplete) throw groupChanged();
    if (envelopes.length === 0) return;

    const { groupId, generation, epoch } = group;
    // Ties each copy to this one event: its place in the group, its sender and the digest of its
    // decoded bytes. The sequence is the one the event is about to get.
    const context: DeferredContext = {
      chatId: chat.id,
      groupId,
      generation,
      epoch,
      sequence: group.sequence + 1,
      clientEventId,
      eventDigest: sha256(Buffer.from(bytes, 'base64')),
      senderUserId: sender.userId,
      senderDeviceId: sender.id,
    };
    const authorKeys = deferredAuthorCredentials(this.rosters.read(sender.userId), sender.id);
    for (const envelope of envelopes) {
      const text = deferredEnvelopeText(context, envelope);
      // The author may have more than one credential, and a signature by one of them is enough.
      if (!authorKeys.some((key) => isSignedWith(key, envelope.signature, text))) {
        throw badRequest('Invalid deferred envelope');
      }
      this.deferred.keep(context, envelope);
    }
  }
}
