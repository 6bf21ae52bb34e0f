/*
 * Runs a Socket.IO server on a free local port and records what clients do, for tests of realtime
 * code. A test reads `connections`, `received` and `tokens`, and steers the server through
 * `respond`, `refusedTokens` and `blockWebSockets`. The handlers are installed once in the
 * constructor but look these members up at each event, so a test may change them while clients are
 * connected.
 */
import { importNode } from './import-node';

export interface ServerSocket {
  readonly handshake: { auth: { token: string } };
  on(event: string, listener: (...args: never[]) => void): void;
  onAny(listener: (event: string, ...args: unknown[]) => void): void;
  emit(event: string, ...args: unknown[]): void;
  disconnect(): void;
  readonly conn: { close(): void };
}

interface Namespace {
  on(event: 'connection', listener: (socket: ServerSocket) => void): void;
  use(middleware: (socket: ServerSocket, next: (error?: Error) => void) => void): void;
}

interface RawConnection {
  readonly destroyed: boolean;
  end(text: string): void;
  destroy(): void;
  on(event: 'end', listener: () => void): this;
  resume(): void;
}

interface SocketServer {
  of(path: string): Namespace;
  listen(port: number): void;
  close(): Promise<void>;
  readonly httpServer: {
    address(): { port: number };
    removeAllListeners(event: 'upgrade'): void;
    on(event: 'upgrade', listener: (request: unknown, connection: RawConnection) => void): void;
  };
}

/** A realtime service that keeps every connection and everything it is told. */
export class SocketService {
  readonly connections: ServerSocket[] = [];
  /**
   * One entry per event, its name first: a client's `emit('join', 'c1')` adds `['join', 'c1']`.
   */
  readonly received: unknown[][] = [];
  /** Answers the events of every connection. */
  respond: (socket: ServerSocket, event: string, ...args: never[]) => void = () => {};
  /** Tokens whose handshake is refused. */
  readonly refusedTokens = new Set<string>();
  /** WebSockets that wait for a response in vain, and those that did. */
  readonly unanswered: RawConnection[] = [];

  private constructor(private readonly server: SocketServer) {
    const namespace = server.of('/ws');
    // Middleware runs before `connection`, so a refused socket appears neither in `connections`
    // nor in `tokens`.
    namespace.use((socket, next) => {
      next(this.refusedTokens.has(socket.handshake.auth.token) ? new Error('refused') : undefined);
    });
    namespace.on('connection', (socket) => {
      this.connections.push(socket);
      socket.onAny((event, ...args) => {
        // Recorded before the answer, so `respond` already finds the event in `received`.
        this.received.push([event, ...args]);
        this.respond(socket, event, ...(args as never[]));
      });
    });
  }

  static async start(): Promise<SocketService> {
    const { Server } = await importNode<{ Server: new () => SocketServer }>('socket.io');
    const server = new Server();
    server.listen(0);
    // No `await` stands between `listen` and the constructor, so the handlers are in place before
    // a client can be accepted.
    return new SocketService(server);
  }

  get url(): string {
    return `http://127.0.0.1:${this.server.httpServer.address().port}/ws`;
  }

  /**
   * One token per accepted connection, oldest first; a client that reconnects with the same token
   * is listed twice.
   */
  get tokens(): string[] {
    return this.connections.map((socket) => socket.handshake.auth.token);
  }

  /** As a network that lets no WebSocket through, and says so or not. */
  blockWebSockets(isRefused: boolean): void {
    const { httpServer } = this.server;
    // Without this Socket.IO's own handler would still complete the upgrade. Ordinary HTTP
    // requests are untouched, so long polling keeps working, and so do WebSockets that are already
    // open.
    httpServer.removeAllListeners('upgrade');
    // A held connection stays in `unanswered` after its client leaves; its `destroyed` flag then
    // tells the two cases apart. `resume` is needed because `end` is not emitted until the
    // incoming data are read.
    httpServer.on('upgrade', (_, connection) => {
      if (isRefused) connection.end('HTTP/1.1 403 Forbidden\r\n\r\n');
      else this.unanswered.push(connection);
      // Otherwise nobody notices that the client has gone.
      connection.on('end', () => connection.destroy()).resume();
    });
  }

  close(): Promise<void> {
    // An HTTP server finishes closing only when its connections have ended, so the held ones would
    // keep `close` waiting.
    for (const connection of this.unanswered) connection.destroy();
    return this.server.close();
  }
}
