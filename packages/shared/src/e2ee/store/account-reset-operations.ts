/*
 * Moves an account to a new identity in steps whose progress is kept in `record.accountReset`
 * under one operation id. The order is prepare, challenge, confirm, acknowledge, finish; a step
 * that comes too early, or with another id, throws. Acknowledging is the point of no return: it
 * deletes the old identity's fields and takes over the state from `accountResetIdentity`. A
 * restart drops the operation so that prepare can create another.
 */
import { observeContact } from '../contact-trust';
import type { AccountResetState, CryptoRecord } from '../crypto-record';
import { type DeviceRoster, verifyRoster } from '../roster-trust';
import { DEVICE_FIELDS } from './device-reenrollment';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import { without } from './record-copy';
import { HISTORY_FIELDS } from './record-text';
import type { StoreResult } from './store-operations';

/** What is lost together with the account's old identity. */
const OLD_IDENTITY_FIELDS = [
  ...DEVICE_FIELDS,
  ...HISTORY_FIELDS,
  'draftPayloads',
  'draftJournal',
  'initialSends',
  'recoveryCheckpoints',
  'transferQr',
  'transferQrApproved',
  'emergencyCodes',
] as const satisfies readonly (keyof CryptoRecord)[];

/**
 * Without an operation even an undefined id is refused. The record's own object is returned, so
 * callers write their step straight into it.
 */
function requireReset({ accountReset }: CryptoRecord, operationId: unknown): AccountResetState {
  if (!accountReset || accountReset.operationId !== operationId) {
    throw new Error('SECURITY_RESET_OPERATION');
  }
  return accountReset;
}

/** Switches to the new identity, but only with the service's proof that the reset has been done. */
async function acknowledgeReset({
  userId,
  record,
  input,
}: HandoffCall<'account_reset_ack'>): Promise<StoreResult<'account_reset_ack'>> {
  const reset = record.accountReset;
  const receipt = input.receipt as Record<string, unknown> | undefined;
  const roster = input.roster as DeviceRoster | undefined;
  const isReceipt =
    reset?.body &&
    receipt?.operationId === reset.operationId &&
    receipt.historyRecovered === false &&
    roster?.userId === userId;
  if (!isReceipt) throw new Error('SECURITY_RESET_RECEIPT');
  await verifyRoster(roster);
  // Looked up by the receipt's version, because the roster may have grown since the reset.
  const event = roster.events.find(({ version }) => version === receipt.rosterVersion);
  // The signature must equal the one in the confirmed body, which ties the event to this very
  // operation.
  const isConfirmed =
    event?.action === 'account_reset' &&
    event.targetDeviceId === receipt.deviceId &&
    event.eventHash === receipt.eventHash &&
    event.signature === reset.body?.signature;
  if (!isConfirmed) throw new Error('SECURITY_RESET_RECEIPT');
  // A repeated acknowledgement stops here: `accountResetIdentity` is already gone, so the check
  // below would fail.
  if (reset.receipt) return { completed: true };

  const identity = record.accountResetIdentity;
  if (!identity || identity.id !== receipt.deviceId || identity.publicKey !== event.credentialPublicKey) {
    throw new Error('SECURITY_RESET_IDENTITY');
  }
  for (const field of OLD_IDENTITY_FIELDS) delete record[field];
  // The account's own entries go before `observeContact` sees the roster, since the reset has
  // changed its identity fingerprint.
  record.trustedRosters = without(record.trustedRosters, userId);
  record.contactIdentityCheckpoints = without(record.contactIdentityCheckpoints, userId);
  record.identityCandidates = without(record.identityCandidates, userId);
  await observeContact(record, roster, userId);
  record.state = identity.state;
  reset.receipt = receipt;
  delete record.accountResetIdentity;
  return { completed: true, identity: { id: identity.id, publicKey: identity.publicKey } };
}

/** A new identity for an account that has lost all its devices and codes. The old history is lost. */
export const accountResetOperations: HandoffFamily = {
  account_reset_prepare({ record }) {
    // Calling it again returns the pending operation with the same id.
    record.accountReset ??= { operationId: crypto.randomUUID() };
    return { pending: record.accountReset };
  },

  account_reset_challenge({ record, input }) {
    const challenge = input.challenge as Record<string, unknown> | undefined;
    requireReset(record, challenge?.operationId).challenge = challenge;
    return { saved: true };
  },

  account_reset_confirm({ record, input }) {
    const body = input.body as AccountResetState['body'];
    const reset = requireReset(record, body?.operationId);
    // Needs a saved challenge and an explicit `true`; another truthy value is not consent to
    // losing the history.
    if (!reset.challenge || body?.confirmHistoryLoss !== true) throw new Error('SECURITY_RESET_OPERATION');
    reset.body = body;
    return { saved: true };
  },

  account_reset_status: ({ record }) => ({ pending: record.accountReset ?? null }),

  account_reset_ack: acknowledgeReset,

  account_reset_finish({ record, input }) {
    // `operationId` is read out first because it is still needed after the operation is deleted.
    const { receipt, operationId } = requireReset(record, input.operationId);
    if (!receipt) throw new Error('SECURITY_RESET_OPERATION');
    delete record.accountReset;
    if (input.hasLostGroups) record.lostGroupsOperation = operationId;
    return { completed: true };
  },

  /** The new identity is kept for the next attempt. */
  account_reset_restart({ record, input }) {
    requireReset(record, input.operationId);
    if (input.status !== 'expired' && input.status !== 'stale') throw new Error('SECURITY_RESET_OPERATION');
    delete record.accountReset;
    return { cleared: true };
  },
};
