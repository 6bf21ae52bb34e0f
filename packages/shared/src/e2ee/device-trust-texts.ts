import { type TransferRequestFields, transferText } from './transfer-package';

/** Texts that devices sign and the service verifies, other than those of rosters, transfers and recovery snapshots. */

export interface DeviceRequest {
  method: string;
  /** Without its query. */
  path: string;
  /** SHA-256 of the body's text, or of "{}" when there is no JSON body. */
  bodyHash: string;
  timestamp: number | string;
  nonce: string;
}

export function deviceRequestText({ method, path, bodyHash, timestamp, nonce }: DeviceRequest): string {
  return ['nadri-device-request-v1', method, path, bodyHash, timestamp, nonce].join('\n');
}

export interface RecoveryChallenge {
  id: string;
  userId: string;
  nonce: string;
  deviceId: string;
  publicKey: string;
  /** The version of the backup that is being restored. */
  envelopeVersion: number;
  expiresAt: string;
}

/** Signed by the recovery key and by the restoring device. */
export function recoveryProofText(challenge: RecoveryChallenge): string {
  const { userId, id, nonce, deviceId, publicKey, envelopeVersion, expiresAt } = challenge;
  const expiry = new Date(expiresAt).toISOString();
  return ['nadri-recovery-proof-v1', userId, id, nonce, deviceId, publicKey, envelopeVersion, expiry].join(
    '\n',
  );
}

export function transferApprovalText(
  userId: string,
  authorizerDeviceId: string,
  request: TransferRequestFields,
  decision: 'accepted' | 'declined',
  version: number,
): string {
  const binding = transferText(userId, request);
  return ['nadri-transfer-approval-v1', userId, authorizerDeviceId, binding, decision, version].join('\n');
}

export function transferDownloadText(
  userId: string,
  transferId: string,
  nonce: string,
  timestamp: number,
): string {
  return ['nadri-transfer-download-v1', userId, transferId, nonce, timestamp].join('\n');
}

export function transferChunkDownloadText(
  userId: string,
  archiveId: string,
  index: number,
  nonce: string,
  timestamp: number,
): string {
  return ['nadri-transfer-chunk-download-v3', userId, archiveId, index, nonce, timestamp].join('\n');
}

/** A member's confirmation that the group may admit a participant again after an account reset. */
export interface ResetAdmission {
  formatVersion: 1;
  chatId: string;
  groupId: string;
  targetUserId: string;
  resetEventHash: string;
  sponsorUserId: string;
  sponsorDeviceId: string;
  sponsorPublicKey: string;
  signature: string;
}

export function chatResetAdmissionText(admission: Omit<ResetAdmission, 'signature'>): string {
  return [
    'nadri-chat-reset-admission-v1',
    admission.formatVersion,
    admission.chatId,
    admission.groupId,
    admission.targetUserId,
    admission.resetEventHash,
    admission.sponsorUserId,
    admission.sponsorDeviceId,
    admission.sponsorPublicKey,
  ].join('\n');
}
