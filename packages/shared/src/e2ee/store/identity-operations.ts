/*
 * Creates device identities and signs with them, leaving the key work to the core. An identity is
 * an id, a public key and the core state that signing needs. Handlers return their result and, if
 * something has to be stored, the `next` record; nothing is changed in place.
 */
import type { CryptoRecord } from '../crypto-record';
import {
  type CallCore,
  changeCore,
  type StoreCall,
  type StoreFamily,
  type StoreOutcome,
} from './store-operation';

/** A new device identity. The id is made here, the keys by the core. */
export async function createIdentity(
  callCore: CallCore,
): Promise<Pick<CryptoRecord, 'id' | 'publicKey' | 'state'>> {
  const { publicKey, state } = await changeCore(
    callCore,
    { op: 'create_device' },
    'Crypto identity creation failed',
    'publicKey',
  );
  return { id: crypto.randomUUID(), publicKey, state };
}

async function sign(callCore: CallCore, state: string, bytes: unknown, failure: string): Promise<string> {
  const { error, signature } = await callCore({ op: 'sign', state, bytes });
  // A reply without a signature counts as a failure too, and the core's own error text is not
  // passed on.
  if (error || typeof signature !== 'string') throw new Error(failure);
  return signature;
}

/** Signs one of the page's requests to the service. */
export async function proveDevice({ record, input, callCore }: StoreCall): Promise<StoreOutcome> {
  const { expectedDeviceId, expectedPublicKey, bytes } = input;
  // An expectation that is left out counts as met. A page that still names the id from before a
  // re-enrollment is refused instead of getting a signature from the new identity.
  const isExpected =
    (expectedDeviceId ?? record.id) === record.id &&
    (expectedPublicKey ?? record.publicKey) === record.publicKey;
  if (!isExpected) throw new Error('SECURITY_DEVICE_PROOF_IDENTITY_CHANGE');
  const signature = await sign(callCore, record.state, bytes, 'Crypto request signature failed');
  return { result: { id: record.id, signature } };
}

/** The identity that an account reset will switch to. Works while other changes are pending. */
export const resetIdentityOperations = {
  async account_reset_identity({ record, callCore }) {
    // The identity is made once and then reused, so a repeated request gets the same id and key.
    // `next` is then undefined, as there is nothing new to store.
    const identity = record.accountResetIdentity ?? (await createIdentity(callCore));
    const { id, publicKey } = identity;
    return {
      result: { id, publicKey },
      next: record.accountResetIdentity ? undefined : { ...record, accountResetIdentity: identity },
    };
  },

  async account_reset_sign({ record, input, callCore }) {
    const identity = record.accountResetIdentity;
    if (!identity) throw new Error('SECURITY_RESET_IDENTITY');
    // Signs with the state of the coming identity, not with `record.state`, which still belongs to
    // the present one.
    const signature = await sign(callCore, identity.state, input.bytes, 'Reset signature failed');
    return { result: { signature } };
  },
} satisfies StoreFamily;
