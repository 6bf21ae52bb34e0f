import type { AuthenticationService } from 'ts-mls/authenticationService.js';
import type { LeafNode } from 'ts-mls/leafNode.js';
import type { RatchetTree } from 'ts-mls/ratchetTree.js';
import { ensure } from './refusal';
import { fromUtf8 } from './text';

const MAXIMUM_DEVICE_ID_BYTES = 64;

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
 * What the library leaves open after a commit or a join: one leaf per device, and no key in two
 * leaves. Otherwise a member could slip in a second leaf for somebody else's device.
 */
export function checkMembership(tree: RatchetTree): void {
  const members = membersOf(tree);
  const distinct = (property: (member: Member) => string) =>
    ensure(new Set(members.map(property)).size === members.length, 'membership_not_unique');
  distinct(({ deviceId }) => deviceId);
  distinct(({ leaf }) => leaf.signaturePublicKey.join());
  distinct(({ leaf }) => leaf.hpkePublicKey.join());
}
