import {
  type DisconnectReason,
  LeaveRequest,
  LeaveRequest_Action,
  SignalRequest,
  SignalResponse,
} from '@livekit/protocol';
import { type RawData, WebSocket } from 'ws';
import { SECOND } from '../core/time';

export type Message = SignalResponse['message'];
export type Request = SignalRequest['message'];

/** How long a disconnected client may take to reconnect. */
export const LONGEST_ABSENCE = 20 * SECOND;
/** Clients send a ping every 5 seconds. When the network is lost, the socket stays open for much longer. */
const LONGEST_SILENCE = 20 * SECOND;
/** Clients lose the last message if the socket is closed immediately. */
const FAREWELL_TIME = 50;

/** The control messages between a client and the service. The socket may be lost and replaced. */
export class Signalling {
  #socket: WebSocket | null = null;
  /** Messages sent while there was no socket. */
  #missed: Message[] = [];
  #absence: NodeJS.Timeout | undefined;

  constructor(
    private readonly onRequest: (request: Request) => Promise<void> | void,
    /** The client didn't reconnect in time. */
    private readonly onGone: () => void,
  ) {}

  /** `first` has to be the first message that the client receives. */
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
    // A lost socket stays here until it reports its end, and delivers nothing more.
    if (this.#socket?.readyState === WebSocket.OPEN) sendTo(this.#socket, message);
    // Reconnected clients receive a new offer anyway.
    else if (message.case !== 'offer') this.#missed.push(message);
  }

  /** Asks the client to join again. */
  restart(reason: DisconnectReason): void {
    if (this.#socket) dismiss(this.#socket, LeaveRequest_Action.RECONNECT, reason);
  }

  /** Simulates a lost network. */
  cut(): void {
    this.#socket?.terminate();
  }

  /** The reason is left out when the client ended the connection itself. */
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
      // One client's malformed message must not end the process for everyone.
      console.error('A media client sent something that failed:', error);
    }
  }
}

/** Sends the last message to a client and closes its socket. */
export function dismiss(socket: WebSocket, action: LeaveRequest_Action, reason: DisconnectReason): void {
  const canReconnect = action !== LeaveRequest_Action.DISCONNECT;
  sendTo(socket, { case: 'leave', value: new LeaveRequest({ action, reason, canReconnect }) });
  setTimeout(() => socket.close(), FAREWELL_TIME);
}

export function sendTo(socket: WebSocket, message: Message): void {
  socket.send(new SignalResponse({ message }).toBinary());
}
