/** How far the service's clock is from this computer's. */
export interface MeetingServerClock {
  readonly offsetMs: number;
  readonly uncertaintyMs: number;
  readonly measuredAtUtc: string;
}

const LONGEST_REQUEST_MS = 10_000;
/** A "Date" header only has whole seconds. */
const HALF_SECOND_MS = 500;

let clock: MeetingServerClock | null = null;

export function recordMeetingServerClock(date: string | null, sent: number, received: number): void {
  const server = Date.parse(date ?? '');
  const duration = received - sent;
  // An answer that can't be used leaves the previous estimate in place instead of clearing it.
  if (!Number.isFinite(server) || duration < 0 || duration > LONGEST_REQUEST_MS) return;
  // Assumes that the answer was stamped midway: 10,000 sent at 1000 and received at 3000 gives
  // 10,000 + 500 - 2000 = 8500, give or take 500 + 1000.
  clock = {
    offsetMs: Math.round(server + HALF_SECOND_MS - (sent + received) / 2),
    uncertaintyMs: Math.ceil(HALF_SECOND_MS + duration / 2),
    measuredAtUtc: new Date(received).toISOString(),
  };
}

export const readMeetingServerClock = (): MeetingServerClock | null => clock;
