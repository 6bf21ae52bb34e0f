import { randomBytes, randomUUID } from 'node:crypto';
import type { TestClient } from '@nadri/local-service/testing/client';
import { enrollmentParticipantWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { type DeviceRoster, rosterEventText } from '@nadri/shared/e2ee/roster-trust';
import { transferText } from '@nadri/shared/e2ee/transfer-package';
import type { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import type { ChatHistory } from '../../renderer/e2ee/history';
import type { SelfGroupTransport } from '../../renderer/e2ee/self-group-transport';
import { errorText } from '../../renderer/e2ee/transport-errors';
import type { CryptoRuntime, ServiceAnswer, TransportServices } from '../../renderer/e2ee/transport-services';

export type TransportClass<T> = new (
  runtime: CryptoRuntime,
  userId: string,
  baseUrl: string,
  services: TransportServices,
) => T;

/** What can also be called from another process: the methods that answer later. */
export type Remote<T> = {
  [K in keyof T as T[K] extends (...args: never[]) => Promise<unknown> ? K : never]: T[K];
};

/** A call of the protected store, such as "core.send", or a request, such as "POST /crypto/chats/…/events". */
export type StepWatcher = (step: string) => 'go on' | 'die before' | 'die after';

/** An account's device as scenarios use it, be it played in the test's process or a running application. */
export interface Device {
  readonly userId: string;
  readonly client: TestClient;
  readonly transport: Remote<CryptoTransport>;
  readonly selfGroup: Remote<SelfGroupTransport>;
  /** Decides before every step whether the application ends there. Forgotten at a restart. */
  watch: StepWatcher;
  /** Changes what the service answers, as a lying one would. */
  falsify: (path: string, answer: unknown) => unknown;
  /** Settles when the application was ended by `watch`. What was called before never settles then. */
  readonly death: Promise<void>;
  /** Everything that was under way is lost; what is on the disk stays. */
  restart(): void | Promise<void>;
  /** Ends the watching. Where a start costs little, it is restarted for that, so that only what is on the disk counts. */
  calm(): void | Promise<void>;
  /** The page's objects for other concerns, such as `RecoveryTransport`. */
  open<T>(type: TransportClass<T>): Remote<T>;
  /** An operation of the protected store. */
  run(op: string, input?: ServiceAnswer): Promise<ServiceAnswer>;
}

/** The texts that a device shows; fails when it has not caught up. */
export function textsOf(history: ChatHistory): string[] {
  if (history.pendingMaterial) throw new Error('The history is not up to date');
  return history.filter(({ deletedAt }) => !deletedAt).map(({ textSource }) => textSource);
}

/** Lets another device of the account in without giving it the history. It has not gone on since it asked. */
export async function acceptDevice(trusted: Device, sibling: Device): Promise<void> {
  const { id: deviceId, publicKey } = await sibling.transport.identity();
  const request = {
    id: randomUUID(),
    deviceId,
    publicKey,
    ephemeralPublicKey: randomBytes(65).toString('base64'),
    nonce: randomBytes(32).toString('base64'),
    expiresAt: new Date(Date.now() + 570_000).toISOString(),
  };
  const selfSignature = await sibling.transport.sign(transferText(sibling.userId, request));
  await sibling.transport.request('POST', '/crypto/transfers', { ...request, selfSignature });
  const { version, events } = await trusted.transport.request<DeviceRoster>('GET', '/crypto/devices');
  const previousHash = events.at(-1)!.eventHash;
  const text = rosterEventText(trusted.userId, version + 1, 'add', deviceId, publicKey, previousHash);
  const decision = {
    decision: 'accepted',
    version: 1,
    rosterVersion: version + 1,
    signature: await trusted.transport.sign(text),
  };
  await trusted.transport.request('POST', `/crypto/transfers/${request.id}/decision`, decision, true);
}

/** Lets another device of the account in without giving it the history. */
export async function approveDevice(trusted: Device, sibling: Device): Promise<void> {
  await acceptDevice(trusted, sibling);
  await sibling.transport.registerFirstDevice();
  await sibling.transport.ensureKeyPackage();
}

/** A protected group of accounts; the first one sets it up. */
export async function createGroup([owner, ...others]: readonly [Device, ...Device[]]): Promise<string> {
  const { body } = await owner.client.post('/chats/group', {
    title: 'Поход',
    participantIds: others.map(({ userId }) => userId),
    cryptoMode: 'e2ee_enrolling',
  });
  await owner.transport.resumeEnrollment(body.chatId).catch((error) => {
    // Nobody else has a device yet.
    if (errorText(error) !== enrollmentParticipantWaiting) throw error;
  });
  return body.chatId;
}
