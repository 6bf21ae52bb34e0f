/*
 * Lets a test play several installations of the application and the service between them. A
 * `StoreDevice` passes operations to a real store that works with the given core program,
 * `carryArchive` moves chunks between two devices, and `AccountRoster` builds a chain of signed
 * events, using a device's `sign`. A device has to be identified before it joins a roster, because
 * the events carry its id and public key; `create` sees to that.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { ArchiveChunkDescriptor, ArchiveManifest } from '@nadri/shared/e2ee/chunked-archive';
import { b64, decodeJson, utf8 } from '@nadri/shared/e2ee/encoding';
import {
  type DeviceRoster,
  type RosterAction,
  recoveryBindingText,
  rosterEventHash,
  rosterEventText,
} from '@nadri/shared/e2ee/roster-trust';
import { expect } from 'vitest';
import { CoreProcesses } from '../core-processes';
import { DesktopCryptoStore } from '../desktop-crypto-store';
import { TestCipher } from './test-cipher';

// biome-ignore lint/suspicious/noExplicitAny: read as the page reads it, unchecked
export type Fields = Record<string, any>;

export type Sign = (text: string) => Promise<string>;

/** An installation of the application: its store over a folder of its own. */
export class StoreDevice {
  /**
   * Empty until `identify` has copied the store's answer over it.
   */
  id = '';
  publicKey = '';
  #store: DesktopCryptoStore;

  private constructor(
    private readonly folder: string,
    private readonly program: string,
    readonly userId: string,
  ) {
    this.#store = this.#open();
  }

  /**
   * The random folder lets several devices of one user share a root without sharing a store.
   */
  static async create(root: string, program: string, userId: string): Promise<StoreDevice> {
    const device = new StoreDevice(join(root, randomUUID()), program, userId);
    await device.identify();
    return device;
  }

  /**
   * Copies every field of the answer onto the device, which is how `id` and `publicKey` get their
   * values.
   */
  async identify(): Promise<void> {
    Object.assign(this, await this.run('identity'));
  }

  run(op: string, input: Fields = {}): Promise<Fields> {
    return this.#store.invoke(this.userId, op, input);
  }

  /**
   * Runs an operation whose response is lost: the application ends, starts again and asks once more. The second response
   * must be the first one, or the one given; an error stands for its refusal.
   */
  async repeat(op: string, input: Fields = {}, again?: Fields | Error): Promise<Fields> {
    const answer = await this.run(op, input);
    // The old store is closed before another opens the same folder; what the second call finds
    // must come from there.
    this.#store.close();
    this.#store = this.#open();
    // `toThrow` with a string accepts any error whose message contains it.
    if (again instanceof Error) await expect(this.run(op, input), op).rejects.toThrow(again.message);
    else expect(await this.run(op, input), op).toEqual(again ?? answer);
    // The first answer is returned even when `again` described a different second one.
    return answer;
  }

  /**
   * An arrow function, so that it keeps its device when passed on alone, as `AccountRoster.add`
   * does with `by.sign`.
   */
  sign: Sign = async (text) => (await this.run('sign', { bytes: b64(utf8(text)) })).signature;

  /** Encrypts a payload in the chat's group, made when needed, and has it accepted at that place. */
  async send(chatId: string, sequence: number, fields: Fields): Promise<Fields> {
    const { groupId } = await this.run('get_checkpoint', { chatId });
    if (!groupId) await this.run('create_group', { chatId, identity: this.id });
    const payload = this.payload(chatId, fields);
    const { clientEventId, messageId } = payload;
    // Both calls name epoch 0, so this fits only a group that is still in its first epoch.
    await this.run('prepare_send', { chatId, clientEventId, messageId, payload, expectedEpoch: 0 });
    const createdAt = '2026-01-01T00:00:00.000Z';
    await this.run('ack_send', { chatId, clientEventId, sequence, epoch: 0, createdAt });
    return payload;
  }

  /**
   * `fields` comes last and may replace any default, the ids included; `send` reads the ids from
   * the result and so follows such a change.
   */
  payload(chatId: string, fields: Fields): Fields {
    return {
      contentVersion: 1,
      kind: 'message',
      clientEventId: randomUUID(),
      messageId: randomUUID(),
      chatId,
      senderUserId: this.userId,
      contentFormat: 'plain',
      ...fields,
    };
  }

  async texts(chatId: string): Promise<string[]> {
    const { messages } = await this.run('get_history', { chatId });
    return messages.map(({ textSource }: Fields) => textSource);
  }

  close(): void {
    this.#store.close();
  }

  #open(): DesktopCryptoStore {
    return new DesktopCryptoStore(this.folder, new CoreProcesses(this.program), new TestCipher());
  }
}

/** Brings the chunks of a sealed package from one device to the other, as the service would. */
export async function carryArchive(from: StoreDevice, to: StoreDevice, ciphertext: string): Promise<void> {
  // Takes the manifest from the decoded package, so the package must be readable JSON here, not
  // really encrypted.
  const { archiveId, chunks } = (decodeJson(ciphertext) as { manifest: ArchiveManifest }).manifest;
  for (const chunk of chunks as ArchiveChunkDescriptor[]) {
    const stored = await from.run('archive_chunk_get', { archiveId, chunk });
    await to.run('archive_chunk_put', { archiveId, chunk, ...stored });
  }
}

/** The account's device roster as the service would keep it. */
export class AccountRoster {
  readonly roster: DeviceRoster;

  constructor(readonly userId: string) {
    this.roster = { userId, version: 0, events: [], devices: [] };
  }

  /**
   * A copy, so a roster that a test holds doesn't change with later events; `roster` itself does.
   */
  get current(): DeviceRoster {
    return structuredClone(this.roster);
  }

  /**
   * Without `by` the device signs its own addition, as the first one of an account must.
   */
  async add(device: StoreDevice, by = device): Promise<void> {
    await this.append('add', device, by.id, by.sign);
  }

  async append(
    action: RosterAction,
    target: { id: string; publicKey: string },
    signedByDeviceId: string,
    sign: Sign,
    recovery?: Fields,
  ): Promise<void> {
    const { events, devices } = this.roster;
    // Versions count from 1, and the first event links to 'genesis' in place of a hash. Both are
    // read before the waiting below, so appends must be awaited one by one, or two would take the
    // same version.
    const version = events.length + 1;
    const previousHash = events.at(-1)?.eventHash ?? 'genesis';
    const binding = recovery && {
      recoveryVerifier: recovery.verifier,
      recoveryEncryptionPublicKey: recovery.encryptionPublicKey,
      recoverySalt: recovery.salt,
    };
    // With a recovery the signed text covers its binding in place of the device's key.
    const key = binding ? recoveryBindingText(binding) : target.publicKey;
    const text = rosterEventText(this.userId, version, action, target.id, key, previousHash);
    // Nothing has been changed yet, so a signature that fails leaves the roster as it was.
    const signature = await sign(text);
    events.push({
      version,
      previousHash,
      action,
      targetDeviceId: target.id,
      credentialPublicKey: binding ? undefined : key,
      signedByDeviceId,
      signature,
      eventHash: await rosterEventHash(text, signature),
      ...binding,
    });
    this.roster.version = version;
    // Has to come before the push below, or the reset would revoke the very device it brings in.
    if (action === 'account_reset') for (const device of devices) device.status = 'revoked';
    // The target must be in the roster; an unknown id throws here.
    if (action === 'revoke') devices.find(({ id }) => id === target.id)!.status = 'revoked';
    if (action === 'add' || action === 'account_reset') {
      devices.push({ id: target.id, status: 'active', credentialPublicKey: key });
    }
  }
}
