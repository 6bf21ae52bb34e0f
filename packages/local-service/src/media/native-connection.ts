import type { DataChannel, PeerConnection, Track } from 'node-datachannel';
import { isControl } from './packets';
import {
  MAX_MESSAGE_SIZE,
  PAYLOAD_TYPES,
  readTransport,
  simplifiedDescription,
  type TransportDescription,
} from './sdp';

type Native = typeof import('node-datachannel');

let native: Native | null = null;
let users = 0;
/** Ending the library fails after any of its objects was collected. */
const kept: unknown[] = [];

/** Loads the library at the first need: most runs of the service have no use for it. */
export async function useNativeConnections(): Promise<void> {
  users++;
  native ??= await import('node-datachannel');
}

/** Its threads would keep the process alive. All connections have to be closed before. */
export function releaseNativeConnections(): void {
  if (--users > 0) return;
  native?.cleanup();
  kept.length = 0;
}

/** The client makes the channels when it offers the connection, and we when we do. */
export const DATA_CHANNELS = ['_reliable', '_lossy'] as const;
export type DataChannelName = (typeof DATA_CHANNELS)[number];

/** Lossy messages are left out for a client that takes them too slowly. */
const MOST_WAITING_BYTES = 1024 * 1024;

export interface ConnectionEvents {
  packet?(packet: Buffer): void;
  control(packet: Buffer): void;
  data?(channel: DataChannelName, message: Buffer): void;
  connected?(): void;
  /** The connection is beyond repair. */
  lost(): void;
}

/**
 * One encrypted connection with a client. Whatever the client and we agree on later, the library only ever knows one
 * sound track, which takes and gives the packets of all.
 */
export class NativeConnection {
  /** Our side, once it is complete. */
  readonly local: Promise<TransportDescription>;
  readonly #connection: PeerConnection;
  readonly #channels = new Map<string, DataChannel>();
  #track: Track | null = null;
  #isDescribed = false;
  /** None once it is closed: the library's objects stay, but nothing behind them should. */
  #events: ConnectionEvents | null;
  #isConnected = false;
  /** Candidates may come before the client's description. */
  #waiting: string[] = [];

  constructor(
    private readonly role: 'offer' | 'answer',
    events: ConnectionEvents,
  ) {
    this.#events = events;
    if (!native) throw new Error('The media library is not loaded');
    this.#connection = new native.PeerConnection('', {
      iceServers: [],
      disableAutoNegotiation: true,
      forceMediaTransport: true,
      maxMessageSize: MAX_MESSAGE_SIZE,
    });
    kept.push(this.#connection);
    this.local = new Promise((resolve) => {
      this.#connection.onGatheringStateChange((state) => {
        const description = state === 'complete' && this.#events && this.#connection.localDescription();
        if (description) resolve(readTransport(description.sdp));
      });
    });
    this.#connection.onStateChange((state) => {
      if (state === 'connected' && !this.#isConnected) {
        this.#isConnected = true;
        this.#events?.connected?.();
      }
      if (state === 'failed' || state === 'closed') this.#events?.lost();
    });
    this.#connection.onTrack((track) => this.#useTrack(track));
    this.#connection.onDataChannel((channel) => this.#useChannel(channel));
    if (role === 'offer') {
      const sound = new native.Audio('m', 'SendRecv');
      sound.addOpusCodec(PAYLOAD_TYPES.opus);
      kept.push(sound);
      this.#useTrack(this.#connection.addTrack(sound));
      this.#useChannel(this.#connection.createDataChannel('_reliable'));
      this.#useChannel(this.#connection.createDataChannel('_lossy', { unordered: true, maxRetransmits: 0 }));
      this.#connection.setLocalDescription('offer');
    }
  }

  get isConnected(): boolean {
    return this.#isConnected && this.#events !== null;
  }

  /** Only the first description counts: nothing that the library knows of changes afterwards. */
  describeClient(sdp: string): void {
    if (this.#isDescribed || !this.#events) return;
    this.#isDescribed = true;
    const isOffered = this.role === 'answer';
    const description = simplifiedDescription(readTransport(sdp));
    this.#connection.setRemoteDescription(description, isOffered ? 'offer' : 'answer');
    if (isOffered) this.#connection.setLocalDescription('answer');
    for (const candidate of this.#waiting.splice(0)) this.addCandidate(candidate);
  }

  addCandidate(candidate: string): void {
    if (!this.#events) return;
    if (this.#isDescribed) this.#connection.addRemoteCandidate(candidate, 'd');
    else this.#waiting.push(candidate);
  }

  send(packet: Buffer): void {
    if (this.isConnected) ignoringEnd(() => this.#track?.sendMessageBinary(packet));
  }

  sendData(name: DataChannelName, message: Uint8Array): void {
    const channel = this.#channels.get(name);
    if (!this.isConnected || !channel?.isOpen()) return;
    if (name === '_lossy' && channel.bufferedAmount() > MOST_WAITING_BYTES) return;
    ignoringEnd(() => channel.sendMessageBinary(message));
  }

  close(): void {
    if (!this.#events) return;
    this.#events = null;
    this.#connection.close();
  }

  #useTrack(track: Track): void {
    kept.push(track);
    this.#track = track;
    track.onMessage((packet) => {
      if (isControl(packet)) this.#events?.control(packet);
      else this.#events?.packet?.(packet);
    });
  }

  #useChannel(channel: DataChannel): void {
    kept.push(channel);
    const name = DATA_CHANNELS.find((one) => one === channel.getLabel());
    if (!name) return;
    this.#channels.set(name, channel);
    channel.onMessage((message) => {
      if (typeof message !== 'string') this.#events?.data?.(name, Buffer.from(message as Buffer));
    });
  }
}

/** The client may end a connection at any moment; its end is reported a little later. */
function ignoringEnd(work: () => void): void {
  try {
    work();
  } catch {}
}
