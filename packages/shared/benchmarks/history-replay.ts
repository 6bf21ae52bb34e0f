// Prints how long histories take to derive. Run with: npx tsx packages/shared/benchmarks/history-replay.ts
import {
  type ApplicationEvent,
  deriveHistory,
  type HistoryRecord,
  recordApplications,
} from '../src/e2ee/message-actions';

const CHAT_SIZES = [1_000, 10_000, 50_000];
const FURTHER_EVENTS = 200;

/**
 * Pads the number to twelve digits, so id(1) ends in 000000000001 and has the shape of a UUID.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const chatId = id(1);
const sender = id(2);

/** Two thirds new messages, the rest edits and reactions of earlier ones. */
function makeEvent(sequence: number): ApplicationEvent {
  // Used when the sequence is a multiple of three: 3 gives 1 and 6 gives 4, which are always new
  // messages.
  const target = sequence - (sequence % 3) - 2;
  const own = {
    contentVersion: 1,
    clientEventId: id(sequence + 1000),
    messageId: `m${sequence}`,
    chatId,
    senderUserId: sender,
  };
  const text = { textSource: `Сообщение номер ${sequence}`, contentFormat: 'plain' as const };
  const isMessage = sequence % 3 !== 0 || target < 1;
  const acted = { ...own, targetMessageId: `m${target}`, targetSequence: target };
  // Odd multiples of three, such as 3 and 9, become edits; even ones, such as 6 and 12, become
  // reactions.
  const payload = isMessage
    ? { ...own, ...text, kind: 'message' }
    : sequence % 2
      ? { ...acted, ...text, kind: 'edit' }
      : { ...acted, kind: 'reaction', emoji: '👍', operation: 'toggle' as const };
  return {
    payload,
    senderDeviceId: id(3),
    senderUserId: sender,
    sequence,
    createdAt: '2026-01-01T00:00:00.000Z',
  };
}

const milliseconds = (work: () => void) => {
  const start = performance.now();
  work();
  return performance.now() - start;
};

for (const size of CHAT_SIZES) {
  const events = Array.from({ length: size }, (_, index) => makeEvent(index + 1));
  const whole = milliseconds(() => deriveHistory(chatId, [], events));
  const record: HistoryRecord = {};
  // Fills the record outside the measurement, so that the next step times single events on a chat
  // of full size.
  recordApplications(record, chatId, events);
  const further = Array.from({ length: FURTHER_EVENTS }, (_, index) =>
    milliseconds(() => recordApplications(record, chatId, [makeEvent(size + index + 1)])),
  ).sort((first, second) => first - second);
  // With 200 sorted times this is the upper of the two middle ones, and the last is the worst.
  const median = further[FURTHER_EVENTS / 2] ?? 0;
  console.log(
    `${size} events: whole replay ${whole.toFixed(1)} ms; one further event ${median.toFixed(3)} ms (median), ${further.at(-1)?.toFixed(3)} ms (worst)`,
  );
}
