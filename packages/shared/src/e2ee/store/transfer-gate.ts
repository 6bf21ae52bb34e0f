import { isPlainRecord } from '../../values';
import type { CryptoRecord } from '../crypto-record';
import { handoffOps } from './handoff-state';

const HANDOFF_OPS: ReadonlySet<string> = new Set(handoffOps);

/** Operations that a device needs while it is still being admitted to its account. */
const ADMISSION_OPS: ReadonlySet<string> = new Set([
  'identity',
  'sign',
  'device_proof',
  'key_package_refs',
  'pending_key_package',
  'prepare_key_package',
  'ack_key_package',
  'key_package',
  'get_trust',
  'set_trust',
  'chat_partners',
]);

/** Handoff operations that only a fully admitted device may run, in addition to those on contacts. */
const ADMITTED_HANDOFF_OPS: ReadonlySet<string> = new Set([
  'deferred_import',
  'deferred_send_bind',
  'attachment_upload_status',
  'attachment_uploads',
  'attachment_upload_bind',
  'attachment_upload_get',
  'attachment_upload_set',
  'attachment_upload_clear',
  'recovery_init',
  'recovery_certify',
  'recovery_prepare',
  'recovery_public_setup',
  'recovery_merge',
]);

const SENDING_OPS: ReadonlySet<string> = new Set([
  'send',
  'prepare_send',
  'prepare_deferred_send',
  'save_initial_send',
]);

/**
 * Refuses operations that must wait until this device is admitted, its transfer opened or its account reset complete.
 */
export function assertTransferReady(record: CryptoRecord, op: string, input: Record<string, unknown>): void {
  const isTransferUnopened = !!record.transferPending && !record.restoredTransfer;
  const isBootstrapping = !!record.ownBootstrap;
  if ((op === 'deferred_ack_pending' || op === 'deferred_ack') && (isBootstrapping || isTransferUnopened)) {
    throw new Error('SECURITY_TRANSFER_CONFIRMATION_REQUIRED');
  }
  if (record.accountReset?.body && SENDING_OPS.has(op) && !isOwnDevicesPayload(input.payload)) {
    throw new Error('SECURITY_ACCOUNT_RESET_RESUMING');
  }
  if (isBootstrapping && !op.startsWith('contact_observe') && needsAdmission(op)) {
    throw new Error('SECURITY_BOOTSTRAP_PENDING');
  }
  if (isTransferUnopened && needsAdmission(op)) throw new Error('SECURITY_TRANSFER_CONFIRMATION_REQUIRED');
}

const isOwnDevicesPayload = (payload: unknown) =>
  isPlainRecord(payload) && (payload.kind === 'draft' || payload.kind === 'contact-trust');

const needsAdmission = (op: string) =>
  op.startsWith('contact_') ||
  ADMITTED_HANDOFF_OPS.has(op) ||
  !(HANDOFF_OPS.has(op) || ADMISSION_OPS.has(op));
