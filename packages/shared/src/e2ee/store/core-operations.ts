import { isPlainRecord, ownEntry } from '../../values';
import { attachmentObjectIds, validateAttachments } from '../attachment-envelope';
import type { CryptoRecord } from '../crypto-record';
import {
  type ApplicationPayload,
  type ApplicationRouting,
  assertApplicationBinding,
} from '../message-actions';
import { withApplication } from './application-record';
import { isGroupSetAside, withoutOldGroup } from './set-aside';
import {
  type CallCore,
  type CoreReply,
  coreReadOps,
  requireAccepted,
  type StoreCall,
  type StoreOutcome,
  withoutState,
} from './store-operation';
import { withhold } from './withheld-messages';

/** Operations of the MLS core that the page may request directly. */
export const passedCoreOps = [
  'key_package_refs',
  'key_package',
  'create_group',
  'add_member',
  'remove_member',
  'inspect_commit',
  'apply_commit',
  'join',
  'send',
  'receive',
  'sign',
  'get_checkpoint',
  'group_status',
  'checkpoint',
  'members',
] as const;

/** These return nothing that depends on a pending change. */
const ALWAYS_ALLOWED: readonly string[] = ['sign', 'key_package_refs', 'get_checkpoint'];

/** Passes the page's request to the core, and accepts the result only if it agrees with what the service announced. */
export async function passToCore(op: string, call: StoreCall): Promise<StoreOutcome> {
  const { record, input, callCore } = call;
  const isHeld = isGroupSetAside(record, input.chatId) && op !== 'join' && !coreReadOps.includes(op);
  if ((record.pendingSend || record.pendingCommit || isHeld) && !ALWAYS_ALLOWED.includes(op)) {
    throw new Error('Pending operation must be resolved');
  }
  const reply = await callCore({ ...input, op, state: record.state });
  requireAccepted(reply);
  const result = withoutState(reply);
  if (coreReadOps.includes(op)) return { result };

  const { state } = reply;
  if (typeof state !== 'string') throw new Error('Crypto core omitted state');
  const next =
    op === 'join' ? withoutOldGroup({ ...record, state }, String(input.chatId)) : { ...record, state };
  if (op === 'receive') return take(call, reply, next);
  if (op === 'apply_commit') checkSender(input, reply);
  if (op === 'apply_commit' || op === 'join') await checkMembers(callCore, state, input);
  return { result, next };
}

/**
 * Any member can encrypt something that differs from its announcement or that no history accepts. With `skipInvalid`
 * such an event counts as read and has no effect: refusing it forever would block the chat for everyone.
 */
function take({ userId, input }: StoreCall, reply: CoreReply, next: CryptoRecord): StoreOutcome {
  const payload = reply.payload as ApplicationPayload;
  try {
    checkSender(input, reply);
    checkAnnounced(input, payload);
    // It may be in other hands by now, and would verify anybody.
    if (input.isSenderRevoked && payload.kind === 'contact-trust') throw new Error('SECURITY_CONTACT_OWNER');
    const chatId = String(input.chatId);
    const message = {
      payload,
      senderDeviceId: String(reply.senderDeviceId),
      senderUserId: input.senderUserId as string | undefined,
      sequence: input.sequence,
      createdAt: input.createdAt,
    };
    if (input.isSenderUndecided === true) {
      const result = { payload: null, senderDeviceId: reply.senderDeviceId };
      return { result, next: withhold(userId, next, chatId, [message]) };
    }
    return { result: withoutState(reply), next: withApplication(userId, next, { chatId, ...message }) };
  } catch (error) {
    if (input.skipInvalid !== true) throw error;
    return { result: { payload: null, senderDeviceId: reply.senderDeviceId }, next };
  }
}

function checkSender(input: Record<string, unknown>, { senderDeviceId }: CoreReply): void {
  if (senderDeviceId !== input.expectedSenderDeviceId) throw new Error('SECURITY_MLS_SENDER_MISMATCH');
}

/** The decrypted event must agree with the service's unencrypted description. */
function checkAnnounced(input: Record<string, unknown>, payload: ApplicationPayload): void {
  const chatId = String(input.chatId);
  const isSelf = chatId.startsWith('self:');
  if (!isSelf) assertApplicationBinding(payload, (input.routing ?? {}) as ApplicationRouting);
  if (payload?.clientEventId !== input.expectedClientEventId) {
    throw new Error('SECURITY_MLS_EVENT_ID_MISMATCH');
  }
  if (isSelf) return;
  const objectIds = attachmentObjectIds(validateAttachments(chatId, payload.attachments));
  if (JSON.stringify(objectIds) !== JSON.stringify(input.expectedAttachmentObjectIds ?? [])) {
    throw new Error('SECURITY_ATTACHMENT_BINDING');
  }
}

/** Every member of the group must be a device that the page has verified. */
export async function checkMembers(
  callCore: CallCore,
  state: string,
  input: Record<string, unknown>,
): Promise<void> {
  const { members, error } = await callCore({ op: 'members', state, chatId: input.chatId });
  const allowed = input.allowedMembers;
  const isTrusted = (member: unknown) => {
    if (!isPlainRecord(allowed) || !isPlainRecord(member)) return false;
    const keys = [ownEntry(allowed, String(member.deviceId))].flat();
    return typeof member.publicKey === 'string' && keys.includes(member.publicKey);
  };
  if (error || !isPlainRecord(allowed) || !Array.isArray(members) || !members.every(isTrusted)) {
    throw new Error('SECURITY_UNTRUSTED_MLS_LEAF');
  }
}
