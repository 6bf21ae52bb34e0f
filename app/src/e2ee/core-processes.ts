import { type CoreReply, type CoreRequest, coreReadOps } from '@nadri/shared/e2ee/store/store-operation';
import { CoreNursery, type WaitingCore } from './core-nursery';

/** A start takes several times as long as a request, so that this many keep up with an account that catches up. */
const MAX_WAITING = 6;
/** A nursery that is starting a process can't pass on answers; in a burst others do that meanwhile. */
const NURSERIES = 3;
/** Requests within this time are one burst of work. */
const BURST_MS = 2_000;
/** What a burst has left over ends soon, the last one only when the account isn't used any more. */
const SPARE_LIFETIME_MS = 15_000;
const LAST_LIFETIME_MS = 10 * 60_000;

/**
 * Runs the MLS core: a process of its own for each request, since it holds the account's keys in the clear. Processes
 * are started ahead and wait for their one request, as most of the time goes into starting.
 */
export class CoreProcesses {
  readonly #nurseries: CoreNursery[];
  readonly #waiting: WaitingCore[] = [];
  #recentRequests: number[] = [];
  #retirement: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(program: string) {
    this.#nurseries = Array.from({ length: NURSERIES }, () => new CoreNursery(program));
  }

  /** Has a process waiting by the time that the record is read. */
  prepare(): void {
    if (!this.#waiting.length) this.#startWaiting(1);
  }

  /** Whether the core has refused the request is for the caller to see. */
  invokeBinary = async (request: CoreRequest): Promise<CoreReply> => {
    const readOnly = coreReadOps.includes(request.op) || undefined;
    const text = JSON.stringify({ ...request, readOnly });
    const core = this.#waiting.shift() ?? this.#start();
    const now = performance.now();
    this.#recentRequests = [...this.#recentRequests.filter((time) => time > now - BURST_MS), now];
    try {
      return parseReply(await core.exchange(text));
    } finally {
      this.#startWaiting(Math.min(this.#recentRequests.length, MAX_WAITING));
    }
  };

  /** Ends the processes that wait; a request under way is still answered. */
  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#retirement);
    this.#retire(0);
  }

  #start(): WaitingCore {
    // The one that has just answered has the fewest, and its others are the last in the row.
    const nursery = this.#nurseries.reduce((least, other) => (other.size < least.size ? other : least));
    const core = nursery.start(() => {
      const index = this.#waiting.indexOf(core);
      if (index >= 0) this.#waiting.splice(index, 1);
    });
    return core;
  }

  #startWaiting(count: number): void {
    if (this.#isClosed) return;
    while (this.#waiting.length < count) this.#waiting.push(this.#start());
    this.#scheduleRetirement();
  }

  #scheduleRetirement(): void {
    clearTimeout(this.#retirement);
    if (!this.#waiting.length) return;
    const isLast = this.#waiting.length === 1;
    this.#retirement = setTimeout(
      () => {
        this.#retire(isLast ? 0 : 1);
        this.#scheduleRetirement();
      },
      isLast ? LAST_LIFETIME_MS : SPARE_LIFETIME_MS,
    );
    this.#retirement.unref();
  }

  #retire(remaining: number): void {
    for (const core of this.#waiting.splice(remaining)) core.kill();
    for (const nursery of this.#nurseries) {
      if (!this.#waiting.some((core) => core.nursery === nursery)) nursery.close();
    }
  }
}

function parseReply(output: Uint8Array): CoreReply {
  try {
    // Decoded as a whole: a letter may lie in two chunks.
    return JSON.parse(Buffer.from(output.buffer, output.byteOffset, output.length).toString('utf8'));
  } catch {
    throw new Error('Crypto core returned invalid response');
  }
}
