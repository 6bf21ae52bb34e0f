/*
 * Builds MLS commits, proposals and messages with the library directly from a member's stored
 * state, and checks how another member's core answers them. A maker function changes proposals,
 * leaf or suite and hands them to `forge`; the result goes as text to the bystander's
 * `apply_commit`, which must fail with one fixed code and leave the stored state as it was. Honest
 * commits and an honest invitation made the same way must pass, so a refusal comes from the change
 * and not from the method. The tests share the bystander and depend on its state being put back
 * before each run.
 */
import type { ClientState } from 'ts-mls/clientState.js';
import { createCommit } from 'ts-mls/createCommit.js';
import { createApplicationMessage, createProposal } from 'ts-mls/createMessage.js';
import type { PublicKey } from 'ts-mls/crypto/hpke.js';
import { type KeyPackage, signKeyPackage } from 'ts-mls/keyPackage.js';
import { type LeafNodeKeyPackage, signLeafNodeKeyPackage } from 'ts-mls/leafNode.js';
import { decodeMlsMessage, encodeMlsMessage, type MLSMessage } from 'ts-mls/message.js';
import type { Proposal, Reinit } from 'ts-mls/proposal.js';
import { beforeAll, beforeEach, expect, it } from 'vitest';
import { sharedGroup, TestDevice } from '../test/devices';
import { readDeviceState } from './device-state';
import { createGroupCodec } from './group-state';
import { nodePrimitives } from './primitives-node';
import { createSuite, SUITE_NAME } from './suite';
import { utf8 } from './text';

const chatId = 'chat';
const suite = createSuite(nodePrimitives);
const toText = (message: MLSMessage) => nodePrimitives.toBase64(encodeMlsMessage(message));

let forger: TestDevice;
let bystander: TestDevice;
let before: string;

beforeAll(async () => {
  // The second device is skipped because only its leaf matters here: the helpers below find the
  // forger at tree node 0 and the victim at node 2, which is leaf 1.
  [forger, , bystander] = (await sharedGroup(chatId, ['forger', 'victim', 'bystander'])) as [
    TestDevice,
    TestDevice,
    TestDevice,
  ];
  // The state is a string, so keeping the value is enough to put the device back later.
  before = bystander.state;
});
beforeEach(() => {
  bystander.state = before;
});

/** What a member's own program could make of its group's secrets, without the core's checks. */
function stolenState(): ClientState {
  // Decodes afresh on each call, so a forgery may alter its copy freely while `forger.state` stays
  // at the epoch that the bystander expects.
  return createGroupCodec(nodePrimitives).decode(readDeviceState(forger.state).groups.get(chatId)!.mls);
}

async function forge(
  proposals: Proposal[],
  state = stolenState(),
  wireAsPublicMessage = false,
  cipherSuite = suite,
) {
  // With the tree inside the group info a welcome can be used on its own; `joinFromWelcome`
  // refuses one without it.
  const options = { extraProposals: proposals, ratchetTreeExtension: true, wireAsPublicMessage };
  return createCommit({ state, cipherSuite }, options);
}

/** The forger's state with another leaf in its own place. */
function withOwnLeaf(change: (victimKey: Uint8Array) => object): ClientState {
  // Only the tree is replaced: `signaturePrivateKey` remains the forger's, even if the changed
  // leaf shows the victim's public key. `with` copies the array and leaves the decoded one alone.
  const state = stolenState();
  const [own, , other] = state.ratchetTree;
  if (own?.nodeType !== 'leaf' || other?.nodeType !== 'leaf') throw new Error('unexpected tree');
  const leaf = { ...own.leaf, ...change(other.leaf.signaturePublicKey) };
  return { ...state, ratchetTree: state.ratchetTree.with(0, { nodeType: 'leaf', leaf }) };
}

/** The keys of a new device, with changes that it has signed itself. */
async function keysOf(deviceId: string, changes: Partial<LeafNodeKeyPackage> = {}): Promise<KeyPackage> {
  const device = await TestDevice.create(deviceId);
  const message = decodeMlsMessage(nodePrimitives.fromBase64(await device.keyPackage()), 0)![0];
  if (message.wireformat !== 'mls_key_package') throw new Error('unexpected message');
  // The device's own seed is needed so that the changed leaf carries a valid signature. Otherwise
  // a bad signature would be refused first and the changed field would never be tested.
  const seed = nodePrimitives.fromBase64(readDeviceState(device.state).keys[0]!.seed);
  const { keyPackage } = message;
  // The leaf is signed first, because the signature of the key package covers the finished leaf.
  // In the other order the outer signature would no longer match.
  const leafNode = await signLeafNodeKeyPackage(
    { ...keyPackage.leafNode, ...changes },
    seed,
    suite.signature,
  );
  return signKeyPackage({ ...keyPackage, leafNode }, seed, suite.signature);
}

const additionOf = async (deviceId: string): Promise<Proposal> => ({
  proposalType: 'add',
  add: { keyPackage: await keysOf(deviceId) },
});

const keyOfVictim = () => {
  // Leaves sit at even nodes, so leaf 1 is node 2.
  const victim = stolenState().ratchetTree[2];
  if (victim?.nodeType !== 'leaf') throw new Error('unexpected tree');
  return victim.leaf.hpkePublicKey;
};

/** The committer's new keys, but for the one that it shares with the victim: the bystander doesn't know its secret. */
async function withKeyAbove(publicKey: Uint8Array): Promise<MLSMessage> {
  const { hpke } = suite;
  let pairs = 0;
  // Counts the key pairs made for one commit. The first is the committer's leaf, the second the
  // parent it shares with the victim; only that public key is exchanged, all other pairs pass
  // through as derived.
  const deriveKeyPair: typeof hpke.deriveKeyPair = async (secret) => {
    const pair = await hpke.deriveKeyPair(secret);
    return ++pairs === 2 ? { ...pair, publicKey: publicKey as unknown as PublicKey } : pair;
  };
  // `undefined` selects the default state. The altered suite is a copy, so other forgeries keep
  // the real `deriveKeyPair`.
  return (await forge([], undefined, false, { ...suite, hpke: { ...hpke, deriveKeyPair } })).commit;
}

/** With any of these in the tree nobody can change the group any more. */
const oddDevices: Record<string, Partial<LeafNodeKeyPackage>> = {
  'for which nothing can be encrypted': { hpkePublicKey: new Uint8Array(32) },
  'for which nothing can be encrypted, written otherwise': {
    hpkePublicKey: new Uint8Array(32).fill(255).with(0, 0xed),
  },
  'that are too short': { hpkePublicKey: new Uint8Array(31).fill(9) },
  'that it says it does not understand': {
    capabilities: {
      versions: ['mls10'],
      ciphersuites: [SUITE_NAME],
      extensions: [],
      proposals: [],
      credentials: [],
    },
  },
};

/**
 * Sequence and epoch are fixed to fit the state in `before`. A commit that is accepted moves the
 * bystander on, so a second call needs the state put back first.
 */
const apply = (commit: string) =>
  bystander.run('apply_commit', { chatId, commit, sequence: 3, expectedEpoch: 3 });

it('takes an honest commit made the same way', async () => {
  expect((await apply(toText((await forge([await additionOf('newcomer')])).commit))).senderDeviceId).toBe(
    'forger',
  );
  // Both commits start from the same epoch of the forger, so the bystander has to return to it as
  // well.
  bystander.state = before;
  // Needs no expectation: a refusal would reject the promise and fail the test.
  await apply(toText((await forge([])).commit));
});

/**
 * These are functions because the table is read while tests are being collected, before
 * `beforeAll` has set up the forger.
 */
const forgeries: Record<string, () => Promise<MLSMessage>> = {
  'a second leaf for another device': async () => (await forge([await additionOf('victim')])).commit,
  'more at once than a refresh needs': async () =>
    (await forge(await Promise.all(['a', 'b', 'c'].map(additionOf)))).commit,
  'a key above the committer for which nothing can be encrypted': () => withKeyAbove(new Uint8Array(32)),
  'the key of another member above the committer': () => withKeyAbove(keyOfVictim()),
  'a committer under a new name': async () => {
    // Nobody in the group has this name, so the search for duplicate names in `checkMembership`
    // finds nothing to object to.
    const credential = { credentialType: 'basic', identity: utf8('somebody') };
    return (
      await forge(
        [],
        withOwnLeaf(() => ({ credential })),
      )
    ).commit;
  },
  'a committer with the signing key of another member': async () =>
    (
      await forge(
        [],
        withOwnLeaf((signaturePublicKey) => ({ signaturePublicKey })),
      )
    ).commit,
  'the end of the group for a new one': async () => {
    // Version and suite stay as they are; only the group id differs.
    const reinit: Reinit = {
      groupId: utf8('other'),
      version: 'mls10',
      cipherSuite: SUITE_NAME,
      extensions: [],
    };
    return (await forge([{ proposalType: 'reinit', reinit }])).commit;
  },
  'other rules for the group': async () => {
    // `joinFromWelcome` accepts no group extensions either, so a group that took this change could
    // not be joined any more.
    const extensions = [{ extensionType: 'application_id', extensionData: utf8('other') } as const];
    return (
      await forge([{ proposalType: 'group_context_extensions', groupContextExtensions: { extensions } }])
    ).commit;
  },
  'a leaf that would make the state of every member grow': async () => {
    const extensions = [{ extensionType: 61_000, extensionData: new Uint8Array(100_000) }];
    const supported = {
      versions: ['mls10'],
      ciphersuites: [SUITE_NAME],
      proposals: [],
      credentials: ['basic'],
    };
    // MLS wants a leaf to list its own extension types among its capabilities. With 61,000 listed,
    // the 100,000 bytes are not refused for that mismatch.
    const capabilities = { ...supported, extensions: [61_000] };
    return (
      await forge(
        [],
        withOwnLeaf(() => ({ capabilities, extensions })),
      )
    ).commit;
  },
  'a commit in the clear': async () => (await forge([], stolenState(), true)).commit,
  'a proposal on its own': async () =>
    (await createProposal(stolenState(), false, { proposalType: 'remove', remove: { removed: 1 } }, suite))
      .message,
  'a commit of an earlier proposal': async () => {
    // `removed` counts leaves, not nodes: 1 is the victim at node 2.
    const removal: Proposal = { proposalType: 'remove', remove: { removed: 1 } };
    // The proposal waits in `newState`, and the commit picks it up from there. The bystander has
    // never been given that proposal.
    return (await forge([], (await createProposal(stolenState(), false, removal, suite)).newState)).commit;
  },
};

it.each(Object.entries(forgeries))('refuses %s', async (_name, make) => {
  const commit = toText(await make());
  // The anchors demand exactly this message, so an unrelated error, or one with added details,
  // fails the test.
  await expect(apply(commit)).rejects.toThrow(/^commit_rejected$/);
  // Compares the whole stored text: a refused commit may not leave even a partial change.
  expect(bystander.state).toBe(before);
});

// The same keys are tried by both routes, a foreign commit and the bystander's own invitation. The
// second key shows why `hexOf` clears the top bit of the last byte: 0xed and 31 times 0xff becomes
// `ed`, 30 times `ff`, `7f`, which is in the list. The key of 31 bytes gives 62 digits instead of
// 64.
it.each(Object.entries(oddDevices))('lets in no device with keys %s', async (_name, changes) => {
  const keyPackage = await keysOf('odd', changes);
  const commit = toText((await forge([{ proposalType: 'add', add: { keyPackage } }])).commit);
  await expect(apply(commit)).rejects.toThrow(/^commit_rejected$/);
  const invitation = toText({ version: 'mls10', wireformat: 'mls_key_package', keyPackage });
  const addition = { chatId, keyPackage: invitation, targetDeviceId: 'odd' };
  // Any error will do here, as the refusal may come from the request itself and carries no code
  // that the test fixes.
  await expect(bystander.run('add_member', addition)).rejects.toThrow();
  expect(bystander.state).toBe(before);
});

it('gives out no message that the host could not take', async () => {
  const receive = async (text: string) => {
    const { privateMessage } = await createApplicationMessage(stolenState(), utf8(text), suite);
    const bytes = toText({ version: 'mls10', wireformat: 'mls_private_message', privateMessage });
    const { payload } = await bystander.run('receive', { chatId, bytes, sequence: 3 });
    // Each message is made from the same forger state and so uses the same message key. The
    // bystander must go back, or it would already have used that key up.
    bystander.state = before;
    return payload;
  };
  expect(await receive('[1e20,1]')).toEqual([1e20, 1]);
  // About 4 million characters come in, but JavaScript writes 1e20 with 21 digits: as JSON the
  // list would grow to 800,000 × 22 + 3 = 17,600,003 characters.
  expect(await receive(`[${'1e20,'.repeat(800_000)}1]`)).toBeNull();
  // Small and valid JSON, but nested 5000 deep. The message still counts as received, only its
  // payload is null.
  expect(await receive(`${'['.repeat(5000)}${']'.repeat(5000)}`)).toBeNull();
});

it('does not join a group in which one device has two leaves', async () => {
  const invited = await TestDevice.create('invited');
  const invite = async (state: ClientState) => {
    const message = decodeMlsMessage(nodePrimitives.fromBase64(await invited.keyPackage()), 0)![0];
    if (message.wireformat !== 'mls_key_package') throw new Error('unexpected message');
    const { welcome } = await forge(
      [{ proposalType: 'add', add: { keyPackage: message.keyPackage } }],
      state,
    );
    return toText({ version: 'mls10', wireformat: 'mls_welcome', welcome: welcome! });
  };
  // A fresh device with the victim's id but its own keys, so only the name occurs twice. The
  // forger's library accepts this, which `newState` proves.
  const doubled = (await forge([await additionOf('victim')])).newState;
  await expect(invited.run('join', { chatId, welcome: await invite(doubled), sequence: 1 })).rejects.toThrow(
    /^join_failed$/,
  );
  // The same device and steps with an unaltered group must work, so the refusal above was due to
  // the doubled name.
  await invited.run('join', { chatId, welcome: await invite(stolenState()), sequence: 1 });
});
