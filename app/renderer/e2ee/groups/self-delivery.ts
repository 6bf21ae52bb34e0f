import type { OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import type { DeviceLink } from '../device-link';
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

export const ENCRYPTED_DRAFT_FORMAT = 'nadri.e2ee.draft.mls.v1';

export const contactSyncConflict = 'CONTACT_SYNC_CONFLICT';

const REUSED_EVENT = 'SECURITY_SELF_EVENT_ID_REUSED';

/** Delivers what the account writes to its own devices: drafts and the contacts it has verified. */
export class SelfDelivery {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly policy: GroupPolicy,
  ) {}

  /** Returns the id of what was delivered; null when a draft has lost against another one. */
  async deliverSelfSend(pending: OfferedSend): Promise<string | null> {
    if (pending.payload.kind === 'contact-trust') return this.deliverContacts(pending);

    const { chatId: draftChatId, mutationId, baseRevision } = pending.payload;
    if (
      typeof draftChatId !== 'string' ||
      typeof mutationId !== 'string' ||
      !Number.isSafeInteger(baseRevision)
    ) {
      throw new Error('SECURITY_SELF_DRAFT_PENDING');
    }
    let failure: unknown;
    const isWritten = await this.writeDraft(pending, draftChatId).catch((error) => {
      failure = error;
      return false;
    });
    const isAccepted = isWritten || !!(await this.groups.findOwnEvent(pending, 'application', REUSED_EVENT));
    if (!isAccepted) {
      // The service can be reached: what is wrong with this draft is no matter of all others.
      await this.dropUnacceptedSelfDraft(pending, !!failure);
      if (failure) throw failure;
      return null;
    }
    const { chatId, clientEventId, expectedSequence } = pending;
    await this.link.store.ack_send({ chatId, clientEventId, sequence: expectedSequence + 1 });
    return mutationId;
  }

  private async writeDraft(pending: OfferedSend, draftChatId: string): Promise<boolean> {
    const { clientEventId, bytes, expectedSequence, expectedEpoch, payload } = pending;
    const value = {
      format: ENCRYPTED_DRAFT_FORMAT,
      selfGroupId: String(payload['selfGroupId']),
      epoch: expectedEpoch,
      senderDeviceId: (await this.link.identity()).id,
      clientEventId,
      mlsBytes: bytes,
    };
    const { baseRevision, mutationId } = payload;
    try {
      const body = { baseRevision, mutationId, value, expectedSequence, expectedEpoch };
      const path = `/chats/${draftChatId}/draft`;
      const { accepted, state } = await this.policy.post<DraftAnswer>(pending.chatId, 'PUT', path, body);
      // A mutation that is repeated is accepted too, though this event of it has no place in the group.
      return accepted && state.value?.clientEventId === clientEventId;
    } catch (error) {
      // The draft of a chat that the account has left would hold up every other send.
      if (isConflict(error) || (await this.groups.isChatLost(draftChatId, error))) return false;
      throw error;
    }
  }

  private async deliverContacts(pending: OfferedSend): Promise<string> {
    const { chatId, clientEventId, messageId, bytes, expectedSequence, expectedEpoch } = pending;
    const event = { kind: 'application', bytes, clientEventId, expectedSequence, expectedEpoch };
    try {
      const { sequence } = await this.policy.post<AcceptedEvent>(
        chatId,
        'POST',
        '/crypto/self/events',
        event,
      );
      await this.link.store.ack_send({ chatId, clientEventId, sequence });
      return messageId;
    } catch (error) {
      if (!isConflict(error)) throw error;
    }
    const events = await this.groups.groupEvents(chatId, expectedSequence);
    if (events.some((other) => other.clientEventId === clientEventId)) throw new Error(REUSED_EVENT);
    await this.link.store.drop_send({ chatId, clientEventId });
    throw new Error(contactSyncConflict);
  }

  private async dropUnacceptedSelfDraft(
    { chatId, clientEventId }: OfferedSend,
    mayArrive: boolean,
  ): Promise<void> {
    const isStillPending = async () =>
      (await this.link.store.pending_send()).pending?.clientEventId === clientEventId;
    if (!(await isStillPending())) return;
    try {
      await this.link.store.drop_send({ chatId, clientEventId, mayArrive });
    } catch (error) {
      if (!errorText(error).includes('Pending self draft mismatch') || (await isStillPending())) throw error;
    }
  }
}
