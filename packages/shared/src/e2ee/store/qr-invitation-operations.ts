/*
 * Keeps the one invitation in a device's record by which another device can be let in. Creating it
 * requires a confirmed recovery and a roster that lists this device as active. A request is then
 * checked against the saved invitation, and approval binds the invitation to that request's id.
 * The operations change the record in place and return only their result. Two clocks are involved:
 * expiry is compared with the time in the input, age with the computer's own time.
 */
import { ownEntry } from '../../values';
import type { CryptoRecord, QrInvitationState } from '../crypto-record';
import { b64, randomBytes } from '../encoding';
import { type QrInvitation, verifyQrRequest } from '../recovery-qr';
import { type DeviceRoster, verifyRoster } from '../roster-trust';
import { transferText } from '../transfer-package';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import type { ListedRequest, StoreResult } from './store-operations';
import { approveTransfer, timeOf } from './transfer-operations';

/**
 * Nine minutes.
 */
const INVITATION_LIFETIME_MS = 540_000;
const SECRET_BYTES = 32;

/**
 * Whoever has seen an old code must not be let in because the service tells an old time. The computer's clock may be wrong, but
 * it goes on.
 */
function isOutlived({ invitation, madeAt }: QrInvitationState): boolean {
  // Without madeAt, the begin is derived from the expiry, which was set to the creation time plus
  // the lifetime.
  const begin = madeAt ?? Date.parse(invitation.expiresAt) - INVITATION_LIFETIME_MS;
  // Made at 12:00 on this clock, an invitation is outlived after 12:18, even if the input still
  // says 12:05.
  return Date.now() - begin > 2 * INVITATION_LIFETIME_MS;
}

const isActive = (state: QrInvitationState | undefined, now: number): state is QrInvitationState =>
  !!state && Date.parse(state.invitation.expiresAt) > now && !isOutlived(state);

async function createInvitation({
  userId,
  record,
  input,
}: HandoffCall<'qr_invitation_create'>): Promise<StoreResult<'qr_invitation_create'>> {
  const loginRequestId = input.loginRequestId == null ? undefined : String(input.loginRequestId);
  const now = timeOf(input);
  // An expired or outlived invitation counts as absent here and is replaced below.
  const saved = isActive(record.qrInvitation, now) ? record.qrInvitation : undefined;
  if (record.transferPending || record.ownBootstrap || !record.recovery?.confirmed) {
    throw new Error('SECURITY_QR_TRUST_REQUIRED');
  }
  if (!loginRequestId && saved?.loginRequestId) throw new Error('SECURITY_QR_INVITATION_ACTIVE');

  const roster = input.roster as DeviceRoster;
  // The roster is verified against the checkpoint trusted so far, and the resulting checkpoint
  // goes into the invitation.
  const checkpoint = await verifyRoster(roster, ownEntry(record.trustedRosters, userId));
  const device = roster.devices.find(({ id }) => id === input.deviceId);
  const isTrusted =
    roster.userId === userId && device?.status === 'active' && device.credentialPublicKey === input.publicKey;
  if (!isTrusted) throw new Error('SECURITY_QR_TRUST_REQUIRED');

  // A sign-in can't take over an active scanned code or the invitation of another sign-in. The
  // reverse case was refused before the roster was verified.
  if (saved && saved.loginRequestId !== loginRequestId) throw new Error('SECURITY_QR_INVITATION_ACTIVE');
  // A sign-in may read its invitation again; a scanned code is never shown again.
  if (saved && (loginRequestId || !saved.requestId)) return { invitation: saved.invitation };

  // Also reached when a request has already claimed an active scanned code: the new invitation
  // then takes its place.
  const invitation: QrInvitation = {
    format: 'nadri-device-qr-v1',
    id: crypto.randomUUID(),
    userId,
    secret: b64(randomBytes(SECRET_BYTES)),
    authorizerDeviceId: device.id,
    authorizerPublicKey: device.credentialPublicKey,
    checkpoint,
    expiresAt: new Date(now + INVITATION_LIFETIME_MS).toISOString(),
  };
  // madeAt is the computer's time rather than now, because isOutlived compares it with Date.now().
  record.qrInvitation = { invitation, madeAt: Date.now(), ...(loginRequestId && { loginRequestId }) };
  return { invitation };
}

/** Whether the request was made by a device that has seen this device's invitation. */
async function requireMatch(
  userId: string,
  record: CryptoRecord,
  request: ListedRequest,
  now: number,
): Promise<QrInvitationState> {
  const saved = record.qrInvitation;
  // Once an approval has stored a request id, that same request may be checked again, but no
  // other.
  if (!saved || isOutlived(saved) || (saved.requestId && saved.requestId !== request.id)) {
    throw new Error('SECURITY_QR_INVITATION_USED');
  }
  if (saved.loginRequestId && saved.loginRequestId !== request.qrLoginRequestId) {
    throw new Error('SECURITY_QR_LOGIN_REQUEST_CHANGED');
  }
  await verifyQrRequest(saved.invitation, request, userId, now);
  return saved;
}

/** A device's invitation replaces the codes that users would otherwise compare by hand. */
export const qrInvitationOperations: HandoffFamily = {
  qr_invitation_create: createInvitation,

  qr_invitation_read({ record, input }) {
    const saved = record.qrInvitation;
    const isShown = isActive(saved, timeOf(input)) && !saved.loginRequestId && !saved.requestId;
    return { invitation: isShown ? saved.invitation : null };
  },

  qr_invitation_cancel({ record }) {
    delete record.qrInvitation;
    return { cancelled: true };
  },

  qr_invitation_progress: ({ record }) => ({ requestId: record.qrInvitation?.requestId ?? null }),

  async qr_request_check({ userId, record, input }) {
    await requireMatch(userId, record, input.request as ListedRequest, timeOf(input));
    return { matched: true };
  },

  async qr_request_approve(call) {
    const { userId, record } = call;
    const request = call.input.request as ListedRequest;
    const now = timeOf(call.input);
    const saved = await requireMatch(userId, record, request, now);
    const { id, ephemeralPublicKey } = request;
    const binding = transferText(userId, request);
    // The text is computed again from the request, so a binding that belongs to other request data
    // is refused.
    if (binding !== call.input.binding) throw new Error('SECURITY_TRANSFER_BINDING');
    // Comes before the invitation is claimed, so a throw here leaves it without a request id.
    approveTransfer({ ...call, input: { id, binding, ephemeralPublicKey, now } });
    record.qrInvitation = { ...saved, requestId: id, binding };
    record.transferQrApproved = { ...record.transferQrApproved, [id]: true };
    return { matched: true };
  },

  qr_login_status: ({ record }) => ({
    completedTransfer: record.completedTransfer ?? null,
    confirmed: record.recovery?.confirmed === true,
  }),

  qr_login_invitation_cancel({ record, input }) {
    const saved = record.qrInvitation;
    // Removes only the invitation of this very sign-in, and only while no request has claimed it.
    // Otherwise nothing changes, yet the answer is the same.
    if (saved?.loginRequestId && saved.loginRequestId === input.loginRequestId && !saved.requestId) {
      delete record.qrInvitation;
    }
    return { cancelled: true };
  },
};
