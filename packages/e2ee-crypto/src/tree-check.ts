import type { AuthenticationService } from 'ts-mls/authenticationService.js';
import type { CiphersuiteImpl } from 'ts-mls/crypto/ciphersuite.js';
import type { GroupContext } from 'ts-mls/groupContext.js';
import { verifyLeafNodeSignature } from 'ts-mls/leafNode.js';
import { calculateParentHash } from 'ts-mls/parentHash.js';
import { getHpkePublicKey, type RatchetTree } from 'ts-mls/ratchetTree.js';
import { treeHashRoot } from 'ts-mls/treeHash.js';
import {
  directPath,
  isLeaf,
  leafToNodeIndex,
  leafWidth,
  nodeToLeafIndex,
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

/**
 * Every filled parent has been made by a commit of one member below it, and a chain of hashes leads from
 * that member's leaf to it. Leaves that never committed vouch for nothing, and hashing for them takes most
 * of the time in a young group.
 */
async function checkParentHashes(tree: RatchetTree, suite: CiphersuiteImpl): Promise<void> {
  const vouched = new Map<number, number>();
  for (const [position, node] of tree.entries()) {
    if (node?.nodeType !== 'leaf' || node.leaf.leafNodeSource !== 'commit') continue;
    let index = toNodeIndex(position);
    let claimed = node.leaf.parentHash;
    while (true) {
      const [hash, above] = await calculateParentHash(tree, index, suite.hash);
      const parent = above === undefined ? undefined : tree[above];
      if (above === undefined || parent?.nodeType !== 'parent' || !constantTimeEqual(hash, claimed)) break;
      vouched.set(above, (vouched.get(above) ?? 0) + 1);
      index = above;
      claimed = parent.parent.parentHash;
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
  const encryptionKeys = new Set<string>();
  for (const [position, node] of tree.entries()) {
    if (!node) continue;
    const index = toNodeIndex(position);
    ensure(isLeaf(index) === (node.nodeType === 'leaf'), 'tree_structure');
    const key = getHpkePublicKey(node).join();
    ensure(!encryptionKeys.has(key), 'tree_duplicate_key');
    encryptionKeys.add(key);
    if (node.nodeType === 'parent') {
      checkUnmergedLeaves(tree, index, node.parent.unmergedLeaves);
      continue;
    }
    const { leaf } = node;
    ensure(
      await authentication.validateCredential(leaf.credential, leaf.signaturePublicKey),
      'tree_credential',
    );
    ensure(leaf.capabilities.credentials.includes('basic'), 'tree_credential');
    ensure(
      await verifyLeafNodeSignature(leaf, context.groupId, nodeToLeafIndex(index), suite.signature),
      'tree_leaf_signature',
    );
  }
  await checkParentHashes(tree, suite);
  ensure(constantTimeEqual(await treeHashRoot(tree, suite.hash), context.treeHash), 'tree_hash');
}
