import { sha } from '@nadri/shared/e2ee/encoding';
import {
  type TransferRequestFields,
  transferOfferText,
  transferText,
} from '@nadri/shared/e2ee/transfer-package';

/** A new device's request for the account's trust and history, as the service keeps it. */
export interface TransferRequest extends TransferRequestFields {
  userId: string;
  status: 'pending' | 'accepted' | 'declined' | 'expired' | 'completed';
  /** Counts the service's changes of the request. */
  version: number;
  authorizerDeviceId?: string;
  /** Set once the history lies ready. */
  envelopeDigest?: string;
  qrLoginRequestId?: string;
}

/** Whether it waits for a decision or for the history. */
export const isRequestActive = (request: TransferRequest | null | undefined): boolean =>
  request?.status === 'pending' || request?.status === 'accepted';

const CODE_DIGITS = 24;

/** What users compare between two screens: six groups of four digits. */
const comparisonCode = async (text: string): Promise<string> =>
  (await sha(text)).slice(0, CODE_DIGITS).match(/.{4}/g)!.join(' ');

/** Shown on the new device, typed on the trusted one. */
export const connectionCode = (userId: string, request: TransferRequestFields): Promise<string> =>
  comparisonCode(transferText(userId, request));

/** Shown on the trusted device, typed on the new one; the digest is that of the whole envelope. */
export const transferConfirmationCode = (binding: string, envelopeDigest: string): Promise<string> =>
  comparisonCode(transferOfferText(binding, envelopeDigest));

/** Fails unless the service's request is still the one that this device has made. */
export function assertTransferBinding(
  userId: string,
  received: TransferRequestFields & { userId: string },
  local: TransferRequestFields,
): void {
  let isSame = false;
  try {
    isSame = received.userId === userId && transferText(userId, received) === transferText(userId, local);
  } catch {
    // A request without a readable expiry is not the one either.
  }
  if (!isSame) throw new Error('SECURITY_TRANSFER_REQUEST_CHANGED');
}
