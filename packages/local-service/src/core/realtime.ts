import type { Server as HttpServer } from 'node:http';
import { isPlainRecord } from '@nadri/shared/values';
import { type Namespace, Server, type Socket } from 'socket.io';
import type { CorsRules } from './cors';
import type { Database } from './database';
import type { Caller, Sessions } from './sessions';

export interface Connection extends Caller {
  readonly id: string;
  emit(event: string, payload?: unknown): void;
}

type Payload = Record<string, unknown>;
type Acknowledge = (answer: unknown) => void;
type Handler = (connection: Connection, payload: Payload, acknowledge: Acknowledge) => void;

/**
 * The socket side: one connection per page, in the rooms of its user and its session. Events sent inside a transaction
 * are delivered after its commit, in order.
 */
export class Realtime {
  readonly #server: Server;
  readonly #namespace: Namespace;
  readonly #connections = new Map<string, Connection>();
  readonly #handlers = new Map<string, Handler>();
  readonly #connected: ((connection: Connection) => void)[] = [];
  readonly #disconnected: ((connection: Connection) => void)[] = [];

  constructor(
    http: HttpServer,
    cors: CorsRules,
    private readonly database: Database,
    private readonly sessions: Sessions,
  ) {
    this.#server = new Server(http, { cors, serveClient: false });
    this.#namespace = this.#server.of('/ws');
    this.#namespace.on('connection', (socket) => this.#accept(socket));
  }

  /** One handler per client event. A payload that is not an object is replaced by an empty one. */
  on(event: string, handler: Handler): void {
    if (this.#handlers.has(event)) throw new Error(`"${event}" is handled already`);
    this.#handlers.set(event, handler);
  }

  /** Runs after the connection has received "realtime:ready". */
  onConnected(listener: (connection: Connection) => void): void {
    this.#connected.push(listener);
  }

  onDisconnected(listener: (connection: Connection) => void): void {
    this.#disconnected.push(listener);
  }

  toUser(userId: string, event: string, payload: unknown): void {
    this.toUsers([userId], event, payload);
  }

  toUsers(userIds: Iterable<string>, event: string, payload: unknown): void {
    this.#toRooms([...userIds].map(userRoom), event, payload);
  }

  toSession(sessionId: string, event: string, payload: unknown): void {
    this.#toRooms([sessionRoom(sessionId)], event, payload);
  }

  connections(): Iterable<Connection> {
    return this.#connections.values();
  }

  isUserConnected(userId: string): boolean {
    return this.#namespace.adapter.rooms.has(userRoom(userId));
  }

  isSessionConnected(sessionId: string): boolean {
    return this.#namespace.adapter.rooms.has(sessionRoom(sessionId));
  }

  /** Informs the session's sockets that it has ended. The service disconnects sockets for no other reason. */
  endSession(sessionId: string): void {
    const room = this.#namespace.in(sessionRoom(sessionId));
    room.emit('auth:error', { message: 'The session has ended' });
    room.disconnectSockets();
  }

  /** Breaks the connections like a lost network, so that clients reconnect by themselves. */
  cutConnections(userId?: string): void {
    for (const socket of this.#namespace.sockets.values()) {
      if (!userId || socket.rooms.has(userRoom(userId))) socket.conn.close();
    }
  }

  close(): void {
    this.#server.engine.close();
  }

  #toRooms(rooms: string[], event: string, payload: unknown): void {
    // In a large community most of the thousands of members are offline.
    const occupied = rooms.filter((room) => this.#namespace.adapter.rooms.has(room));
    if (occupied.length === 0) return;
    this.database.afterCommit(() => this.#namespace.to(occupied).emit(event, payload));
  }

  #accept(socket: Socket): void {
    let caller: Caller;
    try {
      const { token } = socket.handshake.auth;
      caller = this.sessions.verify(typeof token === 'string' ? token : undefined);
    } catch {
      // If the connection were refused earlier, the client would have no reason to renew its token.
      socket.emit('auth:error', { message: 'The access token is not valid' });
      socket.disconnect();
      return;
    }
    const connection: Connection = {
      ...caller,
      id: socket.id,
      emit: (event, payload) => void socket.emit(event, payload),
    };
    for (const [event, handler] of this.#handlers) {
      socket.on(event, (...values: unknown[]) => {
        const last = values.at(-1);
        const acknowledge = typeof last === 'function' ? (last as Acknowledge) : () => {};
        const payload = isPlainRecord(values[0]) ? values[0] : {};
        guarded(event, () => handler(connection, payload, acknowledge));
      });
    }
    socket.on('disconnect', () => {
      this.#connections.delete(socket.id);
      for (const listener of this.#disconnected) guarded('disconnect', () => listener(connection));
    });
    this.#connections.set(socket.id, connection);
    void socket.join([userRoom(caller.userId), sessionRoom(caller.sessionId)]);
    socket.emit('realtime:ready', {});
    for (const listener of this.#connected) guarded('connect', () => listener(connection));
  }
}

const userRoom = (userId: string) => `user:${userId}`;
const sessionRoom = (sessionId: string) => `session:${sessionId}`;

/** One client's malformed message must not end the process for everyone. */
function guarded(event: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`Realtime event "${event}" failed:`, error);
  }
}
