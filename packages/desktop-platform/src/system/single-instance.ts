import { chmodSync, closeSync, fstatSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { Emitter } from '../emitter';
import type { Unsubscribe } from '../platform';
import type { SingleInstance } from './system-services';

const socketName = 'instance.sock';
const takeoverName = 'instance.lock';
/** A takeover lasts milliseconds; an older lock file was left by a process that died meanwhile. */
const takeoverTimeLimit = 5_000;
const answerTimeLimit = 2_000;
/**
 * The end of an application may take over a minute: an update is installed, and a page engine that hangs is given time.
 * A process that keeps the lock for longer is left alone: two would damage the folder.
 */
const requestTimeLimit = 90_000;
const longestMessage = 1 << 20;

type Handover = 'accepted' | 'nobody' | 'silent';

/** The lock is a socket in the user data folder; connecting to it hands over a command line. */
export class SocketInstanceLock implements SingleInstance {
  #events = new Emitter<{ second: (argv: string[], workingDirectory: string) => boolean }>();
  #server: Server | null = null;
  #folder: number | null = null;

  constructor(private readonly folder: () => string) {}

  onSecondInstance(listener: (argv: string[], workingDirectory: string) => boolean): Unsubscribe {
    return this.#events.on('second', listener);
  }

  async request(argv: readonly string[], workingDirectory: string): Promise<boolean> {
    if (this.#server) return true;
    const folder = this.folder();
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#folder = openSync(folder, 'r');
    // Socket paths over 107 bytes are cut without a word; this name of the same folder is always short.
    const address = `/proc/self/fd/${this.#folder}/${socketName}`;
    const message = `${JSON.stringify({ argv, workingDirectory })}\n`;
    const deadline = Date.now() + requestTimeLimit;
    try {
      while (Date.now() < deadline) {
        const handover = await handOver(address, message);
        if (handover === 'accepted') break;
        if (handover === 'nobody' && (await this.#takeOver(folder, address, message))) return true;
        await delay(50);
      }
    } catch (error) {
      this.#closeFolder();
      throw error;
    }
    this.#closeFolder();
    return false;
  }

  async close(): Promise<void> {
    const server = this.#server;
    this.#server = null;
    if (server) await new Promise((resolve) => server.close(resolve));
    this.#closeFolder();
  }

  /** Replaces the socket of a dead process. Only one process at a time may, else it could be a living one's. */
  async #takeOver(folder: string, address: string, message: string): Promise<boolean> {
    const release = lockTakeover(join(folder, takeoverName));
    if (!release) return false;
    try {
      if ((await handOver(address, message)) !== 'nobody') return false;
      rmSync(address, { force: true });
      this.#server = await this.#listen(address);
      return true;
    } finally {
      release();
    }
  }

  #listen(address: string): Promise<Server> {
    return new Promise((resolve, reject) => {
      const server = createServer((socket) => this.#receive(socket));
      server.on('error', reject);
      server.listen(address, () => {
        chmodSync(address, 0o600);
        resolve(server);
      });
    });
  }

  #receive(socket: Socket): void {
    let text = '';
    socket.setEncoding('utf8');
    socket.setTimeout(answerTimeLimit, () => socket.destroy());
    socket.on('error', () => socket.destroy());
    socket.on('data', (chunk: string) => {
      text += chunk;
      if (text.length > longestMessage) socket.destroy();
      if (!text.endsWith('\n')) return;
      const start = parseStart(text);
      text = '';
      if (!start || !this.#server) return void socket.destroy();
      const isRefused = this.#events.emit('second', start.argv, start.workingDirectory).includes(false);
      if (isRefused) socket.destroy();
      else socket.end('ok\n');
    });
  }

  #closeFolder(): void {
    if (this.#folder !== null) closeSync(this.#folder);
    this.#folder = null;
  }
}

function handOver(address: string, message: string): Promise<Handover> {
  return new Promise((resolve) => {
    let outcome: Handover = 'silent';
    const socket = createConnection(address, () => socket.write(message));
    socket.setTimeout(answerTimeLimit, () => socket.destroy());
    socket.on('data', () => {
      outcome = 'accepted';
      socket.end();
    });
    socket.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT' || error.code === 'ECONNREFUSED') outcome = 'nobody';
    });
    socket.on('close', () => resolve(outcome));
  });
}

function parseStart(text: string): { argv: string[]; workingDirectory: string } | null {
  try {
    const { argv, workingDirectory } = JSON.parse(text) as Record<string, unknown>;
    if (!Array.isArray(argv) || !argv.every((item) => typeof item === 'string')) return null;
    return typeof workingDirectory === 'string' ? { argv, workingDirectory } : null;
  } catch {
    return null;
  }
}

/** null while another process takes over. The file stays empty, so that the application starts on a full disk. */
function lockTakeover(path: string): (() => void) | null {
  let file: number;
  try {
    file = openSync(path, 'wx', 0o600);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    const age = Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    if (Math.abs(age) > takeoverTimeLimit) rmSync(path, { force: true });
    return null;
  }
  return () => {
    // On a busy machine another process may have taken it for a leftover, and made its own.
    if (statSync(path, { throwIfNoEntry: false })?.ino === fstatSync(file).ino) rmSync(path, { force: true });
    closeSync(file);
  };
}
