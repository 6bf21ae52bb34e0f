import { type ChildProcess, spawn } from 'node:child_process';

const MAX_REPLY_BYTES = 16 * 1024 * 1024;

/** How a process has ended: its whole output, or why there is none. */
interface Ending {
  id: number;
  output?: Uint8Array;
  error?: string;
}

/** A process that waits for its one request. */
export interface WaitingCore {
  /** Resolves with the output of the process after its successful end. */
  exchange(request: string): Promise<Uint8Array>;
  kill(): void;
}

/** Runs as a program of its own; each message is about the process with that id. */
const starterProgram = `
const { spawn } = require('node:child_process');
const cores = new Map();
function start(id, program) {
  const chunks = [];
  let size = 0;
  const end = (ending) => {
    if (cores.delete(id) && process.connected) process.send({ id, ...ending });
  };
  let core;
  try {
    core = spawn(program, [], { stdio: 'pipe', windowsHide: true });
  } catch (error) {
    cores.set(id, undefined);
    return end({ error: error.message });
  }
  cores.set(id, core);
  core.on('error', (error) => end({ error: error.message }));
  core.on('close', (code) => {
    const isWhole = code === 0 && size <= ${MAX_REPLY_BYTES};
    end(isWhole ? { output: Buffer.concat(chunks) } : { error: 'Crypto core failed' });
  });
  // When the system has no more files to give, it comes without pipes and reports an error soon after.
  // Read or not, this must not fill the pipe.
  core.stderr?.resume();
  // It may end without having read the whole request; its exit code says so.
  core.stdin?.on('error', () => {});
  core.stdout?.on('data', (chunk) => {
    size += chunk.length;
    if (size <= ${MAX_REPLY_BYTES}) return chunks.push(chunk);
    chunks.length = 0;
    core.kill('SIGKILL');
  });
}
function kill(core) {
  // One that could not start has no id, and killing it would kill everybody in the group.
  if (core?.pid) core.kill();
}
process.on('message', ({ id, program, request }) => {
  if (program) start(id, program);
  else if (request !== undefined) cores.get(id)?.stdin?.end(request);
  else kill(cores.get(id));
});
process.on('disconnect', () => {
  for (const core of cores.values()) kill(core);
  process.exit();
});
`;

/**
 * Starts processes from a small process of its own. Each start stops the process that starts for a while, and makes
 * all of its memory slow to write to afterwards: felt by every window if it were the host.
 */
export class CoreStarter {
  #process: ChildProcess | undefined;
  #isClosing = false;
  #lastId = 0;
  readonly #endings = new Map<number, (ending: Omit<Ending, 'id'>) => void>();

  constructor(private readonly program: string) {}

  /** `onEnd` is called when the process has ended, whether it has been asked or not. */
  start(onEnd: () => void): WaitingCore {
    this.#isClosing = false;
    const starter = this.#open();
    const id = ++this.#lastId;
    const ended = new Promise<Omit<Ending, 'id'>>((resolve) => {
      this.#endings.set(id, (ending) => {
        resolve(ending);
        onEnd();
      });
    });
    send(starter, { id, program: this.program });
    return {
      exchange: async (request) => {
        send(starter, { id, request });
        const { output, error } = await ended;
        if (!output) throw new Error(error);
        return output;
      },
      kill: () => send(starter, { id }),
    };
  }

  /** Ends the small process as soon as nothing that it has started is left; the next start opens it again. */
  close(): void {
    this.#isClosing = this.#endings.size > 0;
    if (this.#isClosing) return;
    if (this.#process?.connected) this.#process.disconnect();
    this.#process = undefined;
  }

  #open(): ChildProcess {
    if (this.#process) return this.#process;
    // Certificates of one's own are read at each start, which doubles its time; the core never speaks with anybody.
    const { NODE_OPTIONS: _, NODE_EXTRA_CA_CERTS: __, ...environment } = process.env;
    const starter = spawn(process.execPath, ['-e', starterProgram], {
      env: environment,
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      serialization: 'advanced',
      windowsHide: true,
    });
    starter.on('message', ({ id, ...ending }: Ending) => this.#end(id, ending));
    const fail = (error: string) => {
      if (this.#process !== starter) return;
      this.#process = undefined;
      for (const id of [...this.#endings.keys()]) this.#end(id, { error });
    };
    starter.on('error', ({ message }) => fail(message));
    starter.on('exit', () => fail('Crypto core failed'));
    this.#process = starter;
    return starter;
  }

  #end(id: number, ending: Omit<Ending, 'id'>): void {
    const end = this.#endings.get(id);
    this.#endings.delete(id);
    if (this.#isClosing) this.close();
    end?.(ending);
  }
}

/** When it can't be sent any more, the end of the small process rejects all requests that wait. */
function send(starter: ChildProcess, message: object): void {
  if (starter.connected) starter.send(message, () => {});
}
