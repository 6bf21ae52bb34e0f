import { deferredAuthorCredentials } from '@nadri/shared/e2ee/deferred-history';
import type { GroupPolicyState } from '@nadri/shared/e2ee/group-membership-policy';
import type { ApplicationRouting } from '@nadri/shared/e2ee/history-types';
import type { DeviceRoster, RosterEvent } from '@nadri/shared/e2ee/roster-trust';
import type { AllowedDevices } from '@nadri/shared/e2ee/store/store-operations';

/** What the service says about protected chats. */

export interface ChatRoster extends DeviceRoster {
  /** False for who may no longer read the chat. */
  canRead: boolean;
}

export interface ChatCryptoState extends GroupPolicyState {
  groupId: string;
  /** Device ids by leaf. */
  members: Record<string, string>;
  /** The credential key that each member joined with, by device. */
  credentialBindings: Record<string, string>;
  rekeyRequired: boolean;
  /** Members that ask to be let in again, and can read nothing until then. */
  waitingDeviceIds?: string[];
  /** Devices that have a key package ready. */
  joinableDeviceIds?: string[];
  /** Milliseconds since the epoch, by device. */
  leafExpiries?: Record<string, number>;
  canUseReadyDevices?: boolean;
  canUseDeferredHistory?: boolean;
  deferredHistoryUserIds?: string[];
  deferredHistoryDeviceIds?: string[];
  /** Where each member's present admission begins, by device. */
  admissionSequences?: Record<string, number>;
}

export interface CryptoEvent extends ApplicationRouting {
  sequence: number;
  epoch: number;
  kind: 'commit' | 'application';
  bytes: string;
  senderDeviceId: string;
  clientEventId: string;
  createdAt: string;
  attachmentObjectIds?: string[];
}

export interface CryptoWelcome {
  id: string;
  chatId: string;
  sequence: number;
  epoch: number;
  bytes: string;
  /** The group has been asked for a fresh one. */
  refreshRequestedAt?: string | null;
}

/** A chat whose group an account can bring back. */
export interface RecoveryChat {
  chatId: string;
  groupId: string;
  generation: number;
  sequence: number;
  /** From a service that always gives them. */
  members?: Record<string, string>;
  /** Another one as soon as the group's members may have something to do there. */
  upkeepMark?: string;
  /** Whether a device asks to be let in again. Without this, each chat has to be asked, with a signature. */
  hasWaitingDevices?: boolean;
}

export type RecoveryChatWithMembers = RecoveryChat & Pick<ChatCryptoState, 'members'>;

export const chatPath = (chatId: string): string => `/crypto/chats/${chatId}`;

export const activeDevices = ({ devices }: Pick<DeviceRoster, 'devices'>) =>
  devices.filter(({ status }) => status === 'active');

/** Who may read the chat besides the user. */
export const otherReaders = (rosters: readonly ChatRoster[], ownUserId: string): ChatRoster[] =>
  rosters.filter(({ userId, canRead }) => canRead && userId !== ownUserId);

/** Of everybody who may read the chat. */
export const readingDevices = (rosters: readonly ChatRoster[]) =>
  rosters.filter(({ canRead }) => canRead).flatMap(activeDevices);

export const memberDevices = (state: Pick<ChatCryptoState, 'members'> | null | undefined): Set<string> =>
  new Set(Object.values(state?.members ?? {}));

/** The members that can read, and let others in: one that asks to be let in again can do neither. */
export function insideDevices(
  state: Pick<ChatCryptoState, 'members' | 'waitingDeviceIds'> | null | undefined,
): Set<string> {
  const inside = memberDevices(state);
  for (const id of state?.waitingDeviceIds ?? []) inside.delete(id);
  return inside;
}

export const lastReset = ({ events }: Pick<DeviceRoster, 'events'>): RosterEvent | undefined =>
  events.findLast(({ action }) => action === 'account_reset');

/** Those that have come to the account with this reset or after it. */
export function devicesSince({ events }: Pick<DeviceRoster, 'events'>, reset: RosterEvent): Set<string> {
  const admitting = events.filter(
    ({ version, action }) => version >= reset.version && (action === 'add' || action === 'account_reset'),
  );
  return new Set(admitting.map(({ targetDeviceId }) => targetDeviceId));
}

/**
 * Who may appear in the group of the account's own devices, with the keys that each may carry. Devices from before a reset
 * may not: the service alone has said which they were.
 */
export function ownGroupDevices(roster: DeviceRoster): AllowedDevices {
  const devices = roster.devices.map(({ id }) => [id, deferredAuthorCredentials(roster, id)] as const);
  return Object.fromEntries(devices.filter(([, keys]) => keys.length));
}

/** Roster versions by account, as commits and policies are bound to them. */
export const readableVersions = (rosters: readonly ChatRoster[]): Record<string, number> =>
  Object.fromEntries(
    rosters.filter(({ canRead }) => canRead).map(({ userId, version }) => [userId, version]),
  );
