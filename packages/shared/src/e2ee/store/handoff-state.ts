/*
 * Routes operations that work on an account's record to the family that implements them. The
 * families are flattened once, at load, into a map from operation name to handler; `handleHandoff`
 * looks the name up and passes on the user, the record, the input and the optional archive
 * storage. A handler answers with its result and leaves its changes in the record it was given, so
 * storing or discarding that record is up to the caller. The two name lists take no part in the
 * lookup.
 */
import type { ArchiveStorage } from '../archive-storage';
import type { CryptoRecord } from '../crypto-record';
import { accountResetOperations } from './account-reset-operations';
import { attachmentUploadOperations } from './attachment-upload-operations';
import { bootstrapOperations } from './bootstrap-operations';
import { contactOperations } from './contact-operations';
import { deferredHistoryOperations } from './deferred-history-operations';
import { emergencyOperations } from './emergency-operations';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import { qrInvitationOperations } from './qr-invitation-operations';
import { recoveryOperations } from './recovery-operations';
import { restoreOperations } from './restore-operations';
import { transferOperations } from './transfer-operations';

/** The operations that only use the record, not the MLS core. */
export const handoffOps = [
  'contact_observe',
  'contact_observe_all',
  'contact_observe_mark',
  'contact_view',
  'contact_views',
  'contact_accept_unverified',
  'contact_payload',
  'contact_pins',
  'attachment_upload_status',
  'attachment_uploads',
  'attachment_upload_bind',
  'attachment_upload_get',
  'attachment_upload_set',
  'attachment_upload_clear',
  'bootstrap_bind',
  'bootstrap_status',
  'bootstrap_confirm',
  'transfer_approve',
  'transfer_check',
  'transfer_cleanup',
  'transfer_create',
  'transfer_discard',
  'transfer_pending',
  'transfer_seal',
  'transfer_open',
  'transfer_complete',
  'qr_invitation_create',
  'qr_invitation_read',
  'qr_invitation_cancel',
  'qr_request_check',
  'qr_request_approve',
  'qr_offer_verify',
  'qr_invitation_progress',
  'qr_login_status',
  'qr_login_invitation_cancel',
  'recovery_certify',
  'recovery_attest',
  'recovery_device_key',
  'recovery_public_setup',
  'recovery_init',
  'recovery_confirm',
  'recovery_status',
  'recovery_prepare',
  'recovery_ack',
  'recovery_merge',
  'recovery_decrypt',
  'recovery_sign',
  'restore_pending',
  'restore_set_pending',
  'restore_complete',
  'restore_draft_plan',
  'restore_finish',
  'lost_groups_restored',
  'emergency_prepare',
  'emergency_pending',
  'emergency_ack',
  'emergency_codes',
  'emergency_open',
  'emergency_discard',
  'account_reset_prepare',
  'account_reset_challenge',
  'account_reset_confirm',
  'account_reset_status',
  'account_reset_ack',
  'account_reset_finish',
  'account_reset_restart',
  'account_reset_identity',
  'account_reset_sign',
  'deferred_cursor',
  'deferred_import',
  'deferred_send_bind',
  'deferred_send_read',
  'deferred_ack_pending',
  'deferred_ack',
] as const;

/** After these the record isn't stored, even if they changed it. */
export const handoffReadOps = [
  'contact_observe_mark',
  'contact_view',
  'contact_views',
  'contact_pins',
  'attachment_upload_status',
  'attachment_uploads',
  'bootstrap_status',
  'transfer_pending',
  'qr_invitation_read',
  'qr_request_check',
  'qr_invitation_progress',
  'qr_login_status',
  'recovery_status',
  'emergency_pending',
  'emergency_codes',
  'account_reset_status',
  'deferred_cursor',
  'deferred_send_read',
  'deferred_ack_pending',
] as const;

/**
 * A family has to be listed here for its operations to be found; naming them in `handoffOps` isn't
 * enough, and since families are partial, the compiler doesn't report a missing handler. Names
 * must be unique across families: the map keeps the last entry, so a second `emergency_prepare` in
 * a later family would silently replace the first.
 */
const families: HandoffFamily[] = [
  contactOperations,
  attachmentUploadOperations,
  bootstrapOperations,
  transferOperations,
  qrInvitationOperations,
  recoveryOperations,
  restoreOperations,
  emergencyOperations,
  accountResetOperations,
  deferredHistoryOperations,
];

/** "account_reset_identity" and "account_reset_sign" need the MLS core and are handled by the store. */
const handlers = new Map<string, (call: HandoffCall) => object | Promise<object>>(
  families.flatMap((family) => Object.entries(family)),
);

/** Runs one operation on the given record, which must be discarded if this throws. */
export async function handleHandoff(
  userId: string,
  record: CryptoRecord,
  op: string,
  input: Record<string, unknown>,
  storage?: ArchiveStorage,
): Promise<object> {
  // `op` is a plain string, so nothing has checked it against the name lists by this point. A map
  // finds just what was put in: a name like `constructor`, which a plain object would inherit, has
  // no handler here.
  const handler = handlers.get(op);
  // Thrown before a handler runs, so in this case the record is still unchanged.
  if (!handler) throw new Error('Invalid handoff operation');
  // Handlers may answer directly or with a promise. As this function is async, callers get a
  // promise either way, and an error thrown at once by a handler reaches them as a rejection too.
  return handler({ userId, record, input, storage });
}
