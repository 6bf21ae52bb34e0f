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

interface CheckpointRequest extends ReadingRequest {
  sequence?: unknown;
  expectedEpoch?: unknown;
}

/** The group's context, with the digest of its tree, stands first in its MLS state, and what is behind it stays for an epoch. */
const CONTEXT_BYTES = 128;

/** Changes with the members and their keys, but not with each message. Another account here may be in the same group. */
function nameOfMembers(device: string, { groupId, epoch, joinedAt, removed, mls }: StoredGroup): string {
  const bytes = CONTEXT_BYTES + 3 * groupId.length;
  const context = mls.slice(0, 4 * Math.ceil(bytes / 3));
  return JSON.stringify([device, groupId, epoch, joinedAt, removed, context]);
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
  /** Stands for all that the answer to "members" or "group_status" depends on, which take long in large groups. */
  nameFor(request: ReadingRequest): string;
  /** The state once the chat's next event has got its place, if that is in order; the core says what is not. */
  moveOn(request: CheckpointRequest): string | undefined;
  /**
   * What the core needs to change the device's keys or the group of that chat, and the whole state after such a change. The
   * groups of a few large communities together are longer than the response that the host accepts.
   */
  openGroup(chatId: unknown): { part: string; wholeWith(changed: string): string };
}

export function readerOfState(text: string): StateReader {
  let device: DeviceState;
  try {
    device = readDeviceState(text);
  } catch {
    // The core says what is wrong with it.
    const whole = { part: text, wholeWith: (changed: string) => changed };
    return {
      answer: () => undefined,
      partFor: () => text,
      nameFor: () => text,
      moveOn: () => undefined,
      openGroup: () => whole,
    };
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
    nameFor({ chatId }) {
      const group = groups.get(String(chatId));
      return group ? nameOfMembers(active, group) : '';
    },
    moveOn({ chatId, sequence, expectedEpoch }) {
      const group = typeof chatId === 'string' ? groups.get(chatId) : undefined;
      const isNext = Number.isSafeInteger(sequence) && group && (sequence as number) > group.seq;
      if (!isNext || (expectedEpoch !== undefined && expectedEpoch !== group.epoch)) return undefined;
      const moved = new Map(groups).set(chatId as string, { ...group, seq: sequence as number });
      return writeDeviceState({ ...device, groups: moved });
    },
    openGroup(id) {
      const chatId = String(id);
      const group = groups.get(chatId);
      return {
        part: writeDeviceState({ ...device, groups: new Map(group && [[chatId, group]]) }),
        wholeWith(changed) {
          const after = readDeviceState(changed);
          const all = new Map(groups);
          const changedGroup = after.groups.get(chatId);
          if (changedGroup) all.set(chatId, changedGroup);
          else all.delete(chatId);
          return writeDeviceState({ ...after, groups: all });
        },
      };
    },
  };
}
