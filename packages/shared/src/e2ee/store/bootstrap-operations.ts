import type { OwnBootstrap } from '../crypto-record';
import type { HandoffFamily } from './handoff-operation';

const changedGenesis = () => new Error('SECURITY_OWN_GENESIS_CHANGED');

/** The first device remembers the beginning of the account's roster until the service returns exactly that one. */
export const bootstrapOperations: HandoffFamily = {
  bootstrap_bind({ record, input }) {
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

  bootstrap_confirm({ record, input }) {
    if (record.ownBootstrap && record.ownBootstrap.eventHash !== input.eventHash) throw changedGenesis();
    delete record.ownBootstrap;
    return { confirmed: true };
  },
};
