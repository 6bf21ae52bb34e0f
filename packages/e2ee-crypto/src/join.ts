/*
 * Turns a welcome and the device's own key package into the client state of a new member. Each
 * stage opens the next: the init key yields the group secrets, these open the group info, and that
 * brings the context and the tree. Size, signature and tree are checked before private keys are
 * placed in it, and the confirmation tag before the epoch's secrets are derived. Any failed check
 * ends the join with its own code, and the state is put together only at the end.
 */
import type { ClientConfig } from 'ts-mls/clientConfig.js';
import type { ClientState } from 'ts-mls/clientState.js';
import type { CiphersuiteImpl } from 'ts-mls/crypto/ciphersuite.js';
import {
  ratchetTreeFromExtension,
  verifyGroupInfoConfirmationTag,
  verifyGroupInfoSignature,
} from 'ts-mls/groupInfo.js';
import type { KeyPackage, PrivateKeyPackage } from 'ts-mls/keyPackage.js';
import { makeKeyPackageRef } from 'ts-mls/keyPackage.js';
import { deriveKeySchedule } from 'ts-mls/keySchedule.js';
import { pathToRoot } from 'ts-mls/pathSecrets.js';
import { mergePrivateKeyPaths, toPrivateKeyPath } from 'ts-mls/privateKeyPath.js';
import { findLeafIndex } from 'ts-mls/ratchetTree.js';
import { createSecretTree } from 'ts-mls/secretTree.js';
import { leafToNodeIndex, leafWidth, toLeafIndex } from 'ts-mls/treemath.js';
import { firstCommonAncestor } from 'ts-mls/updatePath.js';
import { decryptGroupInfo, decryptGroupSecrets, type Welcome } from 'ts-mls/welcome.js';
import { ensure } from './refusal';
import { checkRatchetTree } from './tree-check';

/** No device could store the state of a wider one: the library's encoder runs out of stack. */
const MOST_NODES = 2 * 8192 - 1;

/**
 * Joins a group from a welcome. The library's own join refuses valid groups in which somebody was
 * added below a filled node, hence this one. It takes no pre-shared keys and no group extensions.
 */
export async function joinFromWelcome(
  welcome: Welcome,
  keyPackage: KeyPackage,
  privateKeys: PrivateKeyPackage,
  suite: CiphersuiteImpl,
  clientConfig: ClientConfig,
  mostLeaves: number,
): Promise<ClientState> {
  ensure(welcome.cipherSuite === suite.name, 'welcome_suite');
  const initKey = await suite.hpke.importPrivateKey(privateKeys.initPrivateKey);
  // A welcome may hold secrets for several newcomers; this hash of the key package finds the entry
  // meant for this one.
  const reference = await makeKeyPackageRef(keyPackage, suite.hash);
  const secrets = await decryptGroupSecrets(initKey, reference, welcome, suite.hpke);
  ensure(secrets && secrets.psks.length === 0, 'welcome_secrets');

  // MLS mixes in a secret of the hash's length even when no pre-shared key is used. Group info,
  // confirmation tag and key schedule must all get the same one, or their results disagree.
  const noPreSharedKey = new Uint8Array(suite.kdf.size);
  const info = await decryptGroupInfo(welcome, secrets.joinerSecret, noPreSharedKey, suite);
  ensure(info, 'welcome_group_info');
  const context = info.groupContext;
  ensure(context.cipherSuite === suite.name && context.extensions.length === 0, 'welcome_context');

  const tree = ratchetTreeFromExtension(info);
  ensure(tree, 'welcome_tree');
  // Checking what somebody has made up would take minutes.
  const leaves = tree.filter((node) => node?.nodeType === 'leaf');
  // `leaves` counts filled places, `tree.length` also the empty nodes, so a wide but sparse tree
  // is stopped too. The node limit is 16,383, which is 8192 leaves and the parents between them.
  ensure(leaves.length <= mostLeaves && tree.length <= MOST_NODES, 'welcome_tree_size');
  // Leaf numbers double to node numbers: signer 4 is node 8. A number beyond the tree finds
  // nothing and is refused next.
  const signer = tree[leafToNodeIndex(toLeafIndex(info.signer))];
  ensure(signer?.nodeType === 'leaf', 'welcome_signer');
  ensure(
    await verifyGroupInfoSignature(info, signer.leaf.signaturePublicKey, suite.signature),
    'welcome_signature',
  );
  await checkRatchetTree(tree, context, suite, clientConfig.authService);

  const ownLeaf = findLeafIndex(tree, keyPackage.leafNode);
  // Compares with `undefined` because leaf 0 is a valid place.
  ensure(ownLeaf !== undefined, 'welcome_own_leaf');
  // Keys are filed by node number, so leaf 7 has its key under 14.
  let privatePath = {
    leafIndex: ownLeaf as number,
    privateKeys: { [leafToNodeIndex(ownLeaf)]: privateKeys.hpkePrivateKey },
  };
  // Present only if the commit also renewed the signer's path. After a plain addition the newcomer
  // starts with its leaf key alone.
  if (secrets.pathSecret) {
    // The secret belongs to the lowest node above both signer and newcomer; the keys from there to
    // the root follow from it. They are not compared with the tree's public keys here:
    // `checkPrivateKeys` of the group codec does that.
    const ancestor = firstCommonAncestor(tree, ownLeaf, toLeafIndex(info.signer));
    const path = await pathToRoot(tree, ancestor, secrets.pathSecret, suite.kdf);
    privatePath = mergePrivateKeyPaths(await toPrivateKeyPath(path, ownLeaf, suite), privatePath);
  }

  // Ties the joiner secret to this very group context; the signature alone does not cover that
  // secret.
  ensure(
    await verifyGroupInfoConfirmationTag(info, secrets.joinerSecret, noPreSharedKey, suite),
    'welcome_confirmation',
  );
  // The encryption secret only seeds the secret tree below and is not kept in the state itself.
  const [keySchedule, encryptionSecret] = await deriveKeySchedule(
    secrets.joinerSecret,
    noPreSharedKey,
    context,
    suite.kdf,
  );
  return {
    groupContext: context,
    ratchetTree: tree,
    privatePath,
    signaturePrivateKey: privateKeys.signaturePrivateKey,
    confirmationTag: info.confirmationTag,
    unappliedProposals: {},
    keySchedule,
    secretTree: await createSecretTree(leafWidth(tree.length), encryptionSecret, suite.kdf),
    historicalReceiverData: new Map(),
    groupActiveState: { kind: 'active' },
    clientConfig,
  };
}
