/*
 * Manages the device's pending key package and the stepwise change of its signing key, both kept
 * in the record beside the core's state. A rotation is prepared, may be rebased while its phase is
 * 'prepared', moves to 'groups' on activation and is removed when finished. Handlers don't alter
 * the record they get: those that change something return a new one as `next`, in which the core
 * state and the pending entry belong together.
 */
import { type CredentialRotation, prepareRotation } from '../credential-rotation';
import type { CryptoRecord, PendingKeyPackage } from '../crypto-record';
import {
  type CallCore,
  changeCore,
  requireAccepted,
  type StoreCall,
  type StoreFamily,
  type StoreOutcome,
} from './store-operation';

/** Key packages and the change of the device's signing key. */
export const credentialOperations = {
  pending_key_package({ record }) {
    return { result: { pending: record.pendingKeyPackage ?? null } };
  },

  // Repeating the request returns the package that still waits for its acknowledgement, so a retry
  // creates no second one. Only a stale package is replaced.
  async prepare_key_package({ record, input, callCore }) {
    const { ttlSeconds, retainedRefs } = input;
    const known = record.pendingKeyPackage;
    if (known && !(await isStale(callCore, record.state, known))) return { result: { pending: known } };
    // A new package changes the state. Undoing a send or commit brings back its `beforeState`,
    // which would know nothing of the package. Returning a known package is harmless, so that
    // comes first.
    if (record.pendingSend || record.pendingCommit) {
      throw new Error('Pending operation must be resolved');
    }
    const { state, keyPackage } = await changeCore(
      callCore,
      { op: 'key_package', state: record.state, identity: record.id, ttlSeconds, retainedRefs },
      'KeyPackage preparation failed',
      'keyPackage',
    );
    const pendingKeyPackage: PendingKeyPackage = {
      id: crypto.randomUUID(),
      bytes: keyPackage,
      ttlSeconds: Number(ttlSeconds),
    };
    return { result: { pending: pendingKeyPackage }, next: { ...record, state, pendingKeyPackage } };
  },

  ack_key_package({ record, input }) {
    // `String` keeps a missing ID from matching a missing package. A second acknowledgement fails,
    // as does one for a package replaced since.
    if (record.pendingKeyPackage?.id !== String(input.id)) throw new Error('Pending KeyPackage mismatch');
    return { result: { acknowledged: true }, next: { ...record, pendingKeyPackage: undefined } };
  },

  credential_rotation({ record }) {
    return { result: { pending: record.credentialRotation ?? null } };
  },

  // A rotation under way is returned in whatever phase it is, and the version and hash in the
  // input are then ignored.
  async prepare_credential_rotation(call) {
    const pending = call.record.credentialRotation;
    return pending ? { result: { pending } } : rotate(call);
  },

  // Prepares the rotation again on the version and hash now given. Once the phase is 'groups', the
  // new key is in use and this is refused.
  async rebase_credential_rotation(call) {
    if (call.record.credentialRotation?.phase !== 'prepared') {
      throw new Error('Credential transition cannot rebase');
    }
    return rotate(call);
  },

  async activate_credential_rotation(call) {
    const { record, input } = call;
    const rotation = record.credentialRotation;
    if (!rotation || rotation.eventHash !== input.eventHash || rotation.body.publicKey !== input.publicKey) {
      throw new Error('SECURITY_CREDENTIAL_TRANSITION');
    }
    // A repeated activation succeeds without asking the core again.
    if (rotation.phase === 'groups') return { result: { activated: true } };
    const { publicKey } = rotation.body;
    const next = await changeKeys(call, 'activate_signing_key', publicKey, 'Credential activation failed');
    // The record's own key changes together with the state. The rotation stays, because
    // `finish_credential_rotation` needs its `oldPublicKey`.
    return {
      result: { activated: true },
      next: { ...next, publicKey, credentialRotation: { ...rotation, phase: 'groups' } },
    };
  },

  async finish_credential_rotation(call) {
    const rotation = call.record.credentialRotation;
    if (rotation?.phase !== 'groups') throw new Error('Credential rotation incomplete');
    const { oldPublicKey } = rotation;
    const next = await changeKeys(call, 'retire_signing_key', oldPublicKey, 'Credential retirement failed');
    return { result: { completed: true }, next: { ...next, credentialRotation: undefined } };
  },
} satisfies StoreFamily;

const DAY_SECONDS = 24 * 60 * 60;

/**
 * Whether the latest package was made more than a day ago. The service counts its lifetime from when it gets it, and would
 * hand it out for weeks after everybody refuses it.
 */
async function isStale(
  callCore: CallCore,
  state: string,
  { ttlSeconds }: PendingKeyPackage,
): Promise<boolean> {
  // Expiry minus lifetime gives the time of creation, in seconds. A package made 100,000 seconds
  // ago lies before the limit of 86,400 and is stale; one made 80,000 seconds ago is not. Without
  // `lastExpiry` the comparison is with NaN, which is false, so the package is kept.
  const { lastExpiry } = await callCore({ op: 'key_package_refs', state });
  return Number(lastExpiry) - ttlSeconds < Date.now() / 1000 - DAY_SECONDS;
}

/** Also in the state that comes back when a message or commit under way is undone, or the old keys would come back with it. */
async function changeKeys(
  { record, callCore }: StoreCall,
  op: string,
  publicKey: string,
  failure: string,
): Promise<CryptoRecord> {
  const change = async (state: string) =>
    (await changeCore(callCore, { op, state, publicKey }, failure)).state;
  const changeBefore = async <Pending extends { beforeState: string }>(pending: Pending | undefined) =>
    pending && { ...pending, beforeState: await change(pending.beforeState) };
  // Up to three states are changed one after another. If one change throws, no record is returned,
  // so the states can't end up with different keys.
  return {
    ...record,
    state: await change(record.state),
    pendingSend: await changeBefore(record.pendingSend),
    pendingCommit: await changeBefore(record.pendingCommit),
  };
}

async function rotate({
  userId,
  record,
  input,
  callCore,
}: StoreCall<'prepare_credential_rotation'>): Promise<StoreOutcome<{ pending: CredentialRotation }>> {
  // Unlike `changeKeys`, this changes only `record.state`. If a send or commit were pending,
  // undoing it would bring back a state without the prepared key.
  if (record.pendingSend || record.pendingCommit || record.pendingKeyPackage) {
    throw new Error('Pending operation must be resolved');
  }
  const { state, pending } = await prepareRotation(
    userId,
    record.id,
    record.publicKey,
    { version: input.version, previousHash: input.previousHash },
    record.state,
    async (request) => {
      const reply = await callCore(request);
      requireAccepted(reply);
      // Other requests, such as for a signature, may come back without a state. Here it must be
      // present, or the rotation would name a key that the stored state lacks.
      if (request.op === 'prepare_signing_key' && typeof reply.state !== 'string') {
        throw new Error('Crypto core omitted state');
      }
      return reply as { state?: string; publicKey?: string; signature?: string };
    },
  );
  return { result: { pending }, next: { ...record, state, credentialRotation: pending } };
}
