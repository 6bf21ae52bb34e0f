import {
  type DisconnectReason,
  LeaveRequest,
  LeaveRequest_Action,
  SignalRequest,
  SignalResponse,
} from '@livekit/protocol';
import type { RawData, WebSocket } from 'ws';
import { SECOND } from '../core/time';

export type Message = SignalResponse['message'];
export type Request = SignalRequest['message'];

/** Clients come back within this time. */
export const LONGEST_ABSENCE = 20 * SECOND;
/** Clients send a ping every 5 seconds. Without a network neither side hears of the socket's end. */
const LONGEST_SILENCE = 20 * SECOND;
/** A client forgets the last message when the socket closes right behind it. */
const FAREWELL_TIME = 50;

/** The socket on which a client and the service agree on everything; it may break and be replaced. */
export class Signalling {
  #socket: WebSocket | null = null;
  /** What was sent while there was no socket. */
  #missed: Message[] = [];
  #absence: NodeJS.Timeout | undefined;

  constructor(
    private readonly onRequest: (request: Request) => Promise<void> | void,
    /** The client has not come back. */
    private readonly onGone: () => void,
  ) {}

  /** Clients take nothing before the first message. */
  use(socket: WebSocket, first: Message): void {
    clearTimeout(this.#absence);
    this.#socket?.terminate();
    this.#socket = socket;
    const silence = setTimeout(() => socket.terminate(), LONGEST_SILENCE);
    socket.on('close', () => {
      clearTimeout(silence);
      if (this.#socket !== socket) return;
      this.#socket = null;
      this.#absence = setTimeout(this.onGone, LONGEST_ABSENCE);
    });
    socket.on('message', (data) => {
      silence.refresh();
      if (this.#socket === socket) void this.#receive(data);
    });
    for (const message of [first, ...this.#missed.splice(0)]) this.send(message);
  }

  send(message: Message): void {
    if (this.#socket) sendTo(this.#socket, message);
    // A client that comes back gets an offer of its own.
    else if (message.case !== 'offer') this.#missed.push(message);
  }

  /** Asks the client to join again from the beginning. */
  restart(reason: DisconnectReason): void {
    if (this.#socket) dismiss(this.#socket, LeaveRequest_Action.RECONNECT, reason);
  }

  /** Breaks the socket as a lost network does. */
  cut(): void {
    this.#socket?.terminate();
  }

  /** Without a reason when the client knows already. */
  end(reason?: DisconnectReason): void {
    clearTimeout(this.#absence);
    const socket = this.#socket;
    this.#socket = null;
    if (!socket) return;
    if (reason === undefined) socket.close();
    else dismiss(socket, LeaveRequest_Action.DISCONNECT, reason);
  }

  async #receive(data: RawData): Promise<void> {
    try {
      await this.onRequest(SignalRequest.fromBinary(data as Buffer).message);
    } catch (error) {
      // One client's odd message must not end the process for everybody.
      console.error('A media client sent something that failed:', error);
    }
  }
}

/** The last message to a client, and the end of its socket. */
export function dismiss(socket: WebSocket, action: LeaveRequest_Action, reason: DisconnectReason): void {
  const canReconnect = action !== LeaveRequest_Action.DISCONNECT;
  sendTo(socket, { case: 'leave', value: new LeaveRequest({ action, reason, canReconnect }) });
  setTimeout(() => socket.close(), FAREWELL_TIME);
}

export function sendTo(socket: WebSocket, message: Message): void {
  socket.send(new SignalResponse({ message }).toBinary());
}
