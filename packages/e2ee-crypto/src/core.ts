import { type ClientState, createGroup } from 'ts-mls/clientState.js';
import { createCommit } from 'ts-mls/createCommit.js';
import { createApplicationMessage } from 'ts-mls/createMessage.js';
import type { CiphersuiteImpl } from 'ts-mls/crypto/ciphersuite.js';
import {
  generateKeyPackageWithKey,
  type KeyPackage,
  makeKeyPackageRef,
  type PrivateKeyPackage,
} from 'ts-mls/keyPackage.js';
import type { Lifetime } from 'ts-mls/lifetime.js';
import { decodeMlsMessage, encodeMlsMessage, type MLSMessage } from 'ts-mls/message.js';
import { unprotectPrivateMessage } from 'ts-mls/messageProtection.js';
import { decryptSenderData, type PrivateMessage } from 'ts-mls/privateMessage.js';
import { processPrivateMessage } from 'ts-mls/processMessages.js';
import type { Proposal } from 'ts-mls/proposal.js';
import type { ProposalOrRef } from 'ts-mls/proposalOrRefType.js';
import { emptyPskIndex } from 'ts-mls/pskIndex.js';
import type { RatchetTree } from 'ts-mls/ratchetTree.js';
import { constantTimeEqual } from 'ts-mls/util/constantTimeCompare.js';
import {
  checkpointOf,
  type DeviceState,
  packageRefsOf,
  partWithGroup,
  readDeviceState,
  readOnlyOps,
  type SigningKey,
  type StoredGroup,
  type StoredKeyPackage,
  writeDeviceState,
} from './device-state';
import { clientConfig, createGroupCodec } from './group-state';
import { joinFromWelcome } from './join';
import { checkMembership, deviceIdOf, type Member, membersOf } from './membership';
import type { Primitives } from './primitives';
import { ensure, Refusal } from './refusal';
import { createSuite, SUITE_NAME } from './suite';
import { fromUtf8, utf8 } from './text';

/** One request of the host or the browser store: the operation, the device's state and its own fields. */
export interface CryptoCoreRequest {
  op: string;
  state?: string;
  readOnly?: boolean;
  [field: string]: unknown;
}

/** The answer: `error` when the request was refused, else the next state and the operation's results. */
export interface CryptoCoreResponse {
  state?: string;
  error?: string;
  [field: string]: unknown;
}

type Fields = Record<string, unknown>;
type Operation = (device: DeviceState, request: Fields) => Promise<Fields> | Fields;

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY_SECONDS = 86_400;

/** Clocks of two devices differ: a new key package counts as valid since yesterday. */
const CLOCK_TOLERANCE_SECONDS = DAY_SECONDS;
/** For older applications a member whose leaf has expired blocks every addition, and nobody could suspend the creator. */
const CREATOR_LIFETIME_SECONDS = 10 * 365 * DAY_SECONDS;
/** Nobody is added with an old package, but who was added in time may be away for months. */
const OPENING_GRACE_SECONDS = 180 * DAY_SECONDS;
/** How many more members than known devices a group may have here: the store names those that it doesn't know. */
const UNKNOWN_MEMBERS = 100;
/** New members renew their leaf one after another, so that they don't cross the creator's additions. */
const LEAF_RENEWAL_DELAY = HOUR;
const LEAF_RENEWAL_STEP = 10 * MINUTE;
const LEAF_RENEWAL_SLOTS = 64;

/** In base64, several times what a member's keys and messages under way take. Nobody can make a device's state grow. */
const LONGEST_MEMBER = 4 * 1024;
/** The same for a node of the tree, which may be empty: members who have left leave gaps. */
const LONGEST_NODE = 32;
/** Those of a refresh. Comparing thousands with each other and with the members would take minutes. */
const MOST_PROPOSALS = 2;
/** More than any application writes. The host accepts no response that is much longer. */
const LONGEST_PAYLOAD = 2 * 1024 * 1024;
/** From some thousands of levels on, an object can be read but not written again. */
const DEEPEST_PAYLOAD = 100;

/** Refusals that tell the caller what to do next; any other failure of these operations reads the same. */
const TELLING_CODES = new Set(['welcome_key_package_missing', 'welcome_lifetime_expired']);
const FAILURE_CODES = new Map([
  ['apply_commit', 'commit_rejected'],
  ['inspect_commit', 'commit_rejected'],
  ['receive', 'message_rejected'],
  ['receive_some', 'message_rejected'],
  ['join', 'join_failed'],
]);

const FRAMING_LABEL = utf8('MLS 1.0 FramedContentTBS');

const nowSeconds = () => Math.floor(Date.now() / 1000);

function textField(request: Fields, name: string): string {
  const value = request[name];
  ensure(typeof value === 'string' && value !== '', `${name}_invalid`);
  return value;
}

function wholeNumberField(request: Fields, name: string): number {
  const value = request[name];
  ensure(Number.isSafeInteger(value) && (value as number) >= 0, `${name}_invalid`);
  return value as number;
}

function groupOf(device: DeviceState, request: Fields): StoredGroup {
  const group = device.groups.get(textField(request, 'chatId'));
  ensure(group, 'group_missing');
  return group;
}

function activeGroupOf(device: DeviceState, request: Fields): StoredGroup {
  const group = groupOf(device, request);
  ensure(!group.removed, 'not_a_member');
  return group;
}

function checkEpoch(request: Fields, epoch: number): void {
  if (request['expectedEpoch'] === undefined) return;
  ensure(wholeNumberField(request, 'expectedEpoch') === epoch, 'epoch_mismatch');
}

function nextSequence(request: Fields, group: StoredGroup): number {
  const sequence = wholeNumberField(request, 'sequence');
  ensure(sequence > group.seq, 'sequence_not_ahead');
  return sequence;
}

function signingKey(device: DeviceState, publicKey: string | null): SigningKey {
  const key = device.keys.find(({ pub }) => pub === publicKey);
  ensure(key, 'signing_key_missing');
  return key;
}

const isShallow = (value: unknown, depth = 0): boolean =>
  typeof value !== 'object' ||
  (depth < DEEPEST_PAYLOAD && Object.values(value ?? {}).every((one) => isShallow(one, depth + 1)));

/** Null for what is no object in JSON, too long or too deep. Any member can send that, and those who read it must get past it. */
function readPayload(message: Uint8Array): object | null {
  if (message.length > LONGEST_PAYLOAD) return null;
  try {
    const payload = JSON.parse(fromUtf8(message));
    return typeof payload === 'object' && isShallow(payload) ? payload : null;
  } catch {
    return null;
  }
}

const longestState = (tree: RatchetTree) =>
  LONGEST_MEMBER * (membersOf(tree).length + 1) + LONGEST_NODE * tree.length;

function memberNamed(state: ClientState, deviceId: string): Member {
  const member = membersOf(state.ratchetTree).find((candidate) => candidate.deviceId === deviceId);
  ensure(member, 'member_missing');
  return member;
}

/**
 * Makes the core over one set of primitives. The core keeps nothing between two requests and never
 * rejects: every refusal is an `error` in the answer.
 */
export function createCore(primitives: Primitives) {
  const suite = createSuite(primitives);
  const groups = createGroupCodec(primitives);
  const { toBase64, fromBase64 } = primitives;

  const encodeMessage = (message: MLSMessage) => toBase64(encodeMlsMessage(message));

  function decodeMessage(text: string): MLSMessage {
    const bytes = fromBase64(text);
    const decoded = decodeMlsMessage(bytes, 0);
    ensure(decoded && decoded[1] === bytes.length, 'message_invalid');
    return decoded[0];
  }

  function addSigningKey(device: DeviceState): SigningKey {
    const seed = primitives.randomBytes(32);
    const key = { pub: toBase64(primitives.ed25519PublicKey(seed)), seed: toBase64(seed) };
    device.keys.push(key);
    return key;
  }

  function randomUuid(): string {
    const bytes = primitives.randomBytes(16);
    bytes[6] = (bytes[6]! & 0x0f) | 0x40;
    bytes[8] = (bytes[8]! & 0x3f) | 0x80;
    const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
    return hex.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
  }

  /** A key package of the device, made with its active signing key. */
  function makeKeyPackage(device: DeviceState, identity: string, lifetimeSeconds: number) {
    const key = signingKey(device, device.active);
    const lifetime: Lifetime = {
      notBefore: BigInt(nowSeconds() - CLOCK_TOLERANCE_SECONDS),
      notAfter: BigInt(nowSeconds() + lifetimeSeconds),
    };
    return generateKeyPackageWithKey(
      { credentialType: 'basic', identity: utf8(identity) },
      {
        versions: ['mls10'],
        ciphersuites: [SUITE_NAME],
        extensions: [],
        proposals: [],
        credentials: ['basic'],
      },
      lifetime,
      [],
      { signKey: fromBase64(key.seed), publicKey: fromBase64(key.pub) },
      suite,
    );
  }

  /** With nobody in it but this device. */
  async function newGroup(device: DeviceState, request: Fields, groupId: string): Promise<ClientState> {
    const { publicPackage, privatePackage } = await makeKeyPackage(
      device,
      textField(request, 'identity'),
      CREATOR_LIFETIME_SECONDS,
    );
    return createGroup(utf8(groupId), publicPackage, privatePackage, [], suite, clientConfig);
  }

  /** Puts a group that took in a commit or a welcome back into its entry. */
  function storeNewEpoch(group: StoredGroup, state: ClientState): void {
    checkMembership(state.ratchetTree);
    const mls = groups.encode(groups.checkPrivateKeys(state));
    ensure(mls.length <= longestState(state.ratchetTree), 'group_too_long');
    group.epoch = Number(state.groupContext.epoch);
    group.mls = mls;
  }

  /**
   * A suite that signs a commit's framing with the key that the group still knows, and the new leaf
   * with the key that this very commit introduces.
   */
  function suiteForNewKey(newSeed: Uint8Array): CiphersuiteImpl {
    // One length byte stands before the label.
    const isFraming = (message: Uint8Array) => FRAMING_LABEL.every((byte, at) => message[at + 1] === byte);
    return {
      ...suite,
      signature: {
        ...suite.signature,
        sign: async (seed, message) => suite.signature.sign(isFraming(message) ? seed : newSeed, message),
      },
    };
  }

  /** Moves the group into its next epoch. `newSeed` also changes the signing key of the own leaf. */
  async function commit(group: StoredGroup, state: ClientState, proposals: Proposal[], newSeed?: Uint8Array) {
    const { newState, commit, welcome } = await createCommit(
      { state, cipherSuite: newSeed ? suiteForNewKey(newSeed) : suite },
      { extraProposals: proposals, ratchetTreeExtension: true },
    );
    const bringsNewKeys = proposals.length === 0 || proposals.some((each) => each.proposalType === 'remove');
    if (bringsNewKeys) group.count = 0;
    storeNewEpoch(group, newSeed ? { ...newState, signaturePrivateKey: newSeed } : newState);
    return {
      commit: encodeMessage(commit),
      ...(welcome && { welcome: encodeMessage({ version: 'mls10', wireformat: 'mls_welcome', welcome }) }),
    };
  }

  function openForCommit(device: DeviceState, request: Fields) {
    const group = activeGroupOf(device, request);
    checkEpoch(request, group.epoch);
    return { group, state: groups.decode(group.mls) };
  }

  function addition(request: Fields): Proposal {
    const message = decodeMessage(textField(request, 'keyPackage'));
    ensure(message.wireformat === 'mls_key_package', 'key_package_invalid');
    const { keyPackage } = message;
    ensure(deviceIdOf(keyPackage.leafNode) === textField(request, 'targetDeviceId'), 'key_package_device');
    return { proposalType: 'add', add: { keyPackage } };
  }

  function removal(state: ClientState, request: Fields): Proposal {
    const { leafIndex } = memberNamed(state, textField(request, 'targetDeviceId'));
    ensure(leafIndex !== state.privatePath.leafIndex, 'own_device');
    return { proposalType: 'remove', remove: { removed: leafIndex } };
  }

  /** Opens a message of the group's current epoch and tells which member sent it. */
  async function readGroupMessage(state: ClientState, text: string, contentType: 'commit' | 'application') {
    const message = decodeMessage(text);
    ensure(message.wireformat === 'mls_private_message', 'message_kind');
    const { privateMessage } = message;
    const { groupId, epoch } = state.groupContext;
    ensure(
      privateMessage.contentType === contentType &&
        privateMessage.epoch === epoch &&
        constantTimeEqual(privateMessage.groupId, groupId),
      'message_kind',
    );
    return { privateMessage, sender: await senderOf(state, privateMessage) };
  }

  async function openMessage(state: ClientState, text: string) {
    const { privateMessage, sender } = await readGroupMessage(state, text, 'application');
    const result = await processPrivateMessage(state, privateMessage, emptyPskIndex, suite, () => 'reject');
    ensure(result.kind === 'applicationMessage', 'message_kind');
    return { result, senderDeviceId: sender.deviceId };
  }

  async function senderOf(state: ClientState, message: PrivateMessage): Promise<Member> {
    const data = await decryptSenderData(message, state.keySchedule.senderDataSecret, suite);
    const sender = membersOf(state.ratchetTree).find(({ leafIndex }) => leafIndex === data?.leafIndex);
    ensure(sender, 'sender_missing');
    return sender;
  }

  /** Nothing but what honest members do, before the library compares it with everything in the group. */
  async function checkProposals(state: ClientState, message: PrivateMessage): Promise<void> {
    const { keySchedule, secretTree, ratchetTree, groupContext } = state;
    const { content } = await unprotectPrivateMessage(
      keySchedule.senderDataSecret,
      message,
      secretTree,
      ratchetTree,
      groupContext,
      clientConfig.keyRetentionConfig,
      suite,
    );
    ensure(content.content.contentType === 'commit', 'message_kind');
    const { proposals } = content.content.commit;
    const isHonest = (each: ProposalOrRef) =>
      each.proposalOrRefType === 'proposal' &&
      (each.proposal.proposalType === 'add' || each.proposal.proposalType === 'remove');
    ensure(proposals.length <= MOST_PROPOSALS && proposals.every(isHonest), 'commit_content');
  }

  async function applyCommit(device: DeviceState, request: Fields): Promise<Fields> {
    const group = activeGroupOf(device, request);
    checkEpoch(request, group.epoch + 1);
    const sequence = nextSequence(request, group);
    const state = groups.decode(group.mls);
    const commit = textField(request, 'commit');
    ensure(commit.length <= longestState(state.ratchetTree), 'commit_too_long');
    const { privateMessage, sender } = await readGroupMessage(state, commit, 'commit');
    await checkProposals(state, privateMessage);
    const result = await processPrivateMessage(state, privateMessage, emptyPskIndex, suite);
    ensure(result.kind === 'newState', 'message_kind');

    const { newState } = result;
    const committer = newState.ratchetTree[sender.leafIndex * 2];
    ensure(
      committer?.nodeType === 'leaf' && deviceIdOf(committer.leaf) === sender.deviceId,
      'committer_renamed',
    );
    storeNewEpoch(group, newState);
    if (newState.groupActiveState.kind === 'removedFromGroup') group.removed = true;
    group.seq = sequence;
    return { senderDeviceId: sender.deviceId };
  }

  /** Opens the next message of a group whose state is at hand, and returns the state after it. */
  async function takeMessage(
    group: StoredGroup,
    state: ClientState,
    request: Fields,
  ): Promise<{ after: ClientState; opened: Fields }> {
    checkEpoch(request, group.epoch);
    const sequence = nextSequence(request, group);
    try {
      const { result, senderDeviceId } = await openMessage(state, textField(request, 'bytes'));
      group.seq = sequence;
      return { after: result.newState, opened: { payload: readPayload(result.message), senderDeviceId } };
    } catch (failure) {
      // A member of this very epoch can open whatever anybody can.
      const isSpoilt = request['skipInvalid'] === true && request['expectedEpoch'] !== undefined;
      if (!isSpoilt) throw failure;
      group.seq = sequence;
      return { after: state, opened: { payload: null } };
    }
  }

  /** Leaves that still live on the lifetime of the key package they came with. */
  function leavesToRenew(group: StoredGroup): { deviceId: string; expired: boolean }[] {
    const state = groups.decode(group.mls);
    const now = nowSeconds();
    return membersOf(state.ratchetTree).flatMap(({ leafIndex, deviceId, leaf }) => {
      if (leaf.leafNodeSource !== 'key_package') return [];
      const start = Number(leaf.lifetime.notBefore);
      const end = Number(leaf.lifetime.notAfter);
      const expired = end < now;
      if (expired) return { deviceId, expired };
      // Nothing to renew in a group that its creator has not shared yet.
      if (leafIndex !== state.privatePath.leafIndex || group.epoch === 0) return [];
      const delay = LEAF_RENEWAL_DELAY + (leafIndex % LEAF_RENEWAL_SLOTS) * LEAF_RENEWAL_STEP;
      const due = Date.now() >= group.joinedAt + delay || now >= (start + end) / 2;
      return due ? { deviceId, expired } : [];
    });
  }

  const signWith = (device: DeviceState, publicKey: string | null, request: Fields) => {
    const seed = fromBase64(signingKey(device, publicKey).seed);
    const signOne = (text: string) => toBase64(primitives.ed25519Sign(seed, fromBase64(text)));
    const { bytes } = request;
    if (Array.isArray(bytes)) return { signatures: bytes.map(signOne) };
    return { signature: signOne(textField(request, 'bytes')) };
  };

  const operations: Record<string, Operation> = {
    create_device(device) {
      const { pub } = addSigningKey(device);
      device.active = pub;
      return { publicKey: pub };
    },

    sign: (device, request) => signWith(device, device.active, request),
    sign_next: (device, request) => signWith(device, device.next, request),

    prepare_signing_key(device) {
      device.next ??= addSigningKey(device).pub;
      return { publicKey: device.next };
    },

    activate_signing_key(device, request) {
      const publicKey = textField(request, 'publicKey');
      if (publicKey === device.active) return {};
      ensure(publicKey === device.next, 'signing_key_not_prepared');
      device.active = publicKey;
      device.next = null;
      return {};
    },

    retire_signing_key(device, request) {
      const publicKey = textField(request, 'publicKey');
      ensure(publicKey !== device.active && publicKey !== device.next, 'signing_key_in_use');
      device.keys = device.keys.filter(({ pub }) => pub !== publicKey);
      device.packages = device.packages.filter(({ pub }) => pub !== publicKey);
      return {};
    },

    async key_package(device, request) {
      const identity = textField(request, 'identity');
      const ttlSeconds = wholeNumberField(request, 'ttlSeconds');
      const retained = new Set(Array.isArray(request['retainedRefs']) ? request['retainedRefs'] : []);
      const { publicPackage, privatePackage } = await makeKeyPackage(device, identity, ttlSeconds);
      const message = encodeMlsMessage({
        version: 'mls10',
        wireformat: 'mls_key_package',
        keyPackage: publicPackage,
      });
      const keyPackage = toBase64(message);
      const hash = Array.from(primitives.sha256(message), (byte) => byte.toString(16).padStart(2, '0'));
      const stored: StoredKeyPackage = {
        ref: hash.join(''),
        kpRef: toBase64(await makeKeyPackageRef(publicPackage, suite.hash)),
        exp: nowSeconds() + ttlSeconds,
        pub: device.active,
        kp: keyPackage,
        init: toBase64(privatePackage.initPrivateKey),
        leaf: toBase64(privatePackage.hpkePrivateKey),
      };
      // A package that the service has given out may still have a welcome on its way.
      const usable = device.packages.filter(
        ({ ref, exp }) => exp + OPENING_GRACE_SECONDS > nowSeconds() || retained.has(ref),
      );
      device.packages = [...usable, stored];
      return { keyPackage };
    },

    key_package_refs: packageRefsOf,

    async create_group(device, request) {
      const chatId = textField(request, 'chatId');
      const existing = device.groups.get(chatId);
      const isOver = !existing || existing.removed || existing.groupId === request['replacedGroupId'];
      ensure(isOver, 'group_exists');
      const groupId = randomUuid();
      const state = await newGroup(device, request, groupId);
      const group: StoredGroup = { groupId, epoch: 0, seq: 0, count: 0, joinedAt: Date.now(), mls: '' };
      storeNewEpoch(group, state);
      device.groups.set(chatId, group);
      return { groupId };
    },

    /**
     * Leaves nothing of a group but where this device was in it, as if it had been removed. Every version can read that: an
     * empty group stands for the former one.
     */
    async forget_group(device, request) {
      const group = groupOf(device, request);
      group.mls = groups.encode(await newGroup(device, request, group.groupId));
      group.removed = true;
      return {};
    },

    add_member(device, request) {
      const { group, state } = openForCommit(device, request);
      return commit(group, state, [addition(request)]);
    },

    remove_member(device, request) {
      const { group, state } = openForCommit(device, request);
      return commit(group, state, [removal(state, request)]);
    },

    /** Also for a device that somebody has taken out behind the service's back. */
    refresh_member(device, request) {
      const { group, state } = openForCommit(device, request);
      const isInside = membersOf(state.ratchetTree).some(
        ({ deviceId }) => deviceId === request['targetDeviceId'],
      );
      return commit(group, state, [...(isInside ? [removal(state, request)] : []), addition(request)]);
    },

    self_update(device, request) {
      const { group, state } = openForCommit(device, request);
      const active = signingKey(device, device.active);
      const ownIndex = state.privatePath.leafIndex * 2;
      const own = state.ratchetTree[ownIndex];
      ensure(own?.nodeType === 'leaf', 'own_leaf_missing');
      const leaf = { ...own.leaf, signaturePublicKey: fromBase64(active.pub) };
      const ratchetTree = state.ratchetTree.with(ownIndex, { nodeType: 'leaf', leaf });
      return commit(group, { ...state, ratchetTree }, [], fromBase64(active.seed));
    },

    apply_commit: applyCommit,

    async inspect_commit(device, request) {
      return { ...(await applyCommit(device, request)), state: request['state'] };
    },

    async join(device, request) {
      const chatId = textField(request, 'chatId');
      const seq = wholeNumberField(request, 'sequence');
      const message = decodeMessage(textField(request, 'welcome'));
      ensure(message.wireformat === 'mls_welcome', 'message_kind');
      const { welcome } = message;
      const addressed = new Set(welcome.secrets.map(({ newMember }) => toBase64(newMember)));
      const stored = device.packages.find(({ kpRef }) => addressed.has(kpRef));
      ensure(stored, 'welcome_key_package_missing');
      ensure(stored.exp + OPENING_GRACE_SECONDS > nowSeconds(), 'welcome_lifetime_expired');

      const published = decodeMessage(stored.kp) as MLSMessage & { keyPackage: KeyPackage };
      const privateKeys: PrivateKeyPackage = {
        initPrivateKey: fromBase64(stored.init),
        hpkePrivateKey: fromBase64(stored.leaf),
        signaturePrivateKey: fromBase64(signingKey(device, stored.pub).seed),
      };
      const known = request['allowedMembers'];
      const state = await joinFromWelcome(
        welcome,
        published.keyPackage,
        privateKeys,
        suite,
        clientConfig,
        known ? Object.keys(known).length + UNKNOWN_MEMBERS : Number.POSITIVE_INFINITY,
      );
      const epoch = Number(state.groupContext.epoch);
      checkEpoch(request, epoch);
      const groupId = fromUtf8(state.groupContext.groupId);
      // Any member can welcome a device into a group of its own.
      ensure((request['expectedGroupId'] ?? groupId) === groupId, 'group_id_mismatch');
      const group: StoredGroup = { groupId, epoch, seq, count: 0, joinedAt: Date.now(), mls: '' };
      storeNewEpoch(group, state);
      device.groups.set(chatId, group);
      device.packages = device.packages.filter((each) => each !== stored);
      return {};
    },

    async send(device, request) {
      const group = activeGroupOf(device, request);
      checkEpoch(request, group.epoch);
      const { payload } = request;
      ensure(typeof payload === 'object' && payload !== null, 'payload_invalid');
      const message = utf8(JSON.stringify(payload));
      ensure(message.length <= LONGEST_PAYLOAD, 'payload_too_long');
      const { newState, privateMessage } = await createApplicationMessage(
        groups.decode(group.mls),
        message,
        suite,
      );
      group.mls = groups.encode(newState);
      group.count += 1;
      return {
        bytes: encodeMessage({ version: 'mls10', wireformat: 'mls_private_message', privateMessage }),
      };
    },

    async receive(device, request) {
      const group = activeGroupOf(device, request);
      const { after, opened } = await takeMessage(group, groups.decode(group.mls), request);
      group.mls = groups.encode(after);
      return opened;
    },

    /** Messages of one chat, one after another: as many as fit into one response. */
    async receive_some(device, request) {
      const events = request['events'] as Fields[];
      const group = activeGroupOf(device, events[0] ?? {});
      let state = groups.decode(group.mls);
      const all: Fields[] = [];
      let length = 0;
      for (const event of events) {
        ensure(groupOf(device, event) === group, 'chatId_invalid');
        length += textField(event, 'bytes').length;
        if (all.length && length > LONGEST_PAYLOAD) break;
        const { after, opened } = await takeMessage(group, state, event);
        all.push(opened);
        state = after;
      }
      group.mls = groups.encode(state);
      return { opened: all };
    },

    /** Puts one group in as another state has it; `part` is a state with that group alone as it was here. */
    exchange_group(device, request) {
      const chatId = textField(request, 'chatId');
      const other = readDeviceState(request['other']).groups.get(chatId);
      const part = partWithGroup(device.groups, chatId);
      if (other) device.groups.set(chatId, other);
      else device.groups.delete(chatId);
      return { part };
    },

    checkpoint(device, request) {
      const group = groupOf(device, request);
      checkEpoch(request, group.epoch);
      if (request['recoveryBootstrap'] === true) {
        ensure(membersOf(groups.decode(group.mls).ratchetTree).length === 1, 'group_shared');
        ensure(group.epoch === 0 && group.count === 0, 'group_in_use');
        group.seq = wholeNumberField(request, 'sequence');
      } else {
        group.seq = nextSequence(request, group);
      }
      return {};
    },

    get_checkpoint: (device, request) => checkpointOf(device.groups.get(textField(request, 'chatId'))),

    group_status(device, request) {
      const group = device.groups.get(textField(request, 'chatId'));
      if (!group) return { epoch: 0, leafRefresh: [] };
      return { epoch: group.epoch, leafRefresh: group.removed ? [] : leavesToRenew(group) };
    },

    members(device, request) {
      const group = device.groups.get(textField(request, 'chatId'));
      if (!group) return { members: [] };
      const members = membersOf(groups.decode(group.mls).ratchetTree);
      return {
        members: members.map(({ deviceId, leaf }) => ({
          deviceId,
          publicKey: toBase64(leaf.signaturePublicKey),
        })),
      };
    },
  };

  return async function invoke(request: CryptoCoreRequest): Promise<CryptoCoreResponse> {
    const { op } = request;
    try {
      ensure(typeof op === 'string' && Object.hasOwn(operations, op), 'operation_unknown');
      const device: DeviceState =
        op === 'create_device'
          ? { active: '', next: null, keys: [], packages: [], groups: new Map() }
          : readDeviceState(request.state);
      const results = await operations[op]!(device, request);
      return readOnlyOps.has(op) ? results : { state: writeDeviceState(device), ...results };
    } catch (failure) {
      const code = failure instanceof Refusal ? failure.code : 'operation_failed';
      return { error: TELLING_CODES.has(code) ? code : (FAILURE_CODES.get(op) ?? code) };
    }
  };
}
