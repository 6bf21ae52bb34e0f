import type { AuthenticationService } from 'ts-mls/authenticationService.js';
import type { LeafNode } from 'ts-mls/leafNode.js';
import { getHpkePublicKey, type RatchetTree } from 'ts-mls/ratchetTree.js';
import { ensure } from './refusal';
import { fromUtf8 } from './text';

const MAXIMUM_DEVICE_ID_BYTES = 64;
const KEY_DIGITS = 64;

/** The points of low order, for which nothing can be encrypted. */
const KEYS_FOR_NOBODY = new Set([
  '00'.repeat(32),
  `01${'00'.repeat(31)}`,
  'e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800',
  '5f9c95bca3508c24b1d0b1559c83ef5b04445cc4581c8e86d8224eddd09f1157',
  `ec${'ff'.repeat(30)}7f`,
  `ed${'ff'.repeat(30)}7f`,
  `ee${'ff'.repeat(30)}7f`,
]);

/** The highest bit of a key means nothing. */
const hexOf = (key: Uint8Array) =>
  Array.from(key, (byte, at) => (at === 31 ? byte & 0x7f : byte).toString(16).padStart(2, '0')).join('');

export interface Member {
  leafIndex: number;
  deviceId: string;
  leaf: LeafNode;
}

/** A member is a device that names itself: nothing but a basic credential that holds a device id. */
export const deviceAuthentication: AuthenticationService = {
  validateCredential: async (credential) =>
    credential.credentialType === 'basic' &&
    credential.identity.length > 0 &&
    credential.identity.length <= MAXIMUM_DEVICE_ID_BYTES,
};

export function deviceIdOf(leaf: LeafNode): string {
  const { credential } = leaf;
  ensure(credential.credentialType === 'basic', 'credential_kind');
  return fromUtf8(credential.identity);
}

export function membersOf(tree: RatchetTree): Member[] {
  return tree.flatMap((node, index) =>
    node?.nodeType === 'leaf'
      ? [{ leafIndex: index / 2, deviceId: deviceIdOf(node.leaf), leaf: node.leaf }]
      : [],
  );
}

/**
 * What the library leaves open after a commit or a join. Every device has one leaf, or a member could slip in a second one
 * for somebody else's. And every key in the tree can be used and is there once, or nobody could change the group any more.
 */
export function checkMembership(tree: RatchetTree): void {
  const members = membersOf(tree);
  const keys = tree.flatMap((node) => (node ? [hexOf(getHpkePublicKey(node))] : []));
  const distinct = (names: string[]) => ensure(new Set(names).size === names.length, 'membership_not_unique');
  distinct(members.map(({ deviceId }) => deviceId));
  distinct(members.map(({ leaf }) => leaf.signaturePublicKey.join()));
  distinct(keys);
  const isUsable = (key: string) => key.length === KEY_DIGITS && !KEYS_FOR_NOBODY.has(key);
  ensure(keys.every(isUsable), 'membership_key');
  ensure(
    members.every(({ leaf }) => leaf.capabilities.credentials.includes('basic')),
    'membership_unsupported',
  );
}
