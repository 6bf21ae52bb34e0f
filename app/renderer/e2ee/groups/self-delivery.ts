/*
 * Takes one pending event of the account's own group to the service and settles it in the store. A
 * draft is written to the chat it belongs to, verified contacts go to the own group's events, and
 * both carry the sequence and epoch they expect. A write that fails or is refused is followed by a
 * search for the event in the group, because it may have arrived all the same. Only then is the
 * event acknowledged or dropped.
 */
import type { OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import type { DeviceLink } from '../device-link';
import type { GiveWay } from '../queues';
import { errorText } from '../transport-errors';
import { isConflict } from './conflicts';
import type { GroupPolicy } from './group-policy';
import type { AcceptedEvent, Groups } from './groups';

interface DraftAnswer {
  accepted: boolean;
  state: { value: { clientEventId: string } | null };
}

export interface DraftVersion {
  revision: number;
  mutationId: string;
}

const ENCRYPTED_DRAFT_FORMAT = 'nadri.e2ee.draft.mls.v1';

export const contactSyncConflict = 'CONTACT_SYNC_CONFLICT';

const REUSED_EVENT = 'SECURITY_SELF_EVENT_ID_REUSED';

/** Delivers what the account writes to its own devices: drafts and the contacts it has verified. */
export class SelfDelivery {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly policy: GroupPolicy,
  ) {}

  async deliverSelfSend(pending: OfferedSend, giveWay: GiveWay): Promise<void> {
    const { chatId, clientEventId, expectedSequence, payload } = pending;
    const isContacts = payload.kind === 'contact-trust';
    // Kept instead of thrown, so that the lookup and the drop below still run; it also tells the
    // store that the event may yet arrive.
    let failure: unknown;
    const write = isContacts ? this.writeContacts(pending) : this.writeDraft(pending);
    const isWritten = await giveWay(write).catch((error) => {
      failure = error;
      return false;
    });
    if (isWritten || (await this.groups.findOwnEvent(pending, 'application', REUSED_EVENT))) {
      // An accepted event takes the place right after the expected one: with expectedSequence 41,
      // it is acknowledged as 42.
      await this.link.store.ack_send({ chatId, clientEventId, sequence: expectedSequence + 1 });
      return;
    }
    // The service can be reached: what is wrong with this event is no matter of all others.
    await this.dropUnaccepted(pending, !!failure);
    // A draft that has merely lost ends without an error, and `writePrepared` in the own group
    // then reads which mutation won. Contacts have no such row to read, so their loss is thrown.
    if (failure) throw failure;
    if (isContacts) throw new Error(contactSyncConflict);
  }

  /** False when the draft has lost against another one. */
  private async writeDraft(pending: OfferedSend): Promise<boolean> {
    const { clientEventId, bytes, expectedSequence, expectedEpoch, payload } = pending;
    const { chatId: draftChatId, baseRevision, mutationId } = payload;
    if (
      typeof draftChatId !== 'string' ||
      typeof mutationId !== 'string' ||
      !Number.isSafeInteger(baseRevision)
    ) {
      throw new Error('SECURITY_SELF_DRAFT_PENDING');
    }
    const value = {
      format: ENCRYPTED_DRAFT_FORMAT,
      selfGroupId: String(payload['selfGroupId']),
      epoch: expectedEpoch,
      senderDeviceId: (await this.link.identity()).id,
      clientEventId,
      mlsBytes: bytes,
    };
    try {
      const body = { baseRevision, mutationId, value, expectedSequence, expectedEpoch };
      const path = `/chats/${draftChatId}/draft`;
      // The path names the draft's chat, but the post is made for the own group, whose sequence
      // and epoch the body carries.
      const { accepted, state } = await this.policy.post<DraftAnswer>(pending.chatId, 'PUT', path, body);
      // A mutation that is repeated is accepted too, though this event of it has no place in the group.
      return accepted && state.value?.clientEventId === clientEventId;
    } catch (error) {
      // The account has left the draft's chat.
      if (isConflict(error) || (await this.groups.isChatLost(draftChatId, error))) return false;
      throw error;
    }
  }

  /** False when another device was first. */
  private async writeContacts(pending: OfferedSend): Promise<boolean> {
    const { chatId, clientEventId, bytes, expectedSequence, expectedEpoch } = pending;
    const event = { kind: 'application', bytes, clientEventId, expectedSequence, expectedEpoch };
    try {
      await this.policy.post<AcceptedEvent>(chatId, 'POST', '/crypto/self/events', event);
      return true;
    } catch (error) {
      // A conflict is a definite refusal, so the event is later dropped with `mayArrive` false;
      // any other error leaves that open.
      if (isConflict(error)) return false;
      throw error;
    }
  }

  private async dropUnaccepted({ chatId, clientEventId }: OfferedSend, mayArrive: boolean): Promise<void> {
    const isStillPending = async () =>
      (await this.link.store.pending_send()).pending?.clientEventId === clientEventId;
    if (!(await isStillPending())) return;
    try {
      await this.link.store.drop_send({ chatId, clientEventId, mayArrive });
    } catch (error) {
      // The pending send may have been settled between the check and the drop. The mismatch is
      // ignored only if this event is no longer pending.
      if (!errorText(error).includes('Pending self draft mismatch') || (await isStillPending())) throw error;
    }
  }
}
