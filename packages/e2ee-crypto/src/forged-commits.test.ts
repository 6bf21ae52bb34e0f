import type { ClientState } from 'ts-mls/clientState.js';
import { createCommit } from 'ts-mls/createCommit.js';
import { createApplicationMessage, createProposal } from 'ts-mls/createMessage.js';
import { decodeMlsMessage, encodeMlsMessage, type MLSMessage } from 'ts-mls/message.js';
import type { Proposal, Reinit } from 'ts-mls/proposal.js';
import { beforeAll, expect, it } from 'vitest';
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

beforeAll(async () => {
  [forger, , bystander] = (await sharedGroup(chatId, ['forger', 'victim', 'bystander'])) as [
    TestDevice,
    TestDevice,
    TestDevice,
  ];
});

/** What a member's own program could make of its group's secrets, without the core's checks. */
function stolenState(): ClientState {
  return createGroupCodec(nodePrimitives).decode(readDeviceState(forger.state).groups.get(chatId)!.mls);
}

async function forge(proposals: Proposal[], state = stolenState(), wireAsPublicMessage = false) {
  const options = { extraProposals: proposals, ratchetTreeExtension: true, wireAsPublicMessage };
  return createCommit({ state, cipherSuite: suite }, options);
}

/** The forger's state with another leaf in its own place. */
function withOwnLeaf(change: (victimKey: Uint8Array) => object): ClientState {
  const state = stolenState();
  const [own, , other] = state.ratchetTree;
  if (own?.nodeType !== 'leaf' || other?.nodeType !== 'leaf') throw new Error('unexpected tree');
  const leaf = { ...own.leaf, ...change(other.leaf.signaturePublicKey) };
  return { ...state, ratchetTree: state.ratchetTree.with(0, { nodeType: 'leaf', leaf }) };
}

async function additionOf(deviceId: string): Promise<Proposal> {
  const keyPackage = await (await TestDevice.create(deviceId)).keyPackage();
  const message = decodeMlsMessage(nodePrimitives.fromBase64(keyPackage), 0)![0];
  if (message.wireformat !== 'mls_key_package') throw new Error('unexpected message');
  return { proposalType: 'add', add: { keyPackage: message.keyPackage } };
}

const apply = (commit: string) =>
  bystander.run('apply_commit', { chatId, commit, sequence: 3, expectedEpoch: 3 });

it('takes an honest commit made the same way', async () => {
  const before = bystander.state;
  expect((await apply(toText((await forge([await additionOf('newcomer')])).commit))).senderDeviceId).toBe(
    'forger',
  );
  bystander.state = before;
  await apply(toText((await forge([])).commit));
  bystander.state = before;
});

const forgeries: Record<string, () => Promise<MLSMessage>> = {
  'a second leaf for another device': async () => (await forge([await additionOf('victim')])).commit,
  'a committer under a new name': async () => {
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
    const reinit: Reinit = {
      groupId: utf8('other'),
      version: 'mls10',
      cipherSuite: SUITE_NAME,
      extensions: [],
    };
    return (await forge([{ proposalType: 'reinit', reinit }])).commit;
  },
  'other rules for the group': async () => {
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
    const removal: Proposal = { proposalType: 'remove', remove: { removed: 1 } };
    return (await forge([], (await createProposal(stolenState(), false, removal, suite)).newState)).commit;
  },
};

it.each(Object.entries(forgeries))('refuses %s', async (_name, make) => {
  const commit = toText(await make());
  const before = bystander.state;
  await expect(apply(commit)).rejects.toThrow(/^commit_rejected$/);
  expect(bystander.state).toBe(before);
});

it('gives out no message that the host could not take', async () => {
  const receive = async (numbers: number) => {
    const text = `[${'1e20,'.repeat(numbers)}1]`;
    const { privateMessage } = await createApplicationMessage(stolenState(), utf8(text), suite);
    const bytes = toText({ version: 'mls10', wireformat: 'mls_private_message', privateMessage });
    const before = bystander.state;
    const { payload } = await bystander.run('receive', { chatId, bytes, sequence: 3 });
    bystander.state = before;
    return payload;
  };
  expect(await receive(1)).toEqual([1e20, 1]);
  expect(await receive(800_000)).toBeNull();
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
  const doubled = (await forge([await additionOf('victim')])).newState;
  await expect(invited.run('join', { chatId, welcome: await invite(doubled), sequence: 1 })).rejects.toThrow(
    /^join_failed$/,
  );
  await invited.run('join', { chatId, welcome: await invite(stolenState()), sequence: 1 });
});
