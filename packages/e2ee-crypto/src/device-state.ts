import { Refusal } from './refusal';

/** They leave the state as it is. */
export const readOnlyOps: ReadonlySet<string> = new Set([
  'sign',
  'members',
  'key_package_refs',
  'get_checkpoint',
  'group_status',
]);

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

/**
 * Gives what `JSON.stringify` gives, but copies the MLS states only once: those of hundreds of large groups take many megabytes.
 * They are base64, which needs no quoting.
 */
export function writeDeviceState({ groups, ...device }: DeviceState): string {
  let text = `${JSON.stringify({ v: STATE_VERSION, ...device }).slice(0, -1)},"groups":{`;
  let separator = '';
  for (const [chatId, { mls, ...group }] of groups) {
    text += `${separator}${JSON.stringify(chatId)}:${JSON.stringify(group).slice(0, -1)},"mls":"${mls}"}`;
    separator = ',';
  }
  return `${text}}}`;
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

/** That group alone, if there is one. */
function groupsWith(groups: DeviceState['groups'], chatId: unknown): DeviceState['groups'] {
  const group = groups.get(String(chatId));
  return new Map(group && [[String(chatId), group]]);
}

/** A state that holds nothing but one of the groups, if there is such a group. */
export const partWithGroup = (groups: DeviceState['groups'], chatId: string): string =>
  partOf({ groups: groupsWith(groups, chatId) });

export const packageRefsOf = ({ packages }: DeviceState) => ({
  refs: packages.map(({ ref }) => ref),
  /** When the newest one runs out, in seconds since the epoch. */
  lastExpiry: Math.max(0, ...packages.map(({ exp }) => exp)),
});

interface HostRequest {
  op: string;
  chatId?: unknown;
  [field: string]: unknown;
}

/** What the host can do with a state by itself, and what it gives the core for everything else. */
export interface StateReader {
  /** The response to a request that needs no cryptography; undefined when it is one for the core. */
  answer(request: HostRequest): Record<string, unknown> | undefined;
  /**
   * What the core needs of the state for any other request: keys of the device, one group, or both. It stays short however
   * many groups there are.
   */
  partFor(request: HostRequest): string;
  /** The whole state once the core has changed the part for that request. */
  wholeWith(changedPart: string, request: HostRequest): string;
  /**
   * Text that stays the same until the members of the chat's group change or their keys do. The answers to "members" and
   * "group_status" depend on nothing else, and take long in large groups.
   */
  membershipOf(chatId: unknown): string;
  /** The reader of a state that this one has just written, which need not be read for it. */
  readerAfter(state: string): StateReader | undefined;
}

/** A group's context is shorter than this and its id together; a character of that takes up to three bytes. */
const CONTEXT_BYTES = 128;

function membershipText(activeKey: string, { groupId, epoch, joinedAt, removed, mls }: StoredGroup): string {
  // An MLS state begins with the context, which contains the digest of all members and their keys. The secrets of the epoch
  // come next: some of them may go with it.
  const context = mls.slice(0, Math.ceil((CONTEXT_BYTES + 3 * groupId.length) / 3) * 4);
  // Two accounts on this computer may be in one group, each with a status of its own.
  return JSON.stringify([activeKey, groupId, epoch, joinedAt, removed, context]);
}

/** The state after the chat's next event has got its place; undefined when the core has to say what is wrong with it. */
function withCheckpoint(device: DeviceState, request: HostRequest): DeviceState | undefined {
  const { chatId, sequence, expectedEpoch, recoveryBootstrap } = request;
  const group = typeof chatId === 'string' ? device.groups.get(chatId) : undefined;
  const isInOrder =
    group &&
    recoveryBootstrap !== true &&
    Number.isSafeInteger(sequence) &&
    (sequence as number) > group.seq &&
    (expectedEpoch === undefined || expectedEpoch === group.epoch);
  if (!isInOrder) return undefined;
  const groups = new Map(device.groups).set(chatId as string, { ...group, seq: sequence as number });
  return { ...device, groups };
}

export function readerOfState(text: string): StateReader {
  try {
    return readerOf(readDeviceState(text));
  } catch {
    // The core says what is wrong with it.
    return {
      answer: () => undefined,
      partFor: () => text,
      wholeWith: (changed) => changed,
      membershipOf: () => text,
      readerAfter: () => undefined,
    };
  }
}

function readerOf(device: DeviceState): StateReader {
  const { active, keys, groups } = device;
  let written: { state: string; device: DeviceState } | undefined;
  const write = (changed: DeviceState) => {
    written = { state: writeDeviceState(changed), device: changed };
    return written.state;
  };
  return {
    answer(request) {
      const { op, chatId } = request;
      if (op === 'key_package_refs') return packageRefsOf(device);
      if (op === 'checkpoint') {
        const changed = withCheckpoint(device, request);
        return changed && { state: write(changed) };
      }
      const isPlaceRead = op === 'get_checkpoint' && typeof chatId === 'string' && chatId !== '';
      return isPlaceRead ? checkpointOf(groups.get(chatId)) : undefined;
    },
    partFor({ op, chatId }) {
      if (op === 'sign') return partOf({ active, keys: keys.filter(({ pub }) => pub === active) });
      const part = groupsWith(groups, chatId);
      return readOnlyOps.has(op) ? partOf({ groups: part }) : writeDeviceState({ ...device, groups: part });
    },
    wholeWith(changedPart, { chatId }) {
      const changed = readDeviceState(changedPart);
      const all = new Map(groups);
      const group = changed.groups.get(String(chatId));
      if (group) all.set(String(chatId), group);
      else all.delete(String(chatId));
      return write({ ...changed, groups: all });
    },
    membershipOf(chatId) {
      const group = groups.get(String(chatId));
      return group ? membershipText(active, group) : '';
    },
    readerAfter: (state) => (written?.state === state ? readerOf(written.device) : undefined),
  };
}
