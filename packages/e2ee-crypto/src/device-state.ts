import { Refusal } from './refusal';

const STATE_VERSION = 1;
/** Own messages in a row before the device should bring new key material into the group. */
const ROTATION_MESSAGES = 256;

/** An Ed25519 key of the device; both halves in base64. */
export interface SigningKey {
  pub: string;
  seed: string;
}

/** A published key package with the private keys that open a welcome made for it. */
export interface StoredKeyPackage {
  /** Lower-case hex SHA-256 of the published bytes: the name by which the service knows the package. */
  ref: string;
  /** The name by which a welcome addresses the package, in base64. */
  kpRef: string;
  /** End of its lifetime in seconds since 1970. */
  exp: number;
  /** Public half of the signing key that it was made with. */
  pub: string;
  kp: string;
  init: string;
  leaf: string;
}

export interface StoredGroup {
  groupId: string;
  epoch: number;
  /** The last event of the chat that this group has taken in. */
  seq: number;
  /** Own messages since the device last brought new key material into the group. */
  count: number;
  /** Milliseconds since 1970. */
  joinedAt: number;
  removed?: true;
  /** The group's MLS state in base64. It stays text until an operation needs this very group. */
  mls: string;
}

/** Everything a device knows; between two requests it exists only as the text that the host keeps. */
export interface DeviceState {
  active: string;
  next: string | null;
  keys: SigningKey[];
  packages: StoredKeyPackage[];
  groups: Map<string, StoredGroup>;
}

export function readDeviceState(text: unknown): DeviceState {
  if (typeof text !== 'string') throw new Refusal('state_missing');
  try {
    const { v, active, next, keys, packages, groups } = JSON.parse(text);
    if (v !== STATE_VERSION || typeof active !== 'string') throw new Error('unknown state');
    if (!Array.isArray(keys) || !Array.isArray(packages)) throw new Error('unknown state');
    return { active, next, keys, packages, groups: new Map(Object.entries(groups)) };
  } catch {
    throw new Refusal('state_invalid');
  }
}

export function writeDeviceState(state: DeviceState): string {
  return JSON.stringify({ v: STATE_VERSION, ...state, groups: Object.fromEntries(state.groups) });
}

/** How far the device is in a chat's group; without a group, at its beginning. */
export function checkpointOf(group: StoredGroup | undefined) {
  if (!group) return { sequence: 0, epoch: 0, applicationCount: 0, rotationRequired: false };
  const { groupId, seq, epoch, count, removed } = group;
  const rotationRequired = !removed && count >= ROTATION_MESSAGES;
  return {
    groupId,
    sequence: seq,
    epoch,
    applicationCount: count,
    rotationRequired,
    ...(removed && { removed }),
  };
}

const partOf = (part: Partial<DeviceState>) =>
  writeDeviceState({ active: '', next: null, keys: [], packages: [], groups: new Map(), ...part });

/** A state that holds nothing but one of the groups, if there is such a group. */
export function partWithGroup(groups: DeviceState['groups'], chatId: string): string {
  const group = groups.get(chatId);
  return partOf({ groups: new Map(group && [[chatId, group]]) });
}

export const packageRefsOf = ({ packages }: DeviceState) => ({
  refs: packages.map(({ ref }) => ref),
  /** When the newest one runs out, in seconds since the epoch. */
  lastExpiry: Math.max(0, ...packages.map(({ exp }) => exp)),
});

interface ReadingRequest {
  op: string;
  chatId?: unknown;
}

/** What the host can read in a state by itself, and what it gives the core for everything else. */
export interface StateReader {
  /** The response to a request that needs no cryptography; undefined when it is one for the core. */
  answer(request: ReadingRequest): object | undefined;
  /**
   * What the core needs of the state for any other reading request: the active signing key or one group. It stays short
   * however many groups there are, and the same while only others change.
   */
  partFor(request: ReadingRequest): string;
}

export function readerOfState(text: string): StateReader {
  let device: DeviceState;
  try {
    device = readDeviceState(text);
  } catch {
    // The core says what is wrong with it.
    return { answer: () => undefined, partFor: () => text };
  }
  const { active, keys, groups } = device;
  return {
    answer({ op, chatId }) {
      if (op === 'key_package_refs') return packageRefsOf(device);
      const isCheckpoint = op === 'get_checkpoint' && typeof chatId === 'string' && chatId !== '';
      return isCheckpoint ? checkpointOf(groups.get(chatId)) : undefined;
    },
    partFor({ op, chatId }) {
      if (op === 'sign') return partOf({ active, keys: keys.filter(({ pub }) => pub === active) });
      return partWithGroup(groups, String(chatId));
    },
  };
}
