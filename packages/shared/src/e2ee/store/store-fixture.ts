/*
 * Runs store operations against an in-memory account record, without a real MLS core or storage.
 * `run` hands the frozen record and the fake core to `runRecordOperation`, then keeps the returned
 * `next` as the record for the following call. State therefore carries over between runs of one
 * `TestStore`, and runs must be awaited one by one.
 */
import { randomUUID } from 'node:crypto';
import type { CryptoRecord } from '../crypto-record';
import type { ApplicationPayload } from '../message-actions';
import { workingCopy } from './record-copy';
import { runRecordOperation } from './record-operations';
import type { CoreReply, CoreRequest } from './store-operation';

export const userId = '00000000-0000-4000-8000-000000000001';
export const chatId = '00000000-0000-4000-8000-000000000002';

type Fields = Record<string, unknown>;

/** An account's record with a core that logs its calls in its state; messages are "encrypted" as JSON. */
export class TestStore {
  record: CryptoRecord = { id: randomUUID(), publicKey: 'key', state: 'new' };
  readonly requests: CoreRequest[] = [];
  /** Replaced results of the core, by operation. */
  replies: Record<string, CoreReply> = {};
  writes = 0;

  callCore = async (request: CoreRequest): Promise<CoreReply> => {
    this.requests.push(request);
    const { op, state, payload, bytes } = request;
    const reply = this.replies[op];
    // A replacement is returned whole, with no default fields merged in; the request is already
    // logged.
    if (reply) return reply;
    // The state grows with each call: `new` followed by `sign` gives `new>sign`.
    return {
      state: `${state ?? ''}>${op}`,
      publicKey: `key of ${op}`,
      signature: `${op} ${bytes}`,
      bytes: JSON.stringify(payload),
      commit: 'commit',
      keyPackage: 'package',
      part: `group of ${state}`,
    };
  };

  // biome-ignore lint/suspicious/noExplicitAny: the results differ from operation to operation
  async run(op: string, input: Fields = {}): Promise<any> {
    const call = {
      userId,
      record: deepFreeze(this.record),
      input,
      callCore: this.callCore,
      openRecord: () => workingCopy(this.record),
      storage: { put: missing, get: missing, remove: missing },
    };
    const { result, next } = await runRecordOperation(op, call);
    // An operation that throws never gets here, so the record and `writes` stay as they were.
    if (next) {
      this.record = next;
      this.writes += 1;
    }
    return result;
  }
}

/**
 * Rejects instead of throwing, as an asynchronous storage would.
 */
const missing = () => Promise.reject(new Error('No storage'));

/** Changing a stored record in place throws. */
function deepFreeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) deepFreeze(member);
  return Object.freeze(value);
}

/**
 * `fields` comes last, so it can override any default, including the random ids.
 */
export const message = (textSource = 'Привет', fields: Fields = {}): ApplicationPayload => ({
  contentVersion: 1,
  kind: 'message',
  clientEventId: randomUUID(),
  messageId: randomUUID(),
  chatId,
  senderUserId: userId,
  textSource,
  contentFormat: 'plain',
  ...fields,
});
