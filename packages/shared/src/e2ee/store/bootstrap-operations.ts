import { ownEntry } from '../../values';
import type { OwnBootstrap } from '../crypto-record';
import type { HandoffFamily } from './handoff-operation';

const changedGenesis = () => new Error('SECURITY_OWN_GENESIS_CHANGED');

/** The first device remembers the beginning of the account's roster until the service returns exactly that one. */
export const bootstrapOperations: HandoffFamily = {
  bootstrap_bind({ userId, record, input }) {
    // The service may once have lost sight of the account's devices. Another beginning would shut this one out for good.
    if (ownEntry(record.trustedRosters, userId)) throw new Error('SECURITY_ROSTER_ROLLBACK');
    const candidate: OwnBootstrap = {
      deviceId: String(input.deviceId),
      publicKey: String(input.publicKey),
      eventHash: String(input.eventHash),
    };
    const bound = record.ownBootstrap;
    if (bound && JSON.stringify(bound) !== JSON.stringify(candidate)) throw changedGenesis();
    record.ownBootstrap = candidate;
    return { bound: true };
  },

  bootstrap_status: ({ record }) => ({ pending: record.ownBootstrap ?? null }),

  bootstrap_confirm({ userId, record, input }) {
    // Earlier versions have founded accounts anew that they knew.
    const known = ownEntry(record.trustedRosters, userId)?.genesisHash;
    const own = record.ownBootstrap;
    if (own && input.eventHash !== own.eventHash && input.eventHash !== known) throw changedGenesis();
    delete record.ownBootstrap;
    return { confirmed: true };
  },
};
