/*
 * Replays an account's device events from first to last and accepts the roster only if signatures,
 * hashes and the resulting device list agree. `verifyRoster` gets this result through
 * `readVerifiedRoster`, which caches it by the roster's JSON text, and then compares it with an
 * earlier checkpoint, if given. `RosterReplay` holds the state of one replay: `authorize` and then
 * `accept` must run for each event in list order, since they read what earlier events left behind,
 * and `assertListed` comes last. The text builders fix the exact strings that are signed and
 * hashed, so changing them makes existing signatures fail.
 */
import { verify25519 } from './curve25519-compat';
import { sha, unb64, utf8 } from './encoding';

export type RosterAction = 'add' | 'revoke' | 'recovery_bind' | 'rotate' | 'account_reset';

/**
 * `version` is the event's place in the list, counted from 1, and `previousHash` repeats the
 * `eventHash` of the event before it. Taking out or swapping events in the middle therefore breaks
 * the chain.
 */
export interface RosterEvent {
  version: number;
  /** "genesis" for the first event. */
  previousHash: string;
  action: RosterAction;
  targetDeviceId: string;
  /** When absent, the target's listed key is used. */
  credentialPublicKey?: string | null;
  /** A device id, or "recovery:" and the verifier of the bound recovery key. */
  signedByDeviceId: string;
  signature: string;
  /** Proves, with the new key, that the device owns it. */
  newKeySignature?: string | null;
  /**
   * Covers the signed text and the signature, and for a rotation `newKeySignature` too.
   */
  eventHash: string;
  recoveryVerifier?: string | null;
  recoveryEncryptionPublicKey?: string | null;
  recoverySalt?: string | null;
}

/** X25519 key for deferred history, certified by the device's credential. */
export interface DeferredHistoryCertificate {
  publicKey: string;
  signature: string;
}

export interface RosterDevice {
  id: string;
  status: 'active' | 'revoked';
  credentialPublicKey: string;
  deferredHistoryKey?: DeferredHistoryCertificate | null;
  [field: string]: unknown;
}

/** An account's devices, and the signed, hash-chained events that prove them. */
export interface DeviceRoster {
  userId: string;
  version: number;
  events: RosterEvent[];
  devices: RosterDevice[];
}

export interface RosterCheckpoint {
  version: number;
  eventHash: string;
  /** Digest of the key with which the account's present identity began. */
  identityFingerprint: string;
  /**
   * Unlike `identityFingerprint`, this stays the same after an "account_reset", which continues
   * the chain.
   */
  genesisHash: string;
}

/**
 * `genesisHash` is not needed to recognize a continuation, because the hash of a later event
 * already depends on the events before it.
 */
export type KnownRoster = Pick<RosterCheckpoint, 'version' | 'eventHash' | 'identityFingerprint'>;

export interface RecoveryBinding {
  recoveryVerifier?: string | null;
  recoveryEncryptionPublicKey?: string | null;
  recoverySalt?: string | null;
}

/**
 * Holds `unknown` so that `has` accepts an action from unverified input; the union type does not
 * exist at run time.
 */
const ACTIONS = new Set<unknown>(['add', 'revoke', 'recovery_bind', 'rotate', 'account_reset']);
const GENESIS = 'genesis';
const RECOVERY_SIGNER = 'recovery:';

/** This many digests are computed at a time, while signatures are checked one by one. */
const HASH_WINDOW = 16;

/** All participants of a large channel are verified several times for each message. */
const CACHED_ROSTERS = 4096;
/**
 * Counted in UTF-16 units of JSON text. At 256 Ki units each, 16 rosters of the largest cached
 * size fill the 4 Mi units.
 */
const CACHED_UNITS = 4 * 1024 * 1024;
const CACHED_UNITS_PER_ROSTER = 256 * 1024;

/**
 * The first event of user u1, adding device d1, gives seven lines: nadri-roster-v1, u1, 1, add,
 * d1, the key, genesis.
 */
export function rosterEventText(
  userId: string,
  version: number,
  action: RosterAction,
  targetDeviceId: string,
  key: string,
  previousHash: string,
): string {
  return ['nadri-roster-v1', userId, version, action, targetDeviceId, key, previousHash].join('\n');
}

/** The text that a "recovery_bind" event signs in place of a credential key. */
export function recoveryBindingText(binding: RecoveryBinding): string {
  // `join` writes a missing value as an empty string, so even an incomplete binding gives a text;
  // `bindRecovery` is what refuses it.
  return [
    'nadri-recovery-binding-v2',
    binding.recoveryVerifier,
    binding.recoveryEncryptionPublicKey,
    binding.recoverySalt,
  ].join(':');
}

/**
 * The new key signs the event's text together with its signature, which ties the proof to this one
 * event.
 */
export function rotationPossessionText(eventText: string, signature: string): string {
  return ['nadri-roster-rotation-possession-v1', eventText, signature].join('\n');
}

/** `newKeySignature` for rotations only. */
export function rosterEventHash(
  eventText: string,
  signature: string,
  newKeySignature?: string,
): Promise<string> {
  const signatures = newKeySignature === undefined ? [signature] : [signature, newKeySignature];
  return sha([eventText, ...signatures].join('\n'));
}

type ListedDevices = ReadonlyMap<unknown, RosterDevice>;

/**
 * A repeated id overwrites the earlier entry, so a map smaller than the list reveals duplicates. A
 * null entry lands under `undefined` instead of throwing.
 */
export const listedDevices = (roster: Pick<DeviceRoster, 'devices'>): ListedDevices =>
  new Map(roster.devices.map((device) => [device?.id, device]));

/** For an event without its own key, the key listed for the device is used. */
export function eventCredential(event: RosterEvent, listed: ListedDevices): string | undefined {
  // The listed key is the present one. If d1 was added with K1 and rotated to K2, its "add" event
  // must carry K1 itself, or the signed text would be rebuilt with K2 and not fit the signature.
  return event.credentialPublicKey ?? listed.get(event.targetDeviceId)?.credentialPublicKey;
}

/** The hash of its first event, of version 1, comes first. */
export interface VerifiedRoster {
  readonly checkpoint: Readonly<RosterCheckpoint>;
  readonly eventHashes: readonly string[];
}

/**
 * Keyed by the whole JSON text, so a roster that differs in one field is verified anew. Failures
 * are not kept, because they throw before `remember` is reached.
 */
const verifiedPublicRosters = new Map<string, VerifiedRoster>();
/**
 * Sum of the key lengths in the map; it must change together with each insertion and deletion.
 */
let verifiedPublicRosterUnits = 0;

function remember(text: string, verified: VerifiedRoster): void {
  if (text.length > CACHED_UNITS_PER_ROSTER) return;
  // Two calls may verify the same text at once and both arrive here; its length must be counted
  // once.
  if (!verifiedPublicRosters.has(text)) verifiedPublicRosterUnits += text.length;
  verifiedPublicRosters.set(text, verified);
  // A map iterates in insertion order, and neither a hit nor a second `set` moves an entry, so the
  // longest stored goes first, until both limits hold.
  for (const oldest of verifiedPublicRosters.keys()) {
    if (verifiedPublicRosters.size <= CACHED_ROSTERS && verifiedPublicRosterUnits <= CACHED_UNITS) return;
    verifiedPublicRosters.delete(oldest);
    verifiedPublicRosterUnits -= oldest.length;
  }
}

/**
 * Verifies the whole roster and returns its state. With a checkpoint, the roster must also continue the one seen
 * before; that is checked on every call, regardless of the cache.
 */
export async function verifyRoster(
  roster: DeviceRoster,
  checkpoint?: KnownRoster | null,
): Promise<RosterCheckpoint> {
  const verified = await readVerifiedRoster(roster);
  if (checkpoint) assertContinues(verified, checkpoint);
  // A copy, since the checkpoint in `verified` is the cached object and a caller's change would
  // reach later calls.
  return { ...verified.checkpoint };
}

/** For comparing one roster with several checkpoints, since making its text takes the most time. */
export async function readVerifiedRoster(roster: DeviceRoster): Promise<VerifiedRoster> {
  const text = JSON.stringify(roster);
  const known = verifiedPublicRosters.get(text);
  if (known) return known;
  // The replay awaits many times, and the caller might change `roster` meanwhile. Parsing the text
  // again makes sure that what is verified is exactly what the cache key says.
  const copy = JSON.parse(text) as DeviceRoster;
  const checkpoint = await verifyRosterUncached(copy);
  const verified = { checkpoint, eventHashes: copy.events.map(({ eventHash }) => eventHash) };
  remember(text, verified);
  return verified;
}

export function assertContinues({ checkpoint, eventHashes }: VerifiedRoster, seen: KnownRoster): void {
  // For a checkpoint of version 3 this is the third hash, at index 2. With only two events it is
  // undefined, and the version check below reports the rollback instead of a fork.
  const eventHash = eventHashes[seen.version - 1];
  if (eventHash !== undefined && eventHash !== seen.eventHash) throw new Error('SECURITY_ROSTER_FORK');
  // An "account_reset" continues the chain but changes the fingerprint, so it is refused here as
  // well.
  if (checkpoint.version < seen.version || checkpoint.identityFingerprint !== seen.identityFingerprint) {
    throw new Error('SECURITY_IDENTITY_CHANGED_OR_ROLLBACK');
  }
}

const isRecord = (value: unknown) => typeof value === 'object' && value !== null;

async function verifyRosterUncached(roster: DeviceRoster): Promise<RosterCheckpoint> {
  // The version must equal the number of events, and is at least 1, so a first event exists when
  // the result is built.
  if (
    !isRecord(roster) ||
    !Number.isSafeInteger(roster.version) ||
    roster.version < 1 ||
    !Array.isArray(roster.events) ||
    roster.events.length !== roster.version ||
    !Array.isArray(roster.devices)
  ) {
    throw new Error('SECURITY_ROSTER_GAP');
  }
  const listed = listedDevices(roster);
  if (listed.size !== roster.devices.length) throw new Error('SECURITY_ROSTER_DUPLICATE');

  const replay = new RosterReplay(roster.userId, listed);
  // Twenty events give windows of 16 and 4; the last has start 16 and offset 3, hence position 20.
  for (let start = 0; start < roster.events.length; start += HASH_WINDOW) {
    const window = roster.events.slice(start, start + HASH_WINDOW);
    let hashes: Promise<EventDigest>[] | undefined;
    for (const [offset, event] of window.entries()) {
      const signed = replay.authorize(event, start + offset + 1);
      // Started once for each window, and only after its first event is authorized, so an invalid
      // event causes no hashing in later windows. `digest` can run ahead because it reads the
      // event's own `version` and `previousHash`, which `authorize` compares with the replay at
      // the event's turn.
      hashes ??= window.map((member) => replay.digest(member));
      await replay.accept(event, signed, hashes[offset]!);
    }
  }
  replay.assertListed();
  return {
    version: roster.version,
    eventHash: replay.previousHash,
    identityFingerprint: replay.identityFingerprint,
    genesisHash: roster.events[0]!.eventHash,
  };
}

/** A failed digest is reported only at its event's turn, because an earlier event may be invalid too. */
type EventDigest = { hash?: string; error?: unknown };

interface AuthorizedEvent {
  key: string;
  text: string;
  /**
   * Resolves to false on failure instead of rejecting, since nothing awaits it before `accept`.
   */
  valid: Promise<boolean>;
}

/**
 * `authorize` only reads this state; `accept` changes it, after its checks of the event. An
 * instance serves one roster and is dropped at the first error.
 */
class RosterReplay {
  previousHash = GENESIS;
  identityFingerprint = '';

  /** Current credential key by device. */
  private readonly active = new Map<string, string>();
  /**
   * Devices that were ever added, kept after revocation and reset, so that an id cannot be used a
   * second time.
   */
  private readonly seen = new Set<string>();
  /**
   * Every key a device has held. It outlives `active`, to refuse a rotation back to an old key and
   * to check the listed key of a revoked device.
   */
  private readonly heldKeys = new Map<string, Set<string>>();
  /**
   * Set by "recovery_bind" and emptied by "account_reset"; while it is set, another binding is
   * refused.
   */
  private recoveryVerifier: string | undefined;

  constructor(
    private readonly userId: string,
    private readonly listed: ListedDevices,
  ) {}

  /** Checks everything about the signer except the signature itself, whose verification is only started here. */
  authorize(event: RosterEvent, position: number): AuthorizedEvent {
    // The target must be in the device list even if it was revoked later, so revoked devices have
    // to stay listed.
    if (
      !isRecord(event) ||
      event.version !== position ||
      event.previousHash !== this.previousHash ||
      !this.listed.get(event.targetDeviceId) ||
      !ACTIONS.has(event.action)
    ) {
      throw new Error('SECURITY_ROSTER_CHAIN');
    }
    const { action, targetDeviceId } = event;
    const key = this.eventKey(event);
    if (!key || (action === 'recovery_bind' && this.recoveryVerifier)) {
      throw new Error('SECURITY_RECOVERY_BIND');
    }
    const signer = this.signerKey(event, key);
    const active = this.active.has(targetDeviceId);
    if (!signer || (action === 'add' && active) || (action === 'revoke' && !active)) {
      throw new Error('SECURITY_ROSTER_AUTHORIZER');
    }
    // The device is not active here, so it was revoked or left behind by a reset; it can return
    // only under a new id.
    if (action === 'add' && this.seen.has(targetDeviceId)) throw new Error('SECURITY_ROSTER_DUPLICATE');

    const text = rosterEventText(this.userId, position, action, targetDeviceId, key, this.previousHash);
    return { key, text, valid: signatureFits(signer, event.signature, text) };
  }

  /**
   * Returns an empty result for an event that `authorize` refuses anyway, so that the error comes
   * from there.
   */
  async digest(event: RosterEvent): Promise<EventDigest> {
    try {
      const key = isRecord(event) && this.listed.get(event.targetDeviceId) ? this.eventKey(event) : undefined;
      if (!key) return {};
      const { version, action, targetDeviceId, previousHash, signature } = event;
      const text = rosterEventText(this.userId, version, action, targetDeviceId, key, previousHash);
      const possession = action === 'rotate' ? (event.newKeySignature ?? '') : undefined;
      return { hash: await rosterEventHash(text, signature, possession) };
    } catch (error) {
      return { error };
    }
  }

  async accept(event: RosterEvent, signed: AuthorizedEvent, digest: Promise<EventDigest>): Promise<void> {
    if (!(await signed.valid)) throw new Error('SECURITY_ROSTER_SIGNATURE');
    if (event.action === 'rotate') await this.assertRotation(event, signed);
    const { hash, error } = await digest;
    if (error) throw error;
    if (!hash) throw new Error('SECURITY_ROSTER_CHAIN');
    if (hash !== event.eventHash) throw new Error('SECURITY_ROSTER_HASH');
    // With no active device yet, only an "add" or "account_reset" signed by its own target gets
    // this far, so this is that device's key.
    if (event.version === 1) this.identityFingerprint = await sha(unb64(signed.key));
    await this.apply(event, signed.key);
    this.previousHash = hash;
  }

  /**
   * Compares the device list with the replay's outcome: a device that no event added, or whose
   * status differs, is refused.
   */
  assertListed(): void {
    for (const device of this.listed.values()) {
      const key = device ? this.active.get(device.id) : undefined;
      const status = key === undefined ? 'revoked' : 'active';
      if (!device || !this.seen.has(device.id) || device.status !== status) {
        throw new Error('SECURITY_ROSTER_STATUS');
      }
      // An active device must list its current key, a revoked one any key it held. After a
      // rotation from K1 to K2 only K2 fits, but once the device is revoked both do.
      const keys = key === undefined ? this.heldKeys.get(device.id) : new Set([key]);
      if (!keys?.has(device.credentialPublicKey)) throw new Error('SECURITY_ROSTER_CREDENTIAL');
    }
  }

  private eventKey(event: RosterEvent): string | undefined {
    return event.action === 'recovery_bind'
      ? recoveryBindingText(event)
      : eventCredential(event, this.listed);
  }

  private signerKey(event: RosterEvent, key: string): string | undefined {
    const { action, signedByDeviceId } = event;
    const opensIdentity = action === 'account_reset' || (action === 'add' && event.version === 1);
    // Signed by others, it could name an identity whose owner knows nothing of it.
    if (opensIdentity) return signedByDeviceId === event.targetDeviceId ? key : undefined;
    // The verifier is itself the public key that checks the signature, so a bound recovery key can
    // add or revoke devices without an active one.
    if (this.recoveryVerifier && signedByDeviceId === RECOVERY_SIGNER + this.recoveryVerifier) {
      return this.recoveryVerifier;
    }
    return this.active.get(signedByDeviceId);
  }

  private async assertRotation(event: RosterEvent, { key, text }: AuthorizedEvent): Promise<void> {
    const { targetDeviceId, signedByDeviceId, signature, newKeySignature } = event;
    // A device rotates only its own key, and to one it has not held. `signerKey` has already
    // chosen the old key for the event's signature, so both keys take part.
    if (
      signedByDeviceId !== targetDeviceId ||
      !this.active.has(targetDeviceId) ||
      this.heldKeys.get(targetDeviceId)?.has(key) ||
      !newKeySignature
    ) {
      throw new Error('SECURITY_ROSTER_ROTATION');
    }
    const proof = utf8(rotationPossessionText(text, signature));
    if (!(await verify25519(unb64(key), unb64(newKeySignature), proof))) {
      throw new Error('SECURITY_ROSTER_ROTATION');
    }
  }

  private async apply(event: RosterEvent, key: string): Promise<void> {
    const { action, targetDeviceId } = event;
    if (action === 'revoke') {
      this.active.delete(targetDeviceId);
      return;
    }
    if (action === 'recovery_bind') {
      this.bindRecovery(event);
      return;
    }
    if (action === 'account_reset') {
      // A reset must start from a device id that is new to this roster.
      if (this.seen.has(targetDeviceId)) throw new Error('SECURITY_ROSTER_DUPLICATE');
      // `seen` and `heldKeys` are left alone, so the old devices must still be listed, now as
      // revoked.
      this.active.clear();
      this.recoveryVerifier = undefined;
      this.identityFingerprint = await sha(unb64(key));
    }
    this.active.set(targetDeviceId, key);
    this.seen.add(targetDeviceId);
    const held = this.heldKeys.get(targetDeviceId) ?? new Set();
    this.heldKeys.set(targetDeviceId, held.add(key));
  }

  private bindRecovery(event: RosterEvent): void {
    if (
      !this.active.has(event.targetDeviceId) ||
      event.signedByDeviceId.startsWith(RECOVERY_SIGNER) ||
      !event.recoveryVerifier ||
      !event.recoveryEncryptionPublicKey ||
      !event.recoverySalt
    ) {
      throw new Error('SECURITY_RECOVERY_BIND');
    }
    this.recoveryVerifier = event.recoveryVerifier;
  }
}

/**
 * Malformed input counts as a wrong signature, so both end in the same error in `accept`.
 */
async function signatureFits(key: string, signature: string, text: string): Promise<boolean> {
  try {
    return await verify25519(unb64(key), unb64(signature), utf8(text));
  } catch {
    return false;
  }
}

/** All credential keys that a group member of each device may have. The roster must have been verified. */
export function rosterLeafCredentials(roster: DeviceRoster): Map<string, string[]> {
  // Begins with the listed key and adds those named in events; the set drops repeats. A device
  // added with K1 and rotated to K2 yields K2, K1.
  const credentials = new Map(
    roster.devices.map((device) => [device.id, new Set([device.credentialPublicKey])]),
  );
  for (const { action, targetDeviceId, credentialPublicKey } of roster.events) {
    if (action === 'revoke' || action === 'recovery_bind' || !credentialPublicKey) continue;
    credentials.get(targetDeviceId)?.add(credentialPublicKey);
  }
  return new Map([...credentials].map(([deviceId, keys]) => [deviceId, [...keys]]));
}
