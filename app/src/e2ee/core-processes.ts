import { type CoreReply, type CoreRequest, coreReadOps } from '@nadri/shared/e2ee/store/store-operation';
import { CoreStarter, type WaitingCore } from './core-starter';

/** A start takes several times as long as a request, so that this many keep up with an account that catches up. */
const MAX_WAITING = 4;
/** Requests within this time are one burst of work. */
const BURST_MS = 2_000;
/** What a burst has left over ends soon, the last one only when the account isn't used any more. */
const SPARE_LIFETIME_MS = 15_000;
const LAST_LIFETIME_MS = 10 * 60_000;

/** What carries out the requests to the MLS core. */
export type Core = Pick<CoreProcesses, 'prepare' | 'invokeBinary' | 'close'>;

/**
 * Runs the MLS core: a process of its own for each request, since it holds the account's keys in the clear. Processes
 * are started ahead and wait for their one request, as most of the time goes into starting.
 */
export class CoreProcesses {
  readonly #starter: CoreStarter;
  readonly #waiting: WaitingCore[] = [];
  #recentRequests: number[] = [];
  #retirement: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(program: string) {
    this.#starter = new CoreStarter(program);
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
      // Not sooner: starting one would hold up the answer.
      this.#startWaiting(Math.min(this.#recentRequests.length, MAX_WAITING));
    }
  };

  /** Ends the processes that wait; a request under way is still completed. */
  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#retirement);
    this.#retire(0);
  }

  #start(): WaitingCore {
    const core = this.#starter.start(() => {
      const index = this.#waiting.indexOf(core);
      if (index >= 0) this.#waiting.splice(index, 1);
    });
    return core;
  }

  #startWaiting(count: number): void {
    if (this.#isClosed) return;
    try {
      while (this.#waiting.length < count) this.#waiting.push(this.#start());
    } catch {
      // The request that needs one will start its own, or fail with the reason.
    }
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
    if (!remaining) this.#starter.close();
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
