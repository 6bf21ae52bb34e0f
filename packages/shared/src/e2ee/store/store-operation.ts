import type { CryptoRecord } from '../crypto-record';
import type { StoreOp, StoreResult, UncheckedInput } from './store-operations';

/** One request to the MLS core; `state` is the device's opaque state. */
export interface CoreRequest {
  op: string;
  state?: string;
  [field: string]: unknown;
}

export interface CoreReply {
  state?: string;
  /** The core refused the request. */
  error?: string;
  [field: string]: unknown;
}

export type CallCore = (request: CoreRequest) => Promise<CoreReply>;

/** Requests that don't change the core's state. */
export const coreReadOps: readonly string[] = [
  'sign',
  'members',
  'key_package_refs',
  'get_checkpoint',
  'group_status',
];

/** One operation on an account's record that may need the MLS core. */
export interface StoreCall<Op extends StoreOp = StoreOp> {
  readonly userId: string;
  /** The stored record. Never change it in place: a changed record is a new object. */
  readonly record: CryptoRecord;
  readonly input: UncheckedInput<Op>;
  readonly callCore: CallCore;
}

export interface StoreOutcome<Result = object> {
  result: Result;
  /** The record to store before returning the result; absent if nothing has changed. */
  next?: CryptoRecord;
}

export type StoreOperation = (call: StoreCall) => StoreOutcome | Promise<StoreOutcome>;

/** Some of the store's operations, by name. */
export type StoreFamily = {
  readonly [Op in StoreOp]?: (
    call: StoreCall<Op>,
  ) => StoreOutcome<StoreResult<Op>> | Promise<StoreOutcome<StoreResult<Op>>>;
};

/** Runs a request that changes the core's state and must return the named texts; otherwise throws the given error. */
export async function changeCore<Field extends string = never>(
  callCore: CallCore,
  request: CoreRequest,
  failure: string,
  ...fields: Field[]
): Promise<CoreReply & Record<'state' | Field, string>> {
  const reply = await callCore(request);
  const isComplete = ['state', ...fields].every((field) => typeof reply[field] === 'string');
  if (reply.error || !isComplete) throw new Error(failure);
  return reply as CoreReply & Record<'state' | Field, string>;
}

/** The core's own errors are passed on, because the page handles some of them. */
export function requireAccepted(reply: CoreReply): void {
  if (reply.error) throw new Error(`Crypto core: ${reply.error}`);
}

export function withoutState({ state: _, ...answer }: CoreReply): Record<string, unknown> {
  return answer;
}

export const selfChatId = (userId: string) => `self:${userId}`;
