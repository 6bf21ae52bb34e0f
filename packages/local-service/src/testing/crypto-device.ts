/*
 * Plays the device side of the encryption routes for tests, with real signatures over random
 * content. CryptoDevice signs its requests through proof and builds the roster events that add,
 * rotate or revoke devices; GroupDevice wraps one of them to post commits, welcomes, messages and
 * policies to a single group. Neither class remembers the service's state: roster, sequence and
 * epoch are read again whenever an event is built, so an event should be posted before the next
 * one is prepared. A first device enters its account through genesis, a later one through a
 * transfer that a sibling accepts.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { deviceRequestText } from '@nadri/shared/e2ee/device-trust-texts';
import { membershipPolicyText } from '@nadri/shared/e2ee/group-membership-policy';
import { newSigningKey, sha256, signText, type TestKey } from '@nadri/shared/e2ee/roster-fixture';
import {
  type DeviceRoster,
  type RosterAction,
  rosterEventText,
  rotationPossessionText,
} from '@nadri/shared/e2ee/roster-trust';
import type { Answer, TestClient } from './client';

const CAPABILITIES = 'deferred-history-v1,ready-devices-v1,account-reset-v1,account-reset-v2';

/**
 * The size counts bytes before encoding: the default 48 bytes become 64 base64 characters.
 */
export const opaque = (size = 48) => randomBytes(size).toString('base64');

/**
 * A device with its credential key. The content of its groups is random bytes, since the service can't read it anyway.
 */
export class CryptoDevice {
  /**
   * Signatures use whatever key is here when they are made, so assigning another key switches all
   * later requests to it.
   */
  key: TestKey = newSigningKey();

  constructor(
    readonly client: TestClient,
    readonly id: string = randomUUID(),
  ) {}

  /** The account's first device, with its history key and some key packages. */
  static async first(client: TestClient, packages = 3): Promise<CryptoDevice> {
    const device = new CryptoDevice(client);
    // Sent through the client, without device headers, because the service learns of the device
    // only from this request. What settle posts is signed by the device and has to come
    // afterwards.
    const answer = await client.post('/crypto/devices', device.genesis());
    if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
    await device.settle(packages);
    return device;
  }

  /**
   * The first roster event has no earlier device to vouch for it, so the device signs its own
   * addition. Version 1 and the previous hash "genesis" must be the same in the signed text and in
   * the body.
   */
  genesis() {
    const { publicKey } = this.key;
    const text = rosterEventText(this.client.id, 1, 'add', this.id, publicKey, 'genesis');
    return {
      id: this.id,
      publicKey,
      version: 1,
      previousHash: 'genesis',
      selfSignature: signText(this.key, text),
    };
  }

  async settle(packages: number): Promise<void> {
    await this.publishHistoryKey();
    for (let count = 0; count < packages; count++) await this.publishKeyPackage();
  }

  /**
   * The signed text ties the history key to this account and device; its lines must keep their
   * order.
   */
  async publishHistoryKey(publicKey = opaque(32)): Promise<Answer> {
    const text = `nadri-recovery-device-key-v1\n${this.client.id}\n${this.id}\n${publicKey}`;
    return this.put('/crypto/recovery/device-key', { publicKey, signature: signText(this.key, text) });
  }

  async publishKeyPackage(ttlSeconds?: number): Promise<{ id: string; bytes: string; ref: string }> {
    const prepared = { id: randomUUID(), bytes: opaque(200) };
    // Without ttlSeconds the property is undefined, and JSON.stringify drops it from both the body
    // and the hashed text.
    await this.post('/crypto/key-packages', { ...prepared, ttlSeconds });
    // The reference is the hash of the decoded bytes, not of their base64 text.
    return { ...prepared, ref: sha256(Buffer.from(prepared.bytes, 'base64')) };
  }

  get = (path: string) => this.request('GET', path);
  /**
   * The empty object gives a POST without content a JSON body that fits its Content-Type header.
   */
  post = (path: string, body: unknown = {}) => this.request('POST', path, body);
  put = (path: string, body: unknown) => this.request('PUT', path, body);

  /**
   * The proof hashes the JSON text of the same value that the client serialises, so the body must
   * not change between the two.
   */
  request(method: string, path: string, body?: unknown): Promise<Answer> {
    return this.client.request(method, path, body, this.proof(method, path, body));
  }

  /**
   * Headers that prove possession of the device key for one request. The nonce is new on each
   * call, so two equal requests in the same millisecond still differ. Tests can pass another time
   * to sign as if earlier or later.
   */
  proof(method: string, path: string, body?: unknown, time = Date.now()): Record<string, string> {
    const isJson = body !== undefined && !(body instanceof FormData);
    // Forms and absent bodies are hashed as an empty JSON object, so a form's content is not
    // covered by the signature.
    const bodyHash = sha256(isJson ? JSON.stringify(body) : '{}');
    const nonce = randomBytes(16).toString('hex');
    // The query is not signed: "/items?limit=5" is signed as "/items".
    const text = deviceRequestText({ method, path: path.split('?')[0]!, bodyHash, timestamp: time, nonce });
    return {
      'X-Nadri-Crypto-Capabilities': CAPABILITIES,
      'X-Crypto-Device-Id': this.id,
      'X-Crypto-Timestamp': String(time),
      'X-Crypto-Nonce': nonce,
      'X-Crypto-Signature': signText(this.key, text),
    };
  }

  async roster(): Promise<DeviceRoster> {
    return { ...(await this.client.get('/crypto/devices')).body, userId: this.client.id };
  }

  /** The body of the next event of the account's roster. */
  async sign(action: RosterAction, targetId: string, key: string, signer = this.key) {
    const { version, events } = await this.roster();
    // Each event names the hash of the one before it. If the roster is at version 3, the new event
    // gets version 4 and the hash of the last event listed; an empty list falls back to "genesis".
    const previousHash = events.at(-1)?.eventHash ?? 'genesis';
    const text = rosterEventText(this.client.id, version + 1, action, targetId, key, previousHash);
    // The signed text is returned as well because rotation signs over it again; it is not part of
    // what gets posted.
    return { version: version + 1, previousHash, signature: signText(signer, text), text };
  }

  /**
   * The current key signs the roster event that names the next key, then the next key signs that
   * text together with the signature to prove that it is held. Nothing is posted and this device
   * keeps its old key until a caller assigns the returned one.
   */
  async rotation() {
    const next = newSigningKey();
    const { text, ...signed } = await this.sign('rotate', this.id, next.publicKey);
    const newKeySignature = signText(next, rotationPossessionText(text, signed.signature));
    return { next, body: { ...signed, publicKey: next.publicKey, newKeySignature } };
  }

  async revoke(target: CryptoDevice): Promise<Answer> {
    const { text: _, ...signed } = await this.sign('revoke', target.id, target.key.publicKey);
    return this.post(`/crypto/devices/${target.id}/revoke`, signed);
  }

  /**
   * By default the request expires 570 seconds, nine and a half minutes, from now.
   */
  transferRequest(expiresAt = new Date(Date.now() + 570_000).toISOString()) {
    const request = {
      id: randomUUID(),
      deviceId: this.id,
      publicKey: this.key.publicKey,
      ephemeralPublicKey: opaque(65),
      nonce: opaque(32),
      expiresAt,
    };
    const { id, deviceId, publicKey, ephemeralPublicKey, nonce } = request;
    // The order of these lines is part of what is signed. The account's id is signed but not sent
    // in the request.
    const binding = [
      'nadri-transfer-request-v1',
      this.client.id,
      id,
      deviceId,
      publicKey,
      ephemeralPublicKey,
      nonce,
      expiresAt,
    ].join('\n');
    return { ...request, selfSignature: signText(this.key, binding) };
  }

  /** What this device decides to let a new one of the same account in. */
  async acceptance(device: CryptoDevice) {
    // The roster version is that of the new "add" event, one above the current roster, and is
    // separate from the decision's own version. Another roster event accepted in between makes
    // this signature out of date.
    const { version: rosterVersion, signature } = await this.sign('add', device.id, device.key.publicKey);
    return { decision: 'accepted', version: 1, rosterVersion, signature };
  }

  /** Another device of the same account, admitted by this one. */
  async admitSibling(client = this.client, packages = 3): Promise<CryptoDevice> {
    // The given client must belong to the same account, since both sides sign its user id. The
    // sibling asks without device headers, this device decides with its own, and only then can the
    // sibling publish keys under its signature.
    const sibling = new CryptoDevice(client);
    const wanted = sibling.transferRequest();
    await client.post('/crypto/transfers', wanted);
    const answer = await this.post(`/crypto/transfers/${wanted.id}/decision`, await this.acceptance(sibling));
    if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
    await sibling.settle(packages);
    return sibling;
  }
}

/**
 * A device in one group, following its log as the application does. `path` is that of the chat or of the own devices'
 * group.
 */
export class GroupDevice {
  constructor(
    readonly device: CryptoDevice,
    readonly path: string,
  ) {}

  get isSelf(): boolean {
    return this.path === '/crypto/self';
  }

  // biome-ignore lint/suspicious/noExplicitAny: states are checked member by member
  async state(): Promise<any> {
    const headers = this.device.proof('GET', this.path);
    return (await this.device.client.get(`${this.path}/state`, headers)).body;
  }

  /**
   * Events built from the same state expect the same place in the log.
   */
  async place() {
    const { sequence, epoch } = await this.state();
    return { expectedSequence: sequence as number, expectedEpoch: epoch as number };
  }

  /**
   * The own devices' group depends on one roster and gets a single number. A chat gets a map from
   * user id to version, limited to members who can read, for example two entries in a direct chat
   * where both can.
   */
  async rosterVersions() {
    if (this.isSelf) return { expectedRosterVersion: (await this.device.roster()).version };
    const { body } = await this.device.client.get(`${this.path}/rosters`);
    const readable = (body as (DeviceRoster & { canRead: boolean })[]).filter(({ canRead }) => canRead);
    return {
      expectedRosterVersions: Object.fromEntries(readable.map(({ userId, version }) => [userId, version])),
    };
  }

  /**
   * The given fields come last, so a test can replace any default, such as the expected epoch.
   */
  async commit(membershipAction: string, fields: object = {}) {
    return {
      kind: 'commit',
      membershipAction,
      bytes: opaque(),
      clientEventId: randomUUID(),
      ...(await this.place()),
      ...(await this.rosterVersions()),
      ...fields,
    };
  }

  post = (event: object): Promise<Answer> => this.device.post(`${this.path}/events`, event);

  async remove(target: CryptoDevice): Promise<Answer> {
    return this.post(await this.commit('remove', { targetDeviceId: target.id }));
  }

  /** Adds the device, or adds it again, until its welcome is posted. */
  async admit(target: CryptoDevice, action: 'add' | 'refresh' = 'add', fields: object = {}): Promise<Answer> {
    // Claims one of the target's key packages, whose id the commit must name. A failed step ends
    // the admission and its answer is returned instead of thrown, so tests can check refusals.
    const claimed = await this.device.post(`${this.path}/key-packages/consume`, {
      targetDeviceId: target.id,
    });
    if (claimed.status !== 200) return claimed;
    const event = await this.commit(action, {
      targetDeviceId: target.id,
      keyPackageId: claimed.body.id,
      ...fields,
    });
    const accepted = await this.post(event);
    if (accepted.status !== 200) return accepted;
    // The welcome takes its place from the accepted commit, not from a new state that later events
    // could have moved on.
    const { sequence, epoch } = accepted.body;
    const welcome = { recipientDeviceId: target.id, sequence, epoch, bytes: opaque() };
    const posted = await this.device.post(`${this.path}/welcomes`, welcome);
    // On success the caller gets the commit's answer, with its sequence and epoch; the welcome's
    // answer is returned only if it failed.
    return posted.status === 200 ? accepted : posted;
  }

  /**
   * Unlike a commit, a message names no roster versions.
   */
  async message(fields: object = {}) {
    return {
      kind: 'application',
      bytes: opaque(),
      clientEventId: randomUUID(),
      ...(await this.place()),
      deferredEnvelopes: [],
      attachmentObjectIds: [],
      applicationKind: 'message',
      messageId: randomUUID(),
      targetMessageId: null,
      targetSequence: null,
      moderation: false,
      ...fields,
    };
  }

  async setPolicy(policy: 'ready_devices_v1' | 'deferred_history_v1'): Promise<Answer> {
    const { groupId, generation, epoch, sequence } = await this.state();
    const { expectedRosterVersions: rosterVersions } = await this.rosterVersions();
    // The same object is signed and sent, so the two can't differ. The chat's id is the last part
    // of the path: "/crypto/chats/abc" gives "abc".
    const proof = {
      policy,
      chatId: this.path.split('/').at(-1)!,
      groupId: groupId as string,
      generation: generation as number,
      epoch: epoch as number,
      sequence: sequence as number,
      userId: this.device.client.id,
      deviceId: this.device.id,
      credentialPublicKey: this.device.key.publicKey,
      rosterVersions: rosterVersions ?? {},
    };
    const signature = signText(this.device.key, membershipPolicyText(proof));
    return this.device.post(`${this.path}/membership-policy`, { ...proof, signature });
  }

  /** Prepares the chat until its group has one member. */
  async begin(): Promise<Answer> {
    // The enrollment is claimed before the group's first state is created under a new random id.
    await this.device.post(`${this.path}/enrollment/claim`);
    return this.device.post(`${this.path}/state`, { groupId: randomUUID() });
  }

  complete = (): Promise<Answer> => this.device.post(`${this.path}/enrollment/complete`);
}

/** A protected chat of two people, each with one device. */
export async function protectDirectChat(first: CryptoDevice, second: CryptoDevice) {
  const { body } = await first.client.post('/chats/direct/enroll', { participantUserId: second.client.id });
  const chatId = body.chatId as string;
  const [own, other] = [first, second].map((device) => new GroupDevice(device, `/crypto/chats/${chatId}`));
  // The order matters: the policy's signature covers the group state that begin creates, and the
  // second device is admitted before the enrollment is completed.
  await own!.begin();
  await own!.setPolicy('ready_devices_v1');
  await own!.admit(second);
  const answer = await own!.complete();
  if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
  return { chatId, own: own!, other: other! };
}
