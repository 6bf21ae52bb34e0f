/*
 * Acknowledges a backup on records that still hold restore material, and checks which restores the
 * acknowledgement removes and which it leaves.
 */
import { expect, test } from 'vitest';
import type { CryptoRecord, RestorePending } from '../crypto-record';
import { TestRecord } from './record-fixture';

test('a device that makes backups keeps no second history and no private keys of a restore that came to nothing', async () => {
  const keys = { verifier: '', salt: '', encryptionPublicKey: '' };
  // Has no operationId, so this restore was opened but never begun; `begun` below differs in
  // having one.
  const opened: RestorePending = { keys: { ...keys, signingKey: 'private' }, content: 'history', version: 1 };
  const begun = { ...opened, operationId: 'restore' };
  // With baseVersion 1 the acknowledgement below has to name version 2, and the same digest.
  const pending = { mutationId: 'next', baseVersion: 1, digest: 'digest' };
  const recordWith = (restorePending: RestorePending) =>
    new TestRecord('anna', {
      ...{ id: 'device', publicKey: 'key', state: 'state' },
      recovery: { keys, version: 1, displayed: true, confirmed: true, dirty: true, pending },
      restorePending,
      retiredIdentities: [{ id: 'old', publicKey: 'key', secret: { state: 'state', restorePending: begun } }],
    } as unknown as CryptoRecord);

  for (const [restore, left] of [
    [opened, undefined],
    [begun, begun],
  ] as const) {
    const store = recordWith(restore);
    await store.run('recovery_ack', { mutationId: 'next', digest: 'digest', version: 2 });
    expect(store.record.restorePending).toEqual(left);
    // The retired identity's restore goes although it has an operationId; the rest of its secret
    // stays.
    expect(store.record.retiredIdentities?.[0]?.secret).toEqual({ state: 'state' });
  }
});
