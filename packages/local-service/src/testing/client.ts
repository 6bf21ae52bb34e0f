import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { io, type Socket } from 'socket.io-client';
import { type LocalService, type LocalServiceOptions, startLocalService } from '../index';

/** How long an event may take on a busy machine. */
const LONGEST_WAIT = 60_000;

export const PASSWORD = 'correct horse battery';

/** A service on a free port and in a folder of its own. */
export async function startTestService(options: Partial<LocalServiceOptions> = {}): Promise<LocalService> {
  // Benchmarks and storms are run by hand; without this the service would not offer its faults.
  process.env['NODE_ENV'] ??= 'test';
  const dataFolder = options.dataFolder ?? mkdtempSync(join(tmpdir(), 'nadri-service-'));
  // Tests register more than a thousand people, which real password checks would hold up.
  const defaults = { port: 0, faults: true, passwordCost: 2 };
  const running = await startLocalService({ ...defaults, ...options, dataFolder });
  // Nothing here has to survive a power failure, and waiting for the disk takes up to a third of a test's time.
  running.service.database.run('PRAGMA synchronous = OFF');
  const close = running.close;
  return {
    ...running,
    close: async () => {
      await close();
      if (!options.dataFolder) rmSync(dataFolder, { recursive: true, force: true });
    },
  };
}

/**
 * Refuses everybody at the address of a closed service, whose port the system would give to another program. Returns a
 * function that frees the port and returns it.
 */
export async function keepPort(origin: string): Promise<() => Promise<number>> {
  const port = Number(new URL(origin).port);
  const server = createServer((socket) => socket.destroy()).listen(port, '127.0.0.1');
  await once(server, 'listening');
  return async () => {
    server.close();
    await once(server, 'close');
    return port;
  };
}

export interface Answer {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: answers are checked member by member
  body: any;
  headers: Headers;
}

/** A client that uses the service as the application does: over HTTP and a socket. */
export class TestClient {
  accessToken = '';
  refreshToken = '';
  id = '';
  readonly received: { event: string; payload: Record<string, unknown> }[] = [];
  #socket: Socket | null = null;

  constructor(
    readonly origin: string,
    readonly email = `${randomUUID()}@nadri.example`,
  ) {}

  static async register(origin: string, name = 'Анна', email?: string): Promise<TestClient> {
    const client = new TestClient(origin, email);
    const answer = await client.post('/auth/register', {
      email: client.email,
      password: PASSWORD,
      name,
      legalDocumentCodes: ['terms', 'personal-data-consent'],
    });
    client.useTokens(answer);
    return client;
  }

  async login(): Promise<this> {
    this.useTokens(await this.post('/auth/login', { email: this.email, password: PASSWORD }));
    return this;
  }

  useTokens({ status, body }: Answer): void {
    if (status !== 200) throw new Error(`Sign-in failed: ${status} ${JSON.stringify(body)}`);
    this.accessToken = body.accessToken;
    this.refreshToken = body.refreshToken;
    this.id = JSON.parse(Buffer.from(body.accessToken.split('.')[1], 'base64url').toString()).sub;
  }

  get(path: string, headers: Record<string, string> = {}): Promise<Answer> {
    return this.request('GET', path, undefined, headers);
  }
  post(path: string, body?: unknown, headers: Record<string, string> = {}): Promise<Answer> {
    return this.request('POST', path, body, headers);
  }
  put(path: string, body?: unknown): Promise<Answer> {
    return this.request('PUT', path, body);
  }
  patch(path: string, body?: unknown): Promise<Answer> {
    return this.request('PATCH', path, body);
  }
  delete(path: string, body?: unknown): Promise<Answer> {
    return this.request('DELETE', path, body);
  }

  async request(
    method: string,
    path: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Answer> {
    const isRaw = body instanceof FormData || body instanceof Uint8Array;
    const response = await fetch(this.origin + path, {
      method,
      headers: {
        ...(this.accessToken ? { Authorization: `Bearer ${this.accessToken}` } : {}),
        ...(method === 'GET' || isRaw ? {} : { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body:
        body === undefined
          ? null
          : isRaw
            ? (body as FormData | Uint8Array<ArrayBuffer>)
            : JSON.stringify(body),
    });
    const bytes = Buffer.from(await response.arrayBuffer());
    const isJson = response.headers.get('content-type')?.startsWith('application/json');
    return {
      status: response.status,
      headers: response.headers,
      body: isJson ? JSON.parse(bytes.toString()) : bytes,
    };
  }

  /** Connects and waits for the "realtime:ready" event. */
  async connect(): Promise<this> {
    this.open();
    await this.next('realtime:ready');
    return this;
  }

  open(): void {
    const socket = io(`${this.origin}/ws`, {
      auth: (give) => give({ token: this.accessToken }),
      transports: ['websocket'],
      reconnectionDelay: 20,
      forceNew: true,
    });
    this.#socket = socket;
    socket.onAny((event, payload) => this.received.push({ event, payload }));
  }

  get socket(): Socket {
    if (!this.#socket) throw new Error('Not connected');
    return this.#socket;
  }

  emit(event: string, payload?: unknown): void {
    this.socket.emit(event, payload);
  }

  ask(event: string): Promise<unknown> {
    return this.socket.timeout(LONGEST_WAIT).emitWithAck(event, null);
  }

  /** Returns the first event of that name, waiting for it if necessary. */
  async next(event: string, fits: (payload: Record<string, unknown>) => boolean = () => true) {
    const deadline = Date.now() + LONGEST_WAIT;
    for (;;) {
      const index = this.received.findIndex((one) => one.event === event && fits(one.payload ?? {}));
      if (index >= 0) return this.received.splice(index, 1)[0]?.payload ?? {};
      if (Date.now() > deadline) throw new Error(`"${event}" did not arrive`);
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
  }

  /** The number of such events so far. Waits until everything already sent has arrived. */
  async count(event: string): Promise<number> {
    this.emit('ping');
    await this.next('pong');
    return this.received.filter((one) => one.event === event).length;
  }

  disconnect(): void {
    this.#socket?.disconnect();
    this.#socket = null;
  }
}
