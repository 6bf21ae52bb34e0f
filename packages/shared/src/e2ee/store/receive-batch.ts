import { isPlainRecord } from '../../values';
import type { StoreCall, StoreOutcome } from './store-operation';

const MAX_EVENTS = 16;

/**
 * Receives several events of one chat with a single write of the record. Each event is applied to the result of the one
 * before, and if one is refused, all are.
 */
export async function receiveBatch(
  call: StoreCall,
  receive: (step: Pick<StoreCall, 'record' | 'input'>) => Promise<StoreOutcome>,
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
  for (const input of events) {
    const { result, next } = await receive({ record, input });
    payloads.push((result as { payload: unknown }).payload);
    record = next ?? record;
  }
  return { result: { payloads }, next: record };
}
