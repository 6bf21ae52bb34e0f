import { isPlainRecord } from '../../values';
import {
  type CallCore,
  type CoreReply,
  requireAccepted,
  type StoreCall,
  type StoreOutcome,
} from './store-operation';

const MAX_EVENTS = 16;

/**
 * Receives several events of one chat with a single write of the record, and few requests to the core, each of which is a
 * process of its own on a computer. Each event is applied to the result of the one before, and if one is refused, all are.
 */
export async function receiveBatch(
  call: StoreCall,
  receive: (step: Pick<StoreCall, 'record' | 'input' | 'callCore'>) => Promise<StoreOutcome>,
): Promise<StoreOutcome> {
  const { chatId, events } = call.input;
  const isValid =
    Array.isArray(events) &&
    events.length >= 1 &&
    events.length <= MAX_EVENTS &&
    typeof chatId === 'string' &&
    !chatId.startsWith('self:') &&
    events.every((event) => isPlainRecord(event) && event.chatId === chatId);
  if (!isValid) throw new Error('Invalid receive batch');

  let { record } = call;
  const payloads: unknown[] = [];
  while (payloads.length < events.length) {
    const rest = events.slice(payloads.length);
    const { opened, state } = await openSome(call.callCore, record.state, chatId, rest);
    for (const [index, reply] of opened.entries()) {
      // It is opened already, and only has to be checked.
      const callCore: CallCore = async () => ({ ...reply, state });
      const { result, next } = await receive({ record, input: rest[index]!, callCore });
      payloads.push((result as { payload: unknown }).payload);
      record = next ?? record;
    }
  }
  return { result: { payloads }, next: record };
}

async function openSome(
  callCore: CallCore,
  state: string,
  chatId: string,
  events: Record<string, unknown>[],
) {
  const encrypted = events.map(({ bytes, sequence, expectedEpoch, skipInvalid }) => ({
    chatId,
    bytes,
    sequence,
    expectedEpoch,
    skipInvalid,
  }));
  const reply = await callCore({ op: 'receive_some', state, chatId, events: encrypted });
  requireAccepted(reply);
  const { opened } = reply;
  if (!Array.isArray(opened) || !opened.length) throw new Error('Crypto core omitted messages');
  return { opened: opened as CoreReply[], state: reply.state };
}
