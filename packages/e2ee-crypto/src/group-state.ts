import type { ClientConfig } from 'ts-mls/clientConfig.js';
import { type ClientState, decodeGroupState, encodeGroupState } from 'ts-mls/clientState.js';
import { defaultKeyPackageEqualityConfig } from 'ts-mls/keyPackageEqualityConfig.js';
import { defaultKeyRetentionConfig } from 'ts-mls/keyRetentionConfig.js';
import { defaultLifetimeConfig } from 'ts-mls/lifetimeConfig.js';
import { defaultPaddingConfig } from 'ts-mls/paddingConfig.js';
import { getHpkePublicKey, type RatchetTree } from 'ts-mls/ratchetTree.js';
import type { SecretTree, SecretTreeNode } from 'ts-mls/secretTree.js';
import { constantTimeEqual } from 'ts-mls/util/constantTimeCompare.js';
import { deviceAuthentication } from './membership';
import type { Primitives } from './primitives';
import { ensure } from './refusal';

export const clientConfig: ClientConfig = {
  // Events come strictly in order: what was skipped never comes, and its secret would open all that follows.
  keyRetentionConfig: { ...defaultKeyRetentionConfig, retainKeysForGenerations: 0 },
  lifetimeConfig: defaultLifetimeConfig,
  keyPackageEqualityConfig: defaultKeyPackageEqualityConfig,
  paddingConfig: defaultPaddingConfig,
  authService: deviceAuthentication,
};

const NO_SECRET = { secret: new Uint8Array(), generation: 0, unusedGenerations: {} };
const UNUSED_NODE: SecretTreeNode = { handshake: NO_SECRET, application: NO_SECRET };

/** Only members have messages to decrypt, so only their leaves need secrets. */
function withoutUnusedSecrets(secrets: SecretTree, tree: RatchetTree): SecretTree {
  return secrets.map((node, index) => (tree[index]?.nodeType === 'leaf' ? node : UNUSED_NODE));
}

/** Text to MLS state and back. The text holds no past epochs: events arrive strictly in order. */
export function createGroupCodec(primitives: Primitives) {
  return {
    decode(text: string): ClientState {
      const decoded = decodeGroupState(primitives.fromBase64(text), 0);
      ensure(decoded, 'state_invalid');
      return { ...decoded[0], clientConfig };
    },

    encode(state: ClientState): string {
      return primitives.toBase64(
        encodeGroupState({
          ...state,
          historicalReceiverData: new Map(),
          secretTree: withoutUnusedSecrets(state.secretTree, state.ratchetTree),
        }),
      );
    },

    /** Forgets keys of emptied nodes and refuses a path whose private keys do not fit its public ones. */
    checkPrivateKeys(state: ClientState): ClientState {
      const privateKeys: Record<number, Uint8Array> = {};
      for (const [index, key] of Object.entries(state.privatePath.privateKeys)) {
        const node = state.ratchetTree[Number(index)];
        if (!node) continue;
        ensure(constantTimeEqual(primitives.x25519PublicKey(key), getHpkePublicKey(node)), 'path_key');
        privateKeys[Number(index)] = key;
      }
      return { ...state, privatePath: { ...state.privatePath, privateKeys } };
    },
  };
}
