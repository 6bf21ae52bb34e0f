/*
 * Collects timed events as JSON texts and puts them together into one JSON document on request.
 * Old entries make way for new ones once a limit is reached, and the document tells how many were
 * lost. Identifying the room adds pseudonyms and a server clock; finishing closes the journal to
 * further changes, while snapshots remain possible.
 */
import { clientObservation } from '../../core/client-observation';
import { readMeetingServerClock } from '../meeting-server-clock';

/**
 * One video sampled every 5 seconds makes 720 samples an hour, so this lasts about two hours; more
 * videos shorten it.
 */
const MOST_ENTRIES = 1440;
const MOST_CHARACTERS = 2 * 1024 * 1024;
export const SAMPLE_INTERVAL_MS = 5_000;

interface JournalEntry {
  readonly elapsedMs: number;
  readonly utc: string;
  readonly event: string;
}

const utcText = (milliseconds: number) => new Date(milliseconds).toISOString();

/** 32 hexadecimal digits that say nothing about the value, but are the same for the same value in the same room. */
export async function pseudonymizeDiagnosticsId(room: string, value: string): Promise<string> {
  const text = new TextEncoder().encode(`nadri-diagnostics-v1:${room}:${value}`);
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', text));
  // Half of the 32 digest bytes are kept, two digits each. The padding turns 7 into "07", which
  // keeps the length fixed.
  return Array.from(digest.subarray(0, 16), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** What happened to the videos of one meeting, within a fixed size. */
export class DiagnosticsJournal {
  /**
   * The wall clock is read once and later times are added from the monotonic clock, so a change of
   * the system time does not disturb their order.
   */
  private readonly startedAt = Date.now();
  private readonly start = performance.now();
  private readonly session = crypto.randomUUID();
  private readonly client = clientObservation();
  /** As JSON, because its length counts towards the limit. */
  private readonly entries: string[] = [];
  private length = 0;
  private dropped = 0;
  private endedAt: number | null = null;
  private place: { readonly room: string; readonly participant: string } | null = null;
  /** Taken once, so that all times are on the same clock. */
  private clock: ReturnType<typeof readMeetingServerClock> = null;

  get isFinished(): boolean {
    return this.endedAt !== null;
  }

  get isIdentified(): boolean {
    return this.place !== null;
  }

  async identify(room: string, identity: string): Promise<void> {
    const [ofRoom, participant] = await Promise.all(
      ['room', identity].map((value) => pseudonymizeDiagnosticsId(room, value)),
    );
    // The journal may have finished during the hashing; its content must then stay as it is.
    if (this.isFinished) return;
    this.place = { room: ofRoom!, participant: participant! };
    this.clock = readMeetingServerClock();
  }

  append(event: string, fields: object = {}): void {
    if (this.isFinished) return;
    const elapsedMs = Math.round(performance.now() - this.start);
    const text = JSON.stringify({ elapsedMs, utc: utcText(this.startedAt + elapsedMs), event, ...fields });
    // An entry that could never fit is dropped by itself. Otherwise the loop below would empty the
    // journal for it and then fail on an empty list.
    if (text.length > MOST_CHARACTERS) {
      this.dropped += 1;
      return;
    }
    while (this.entries.length >= MOST_ENTRIES || this.length + text.length > MOST_CHARACTERS) {
      this.length -= this.entries.shift()!.length;
      this.dropped += 1;
    }
    this.entries.push(text);
    this.length += text.length;
  }

  finish(): void {
    // Has to come before the end is set, since append ignores a finished journal. A second call
    // changes nothing.
    this.append('finished');
    this.endedAt ??= Date.now();
  }

  readonly snapshot = (): string => {
    const { startedAt, endedAt, clock } = this;
    const offset = clock?.offsetMs ?? 0;
    return JSON.stringify({
      schemaVersion: 1,
      session: this.session,
      startedAtUtc: utcText(startedAt),
      timeBasis: clock ? 'http-date-estimate' : 'local-clock-unverified',
      sampleIntervalMs: SAMPLE_INTERVAL_MS,
      client: this.client,
      droppedEntries: this.dropped,
      entries: this.entries.map((text) => {
        const entry: JournalEntry = JSON.parse(text);
        // Computed again because entries written before the clock was known lack its offset. With
        // a start at 12:00:00, 5000 ms elapsed and an offset of 1500 ms, the entry gets
        // 12:00:06.5. The start and end times of the journal stay on the local clock.
        return { ...entry, utc: utcText(startedAt + entry.elapsedMs + offset) };
      }),
      ...this.place,
      ...(clock && { clock }),
      ...(endedAt !== null && { endedAtUtc: utcText(endedAt) }),
    });
  };
}
