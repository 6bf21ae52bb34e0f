import {
  copyJson,
  encodeProtectedJson,
  type ProtectedJsonCodec,
} from '@nadri/shared/chat/protected-json-state';
import { changeEntries, readEntry } from './identity-database';
import { createStorageKey, type Sealed, seal, unseal } from './sealed';

type StoredDocument = Sealed & { key: CryptoKey };

/**
 * Performs one operation on an account's encrypted document, one at a time in all tabs. Runs in pages and workers. The
 * caller has checked the user id.
 */
export async function invokeProtectedJsonStore<State>(
  userId: string,
  codec: ProtectedJsonCodec<State>,
  op: string,
  input?: unknown,
): Promise<unknown> {
  if (!navigator.locks) throw new Error('Secure storage lock unavailable');
  const place = `${codec.namespace}:v1:${userId}`;
  return navigator.locks.request(`nadri-${codec.namespace}-store-${userId}`, async () => {
    const stored = (await readEntry(place)) as StoredDocument | undefined;
    const state: State = stored ? JSON.parse(await unseal(stored.key, place, stored)) : codec.empty();
    const result = codec.update(state, op, input);
    if (op !== codec.readOp) {
      const text = encodeProtectedJson(codec, state, result);
      const key = stored?.key ?? (await createStorageKey());
      await changeEntries([[place, { key, ...(await seal(key, place, text)) }]]);
    }
    return copyJson(result);
  });
}
