import { b64, utf8 } from './encoding';
import { isDigest, isVersion } from './identifiers';
import { rosterEventHash, rosterEventText, rotationPossessionText } from './roster-trust';

/** The rotate event as it is posted to the service. */
export interface RotationBody {
  publicKey: string;
  version: number;
  previousHash: string;
  signature: string;
  newKeySignature: string;
}

/** A running rotation: "groups" once the new key is in use and the groups have to follow. */
export interface CredentialRotation {
  phase: 'prepared' | 'groups';
  oldPublicKey: string;
  body: RotationBody;
  eventHash: string;
}

/** Runs one request on the account's core state; throws if the core does. */
export type CoreInvoke<State> = (
  request:
    | { op: 'prepare_signing_key'; state: State }
    | { op: 'sign' | 'sign_next'; state: State; bytes: string },
) => Promise<{ state?: State; publicKey?: string; signature?: string }>;

/** The core expects bytes as base64. */
export const encodeRotation = (text: string) => b64(utf8(text));

/** `input` contains the position of the new event: the roster's next version and the hash of its last event. */
export async function prepareRotation<State>(
  userId: string,
  deviceId: string,
  oldPublicKey: string,
  input: { version: unknown; previousHash: unknown },
  state: State,
  invoke: CoreInvoke<State>,
): Promise<{ state: State; pending: CredentialRotation }> {
  const { version, previousHash } = input;
  if (!isVersion(version) || version < 2 || !isDigest(previousHash)) {
    throw new Error('Invalid roster rotation checkpoint');
  }
  const prepared = await invoke({ op: 'prepare_signing_key', state });
  const next = prepared.state as State;
  const publicKey = String(prepared.publicKey);
  const sign = async (op: 'sign' | 'sign_next', text: string) =>
    String((await invoke({ op, state: next, bytes: encodeRotation(text) })).signature);

  const text = rosterEventText(userId, version, 'rotate', deviceId, publicKey, previousHash);
  const signature = await sign('sign', text);
  const newKeySignature = await sign('sign_next', rotationPossessionText(text, signature));
  return {
    state: next,
    pending: {
      phase: 'prepared',
      oldPublicKey,
      body: { publicKey, version, previousHash, signature, newKeySignature },
      eventHash: await rosterEventHash(text, signature, newKeySignature),
    },
  };
}
