/*
 * Looks after the account's set of emergency codes, which lives in `record.emergencyCodes`. A
 * prepared set starts unpublished and can be handed out again or discarded; acknowledging it makes
 * the codes readable and rules out discarding. Opening a code goes the other way: it yields the
 * recovery code, which is passed straight on to a restore.
 */
import type { CryptoRecord, EmergencyCodesState } from '../crypto-record';
import { createEmergencyCodes, type EmergencyCodeSet, openEmergencyCode } from '../emergency-codes';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import { stageRestore } from './restore-operations';
import type { StoreResult } from './store-operations';

async function prepareCodes({
  userId,
  record,
  input,
}: HandoffCall<'emergency_prepare'>): Promise<StoreResult<'emergency_prepare'>> {
  const { recovery, emergencyCodes: known } = record;
  if (!recovery?.confirmed || record.transferPending || record.ownBootstrap) {
    throw new Error('SECURITY_EMERGENCY_TRUST_REQUIRED');
  }
  // An unpublished set is returned again even with `replace`, so a repeated request can't produce
  // a second set while the first may be on its way. A published one is replaced only on request.
  if (known && (!known.published || !input.replace)) return { set: known.set, previousId: known.previousId };
  const code = String(input.code ?? recovery.onboardingCode ?? '');
  const created = await createEmergencyCodes(code, userId, recovery.keys);
  const previousId = input.previousId as string | undefined;
  record.emergencyCodes = { ...created, published: false, previousId };
  return { set: created.set, previousId };
}

function requireSet({ emergencyCodes }: CryptoRecord, id: unknown): EmergencyCodesState {
  // Comparing ids keeps a late acknowledgement of a replaced set from publishing its successor.
  if (!emergencyCodes || emergencyCodes.set.id !== id) throw new Error('SECURITY_EMERGENCY_SET');
  return emergencyCodes;
}

/**
 * Ten codes, each of which decrypts the recovery code. They can be read again once the service has stored their set.
 */
export const emergencyOperations: HandoffFamily = {
  emergency_prepare: prepareCodes,

  emergency_pending({ record }) {
    const codes = record.emergencyCodes;
    // `previousId` is returned even when there is no set left to publish.
    return { set: codes && !codes.published ? codes.set : null, previousId: codes?.previousId };
  },

  emergency_ack({ record, input }) {
    requireSet(record, input.id).published = true;
    return { saved: true };
  },

  emergency_codes({ record }) {
    const codes = record.emergencyCodes;
    return { codes: codes?.published ? codes.codes : null };
  },

  /** The recovery code itself is never returned. */
  async emergency_open(call) {
    const { userId, input } = call;
    const code = await openEmergencyCode(String(input.code), userId, input.set as EmergencyCodeSet);
    // `code` comes after the envelope's fields, so the decrypted recovery code wins over a field
    // of that name in the envelope.
    return stageRestore({ ...call, input: { ...(input.envelope as object), code } });
  },

  emergency_discard({ record, input }) {
    // A published set gets the same error as an unknown id.
    if (requireSet(record, input.id).published) throw new Error('SECURITY_EMERGENCY_SET');
    delete record.emergencyCodes;
    return { discarded: true };
  },
};
