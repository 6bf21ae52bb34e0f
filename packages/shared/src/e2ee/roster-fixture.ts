/*
 * Builds signed device rosters for tests. `append` signs one event, hashes it and chains it to the
 * one before; `add`, `rotate`, `revoke` and `reset` call it and then bring the device list and the
 * stored keys into line. Calling `append` directly changes the events alone. Nothing checks
 * whether an event is permitted, so tests can also build rosters that must be refused.
 */
import {
  createHash,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  randomUUID,
  sign,
} from 'node:crypto';
import type { DeviceRoster, RosterAction, RosterDevice, RosterEvent } from './roster-trust';

export interface TestKey {
  publicKey: string;
  privateKey: KeyObject;
}

export const sha256 = (text: string | Uint8Array) => createHash('sha256').update(text).digest('hex');

/**
 * A JWK holds the raw Ed25519 key as base64url in `x`; the rosters use standard base64, hence the
 * conversion.
 */
export const rawPublicKey = (key: KeyObject) =>
  Buffer.from(createPublicKey(key).export({ format: 'jwk' }).x!, 'base64url').toString('base64');

export function newSigningKey(): TestKey {
  const { privateKey } = generateKeyPairSync('ed25519');
  return { privateKey, publicKey: rawPublicKey(privateKey) };
}

/**
 * The algorithm is null because Ed25519 does its own hashing.
 */
export const signText = (key: TestKey, text: string) =>
  sign(null, Buffer.from(text), key.privateKey).toString('base64');

interface EventInput {
  action: RosterAction;
  target: string;
  /** Device id, or "recovery:…". */
  by: string;
  /**
   * Need not belong to `by`, which lets a test forge a signature.
   */
  signer: TestKey;
  /** New credential key of the target. */
  key?: TestKey;
  recovery?: { verifier: string; encryptionPublicKey: string; salt: string };
}

/** An account whose roster is signed with Node's own cryptography, from the documented texts. */
export class TestAccount {
  readonly events: RosterEvent[] = [];
  readonly devices: RosterDevice[] = [];
  readonly keys = new Map<string, TestKey>();

  constructor(readonly userId: string = randomUUID()) {}

  /**
   * A deep copy, so a test can keep it as an earlier state or tamper with it without touching the
   * account.
   */
  get roster(): DeviceRoster {
    return structuredClone({
      userId: this.userId,
      version: this.events.length,
      events: this.events,
      devices: this.devices,
    });
  }

  keyOf(deviceId: string): TestKey {
    return this.keys.get(deviceId)!;
  }

  append({ action, target, by, signer, key, recovery }: EventInput): RosterEvent {
    const version = this.events.length + 1;
    const previousHash = this.events.at(-1)?.eventHash ?? 'genesis';
    // A recovery event signs the recovery keys in place of a credential. Without `key`, as in a
    // revocation, the target's current key is signed, so the target must already be known.
    const signedKey = recovery
      ? `nadri-recovery-binding-v2:${recovery.verifier}:${recovery.encryptionPublicKey}:${recovery.salt}`
      : (key ?? this.keyOf(target)).publicKey;
    const text = `nadri-roster-v1\n${this.userId}\n${version}\n${action}\n${target}\n${signedKey}\n${previousHash}`;
    const signature = signText(signer, text);
    // In a rotation the new key signs the text together with the old key's signature, which shows
    // that its owner holds it.
    const proof =
      action === 'rotate'
        ? signText(key!, `nadri-roster-rotation-possession-v1\n${text}\n${signature}`)
        : undefined;
    // The hash covers the signature and, if there is one, the proof. Versions count from 1, and
    // the first event's previous hash is "genesis".
    const event: RosterEvent = {
      version,
      previousHash,
      action,
      targetDeviceId: target,
      signedByDeviceId: by,
      signature,
      eventHash: sha256(`${text}\n${signature}${proof ? `\n${proof}` : ''}`),
      ...(recovery
        ? {
            recoveryVerifier: recovery.verifier,
            recoveryEncryptionPublicKey: recovery.encryptionPublicKey,
            recoverySalt: recovery.salt,
          }
        : { credentialPublicKey: signedKey }),
      ...(proof && { newKeySignature: proof }),
    };
    this.events.push(event);
    return event;
  }

  /** The first device signs for itself; each later one is added by `by`. */
  add(by?: string, deviceId: string = randomUUID()): string {
    const key = newSigningKey();
    this.append({
      action: 'add',
      target: deviceId,
      by: by ?? deviceId,
      signer: by ? this.keyOf(by) : key,
      key,
    });
    this.list(deviceId, key);
    return deviceId;
  }

  rotate(deviceId: string, key = newSigningKey()): TestKey {
    // Must run before the stored key is replaced, because the old key signs the rotation.
    this.append({ action: 'rotate', target: deviceId, by: deviceId, signer: this.keyOf(deviceId), key });
    this.keys.set(deviceId, key);
    this.device(deviceId).credentialPublicKey = key.publicKey;
    return key;
  }

  revoke(deviceId: string, by: string): void {
    this.append({ action: 'revoke', target: deviceId, by, signer: this.keyOf(by) });
    // The entry and its key stay, so a revoked device can still be used as signer or target in
    // later events.
    this.device(deviceId).status = 'revoked';
  }

  /** The new device signs for itself, unless another one is named. */
  reset(deviceId: string = randomUUID(), by = deviceId, key = newSigningKey()): string {
    const signer = by === deviceId ? key : this.keyOf(by);
    this.append({ action: 'account_reset', target: deviceId, by, signer, key });
    // The new device is listed only afterwards, otherwise it would be revoked with the others.
    for (const device of this.devices) device.status = 'revoked';
    this.list(deviceId, key);
    return deviceId;
  }

  device(deviceId: string): RosterDevice {
    return this.devices.find((device) => device.id === deviceId)!;
  }

  private list(id: string, key: TestKey): void {
    this.keys.set(id, key);
    this.devices.push({ id, status: 'active', credentialPublicKey: key.publicKey });
  }
}
