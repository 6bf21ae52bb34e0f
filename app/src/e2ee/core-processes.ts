import { type ChildProcess, spawn } from 'node:child_process';
import { type CoreReply, type CoreRequest, coreReadOps } from '@nadri/shared/e2ee/store/store-operation';

const MAX_REPLY_BYTES = 16 * 1024 * 1024;
/** A start takes several times as long as a request, so that this many keep up with an account that catches up. */
const MAX_WAITING = 4;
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
  readonly #waiting: ChildProcess[] = [];
  #recentRequests: number[] = [];
  #retirement: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(private readonly program: string) {}

  /** Has a process waiting by the time that the record is read. */
  prepare(): void {
    if (!this.#waiting.length) this.#startWaiting(1);
  }

  /** Whether the core has refused the request is for the caller to see. */
  invokeBinary = async (request: CoreRequest): Promise<CoreReply> => {
    const core = this.#waiting.shift() ?? this.#start();
    const now = performance.now();
    this.#recentRequests = [...this.#recentRequests.filter((time) => time > now - BURST_MS), now];
    const readOnly = coreReadOps.includes(request.op) || undefined;
    try {
      return await exchange(core, JSON.stringify({ ...request, readOnly }));
    } finally {
      // Starting a process holds this one up: better while the caller waits for the disk than for the core.
      setImmediate(() => this.#startWaiting(Math.min(this.#recentRequests.length, MAX_WAITING)));
    }
  };

  /** Ends the processes that wait; a request under way is still answered. */
  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#retirement);
    this.#retire(0);
  }

  /** When the system has no more files to give, the process comes without pipes and reports an error soon after. */
  #start(): ChildProcess {
    const core = spawn(this.program, [], { stdio: 'pipe', windowsHide: true });
    // Read or not, it must not fill the pipe.
    core.stderr?.resume();
    // It may end without having read the whole request; its exit code tells.
    core.stdin?.on('error', () => {});
    return core;
  }

  #startWaiting(count: number): void {
    if (this.#isClosed) return;
    while (this.#waiting.length < count) {
      let core: ChildProcess;
      try {
        core = this.#start();
      } catch {
        // The request that needs it will start its own, or tell why it can't.
        break;
      }
      const forget = () => {
        const index = this.#waiting.indexOf(core);
        if (index >= 0) this.#waiting.splice(index, 1);
      };
      core.on('error', forget).on('exit', forget);
      this.#waiting.push(core);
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
  }
}

function exchange(core: ChildProcess, request: string): Promise<CoreReply> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    core.stdout?.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= MAX_REPLY_BYTES) {
        chunks.push(chunk);
        return;
      }
      chunks.length = 0;
      core.kill('SIGKILL');
    });
    core.on('error', reject);
    core.on('close', (code) => {
      if (code !== 0 || size > MAX_REPLY_BYTES) {
        reject(new Error('Crypto core failed'));
        return;
      }
      try {
        // Decoded as a whole: a letter may lie in two chunks.
        resolve(JSON.parse(Buffer.concat(chunks).toString('utf8')));
      } catch {
        reject(new Error('Crypto core returned invalid response'));
      }
    });
    core.stdin?.end(request);
  });
}
