import type { AuthenticationService } from 'ts-mls/authenticationService.js';
import type { CiphersuiteImpl } from 'ts-mls/crypto/ciphersuite.js';
import type { GroupContext } from 'ts-mls/groupContext.js';
import { verifyLeafNodeSignature } from 'ts-mls/leafNode.js';
import { encodeParentHashInput } from 'ts-mls/parentHash.js';
import type { RatchetTree } from 'ts-mls/ratchetTree.js';
import { encodeTreeHashInput, type TreeHashInput } from 'ts-mls/treeHash.js';
import {
  directPath,
  isLeaf,
  leafToNodeIndex,
  leafWidth,
  left,
  type NodeIndex,
  nodeToLeafIndex,
  right,
  root,
  toLeafIndex,
  toNodeIndex,
} from 'ts-mls/treemath.js';
import { constantTimeEqual } from 'ts-mls/util/constantTimeCompare.js';
import { ensure } from './refusal';

/**
 * A member that was added below a parent and does not know its key yet must be listed by every
 * filled node between itself and that parent.
 */
function checkUnmergedLeaves(tree: RatchetTree, parentIndex: number, unmergedLeaves: number[]): void {
  ensure(new Set(unmergedLeaves).size === unmergedLeaves.length, 'tree_unmerged_leaf');
  for (const leaf of unmergedLeaves) {
    const leafIndex = leafToNodeIndex(toLeafIndex(leaf));
    ensure(tree[leafIndex]?.nodeType === 'leaf', 'tree_unmerged_leaf');
    const path = directPath(leafIndex, leafWidth(tree.length)) as number[];
    ensure(path.includes(parentIndex), 'tree_unmerged_leaf');
    for (const between of path.slice(0, path.indexOf(parentIndex))) {
      const node = tree[between];
      ensure(
        !node || (node.nodeType === 'parent' && node.parent.unmergedLeaves.includes(leaf)),
        'tree_unmerged_leaf',
      );
    }
  }
}

/** The hash of the part of the tree below a node, as it was before some leaves came in. */
type HashBelow = (index: NodeIndex, later?: readonly number[]) => Promise<Uint8Array>;

/** Remembers the hash of each part: many leaves ask for the same ones, which would take minutes in a wide tree. */
function createHashBelow(tree: RatchetTree, { hash }: CiphersuiteImpl): HashBelow {
  const known = new Map<NodeIndex, Uint8Array>();

  const inputOf = async (index: NodeIndex, later: readonly number[]): Promise<TreeHashInput> => {
    const node = tree[index];
    if (isLeaf(index)) {
      const leafIndex = nodeToLeafIndex(index);
      const isThere = node?.nodeType === 'leaf' && !later.includes(leafIndex);
      return { nodeType: 'leaf', leafIndex, leafNode: isThere ? node.leaf : undefined };
    }
    const withoutLater = (leaves: number[]) => leaves.filter((leaf) => !later.includes(leaf));
    return {
      nodeType: 'parent',
      parentNode:
        node?.nodeType === 'parent'
          ? { ...node.parent, unmergedLeaves: withoutLater(node.parent.unmergedLeaves) }
          : undefined,
      leftHash: await hashBelow(
        left(index),
        later.filter((leaf) => leaf * 2 < index),
      ),
      rightHash: await hashBelow(
        right(index),
        later.filter((leaf) => leaf * 2 > index),
      ),
    };
  };
  const hashBelow: HashBelow = async (index, later = []) => {
    const earlier = later.length ? undefined : known.get(index);
    const digest = earlier ?? (await hash.digest(encodeTreeHashInput(await inputOf(index, later))));
    if (!later.length) known.set(index, digest);
    return digest;
  };
  return hashBelow;
}

/**
 * Every filled parent has been made by a commit of one member below it, and a chain of hashes leads from
 * that member's leaf to it. Leaves that never committed vouch for nothing.
 */
async function checkParentHashes(
  tree: RatchetTree,
  suite: CiphersuiteImpl,
  hashBelow: HashBelow,
): Promise<void> {
  const vouched = new Map<number, number>();
  for (const [position, node] of tree.entries()) {
    if (node?.nodeType !== 'leaf' || node.leaf.leafNodeSource !== 'commit') continue;
    let claimed = node.leaf.parentHash;
    for (const above of directPath(toNodeIndex(position), leafWidth(tree.length))) {
      const parent = tree[above];
      if (parent?.nodeType !== 'parent') continue;
      const { hpkePublicKey: encryptionKey, parentHash, unmergedLeaves } = parent.parent;
      const isOnLeft = position < above;
      const originalSiblingTreeHash = await hashBelow(
        isOnLeft ? right(above) : left(above),
        unmergedLeaves.filter((leaf) => leaf * 2 > above === isOnLeft),
      );
      const input = encodeParentHashInput({ encryptionKey, parentHash, originalSiblingTreeHash });
      if (!constantTimeEqual(await suite.hash.digest(input), claimed)) break;
      vouched.set(above, (vouched.get(above) ?? 0) + 1);
      claimed = parentHash;
    }
  }
  const complete = tree.every((node, index) => node?.nodeType !== 'parent' || vouched.get(index) === 1);
  ensure(complete, 'tree_parent_hash');
}

/** Refuses a group's tree that a joining device was given unless it is sound and the one that was signed. */
export async function checkRatchetTree(
  tree: RatchetTree,
  context: GroupContext,
  suite: CiphersuiteImpl,
  authentication: AuthenticationService,
): Promise<void> {
  for (const [position, node] of tree.entries()) {
    if (!node) continue;
    const index = toNodeIndex(position);
    ensure(isLeaf(index) === (node.nodeType === 'leaf'), 'tree_structure');
    if (node.nodeType === 'parent') {
      checkUnmergedLeaves(tree, index, node.parent.unmergedLeaves);
      continue;
    }
    const { leaf } = node;
    ensure(
      await authentication.validateCredential(leaf.credential, leaf.signaturePublicKey),
      'tree_credential',
    );
    ensure(
      await verifyLeafNodeSignature(leaf, context.groupId, nodeToLeafIndex(index), suite.signature),
      'tree_leaf_signature',
    );
  }
  const hashBelow = createHashBelow(tree, suite);
  await checkParentHashes(tree, suite, hashBelow);
  ensure(constantTimeEqual(await hashBelow(root(leafWidth(tree.length))), context.treeHash), 'tree_hash');
}
