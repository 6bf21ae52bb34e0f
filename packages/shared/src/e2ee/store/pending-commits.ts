/*
 * Carries a change of a group's membership from its preparation to the service's answer.
 * prepare_commit lets the core make the commit and stores the new state together with a
 * pendingCommit that holds the state from before. ack_commit then keeps the new state and
 * abort_commit puts the old one back; both must name the clientEventId of the pending commit.
 * Replies leave out beforeState.
 */
import { ownEntry } from '../../values';
import type { CryptoRecord, PendingCommit } from '../crypto-record';
import { checkMembers } from './core-operations';
import { checkpointRequest } from './pending-sends';
import { heldBy, isGroupSetAside } from './set-aside';
import { changeCore, requireAccepted, type StoreFamily, withoutState } from './store-operation';

/**
 * To the core, removing and suspending are the same. The difference survives only in the
 * membershipAction of the pending commit.
 */
const CORE_OPERATIONS: Record<string, string> = {
  add: 'add_member',
  remove: 'remove_member',
  suspend: 'remove_member',
  update: 'self_update',
  refresh: 'refresh_member',
} satisfies Record<PendingCommit['membershipAction'], string>;

export const pendingCommitOperations = {
  async prepare_commit({ record, input, callCore }) {
    const membershipAction = String(input.membershipAction);
    // Each of them holds the whole state from before: with two at once, undoing one would undo the
    // other as well.
    const { pendingSend, pendingCommit: earlier } = record;
    // Messages to be encrypted again don't matter: one may be waiting for exactly this change of its group.
    if (pendingSend || earlier || isGroupSetAside(record, input.chatId)) {
      throw new Error('Pending operation must be resolved');
    }
    // A plain index would also find inherited names such as 'constructor'.
    const op = ownEntry(CORE_OPERATIONS, membershipAction);
    if (!op) throw new Error('Invalid membership action');

    const { chatId, keyPackage, targetDeviceId, expectedEpoch } = input;
    const request = { op, state: record.state, chatId, keyPackage, targetDeviceId, expectedEpoch };
    const reply = await changeCore(callCore, request, 'Crypto Commit preparation failed', 'commit');
    // The service hands out the keys of new members: they must be those of the devices that the page has verified.
    if (keyPackage !== undefined) await checkMembers(callCore, reply.state, input);
    // Nothing has been stored so far, so a throw in the steps above leaves the record as it was.
    const pendingCommit: PendingCommit = {
      chatId: String(chatId),
      clientEventId: String(input.clientEventId),
      bytes: reply.commit,
      welcome: typeof reply.welcome === 'string' ? reply.welcome : undefined,
      targetDeviceId: String(targetDeviceId),
      keyPackageId: input.keyPackageId as PendingCommit['keyPackageId'],
      refreshWelcomeId: input.refreshWelcomeId as PendingCommit['refreshWelcomeId'],
      membershipAction: membershipAction as PendingCommit['membershipAction'],
      expectedRosterVersions: input.expectedRosterVersions as PendingCommit['expectedRosterVersions'],
      expectedSequence: Number(input.expectedSequence),
      expectedEpoch: Number(expectedEpoch),
      beforeState: record.state,
    };
    return {
      result: { pending: publicPart(pendingCommit) },
      next: { ...record, state: reply.state, pendingCommit },
    };
  },

  pending_commit({ record, input: { chatId } }) {
    const pendingCommit = chatId ? heldBy(record, String(chatId), 'pendingCommit') : record.pendingCommit;
    return { result: { pending: pendingCommit ? publicPart(pendingCommit) : null } };
  },

  async ack_commit({ record, input, callCore }) {
    requirePending(record, input);
    // The pending commit is cleared only after the core has set the checkpoint. If that fails, it
    // stays, and the acknowledgement can be repeated.
    const { state } = await changeCore(
      callCore,
      checkpointRequest(record, input),
      'Crypto checkpoint failed',
    );
    return {
      result: { sequence: input.sequence as number },
      next: { ...record, state, pendingCommit: undefined },
    };
  },

  abort_commit({ record, input }) {
    // Needs no core: the state from before replaces the one with the commit.
    const { beforeState } = requirePending(record, input);
    return {
      result: { aborted: true },
      next: { ...record, state: beforeState, pendingCommit: undefined },
    };
  },

  /** The membership accepted by the service. */
  async get_committed_members({ record, input, callCore }) {
    // While something is pending, record.state is already ahead of what the service has accepted.
    const state = record.pendingCommit?.beforeState ?? record.pendingSend?.beforeState ?? record.state;
    // The op and state come after the input, which therefore can't replace them.
    const reply = await callCore({ ...input, op: 'members', state });
    requireAccepted(reply);
    return { result: withoutState(reply) };
  },
} satisfies StoreFamily;

const publicPart = ({ beforeState: _, ...commit }: PendingCommit) => commit;

function requirePending({ pendingCommit }: CryptoRecord, input: Record<string, unknown>): PendingCommit {
  // Throws as well when nothing is pending, so a commit can't be acknowledged or aborted twice.
  if (pendingCommit?.clientEventId !== String(input.clientEventId)) {
    throw new Error('Pending Commit mismatch');
  }
  return pendingCommit;
}
