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
/** The library's cleanup fails if any of its objects has been garbage collected. */
const kept: unknown[] = [];

/** Loads the library when it is first needed. */
export async function useNativeConnections(): Promise<void> {
  users++;
  native ??= await import('node-datachannel');
}

/** The library's threads would keep the process alive. All connections have to be closed first. */
export function releaseNativeConnections(): void {
  if (--users > 0) return;
  native?.cleanup();
  kept.length = 0;
}

/** Created by the side that offers the connection. */
const DATA_CHANNELS = ['_reliable', '_lossy'] as const;
export type DataChannelName = (typeof DATA_CHANNELS)[number];

/** Lossy messages are dropped while more than this is waiting for a slow client. */
const MOST_WAITING_BYTES = 1024 * 1024;
/** For a client whose channel never opens. */
const MOST_EARLY_MESSAGES = 100;

export interface ConnectionEvents {
  packet?(packet: Buffer): void;
  control(packet: Buffer): void;
  data?(channel: DataChannelName, message: Buffer): void;
  connected?(): void;
  /** The connection has failed permanently. */
  lost(): void;
}

/**
 * One encrypted connection with a client. The library only knows a single sound track, which carries the packets of
 * all tracks.
 */
export class NativeConnection {
  /** The service's own description, once it is complete. */
  readonly local: Promise<TransportDescription>;
  readonly #connection: PeerConnection;
  readonly #channels = new Map<string, DataChannel>();
  #track: Track | null = null;
  #isDescribed = false;
  /** Null after closing, so that the library's objects, which are kept, don't keep anything else in memory. */
  #events: ConnectionEvents | null;
  #isConnected = false;
  /** Candidates that arrived before the client's description. */
  #waiting: string[] = [];
  /** Reliable messages for a channel that is still opening. */
  #early: Uint8Array[] = [];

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

  /** Only the first description matters, since later ones change nothing that the library knows about. */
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
    if (this.#isDescribed) ignoringEnd(() => this.#connection.addRemoteCandidate(candidate, 'd'));
    else this.#waiting.push(candidate);
  }

  send(packet: Buffer): void {
    if (this.isConnected) ignoringEnd(() => this.#track?.sendMessageBinary(packet));
  }

  sendData(name: DataChannelName, message: Uint8Array): void {
    const channel = this.#channels.get(name);
    if (!this.#events || !channel) return;
    if (name === '_reliable' && (!channel.isOpen() || this.#early.length > 0)) {
      if (this.#early.length < MOST_EARLY_MESSAGES) this.#early.push(message);
      return;
    }
    if (!channel.isOpen() || (name === '_lossy' && channel.bufferedAmount() > MOST_WAITING_BYTES)) return;
    ignoringEnd(() => channel.sendMessageBinary(message));
  }

  close(): void {
    if (!this.#events) return;
    this.#events = null;
    this.#early = [];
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
    if (name === '_reliable') {
      channel.onOpen(() => {
        for (const message of this.#early.splice(0)) this.sendData(name, message);
      });
    }
    channel.onMessage((message) => {
      if (typeof message !== 'string') this.#events?.data?.(name, Buffer.from(message as Buffer));
    });
  }
}

/** A connection that the client has just closed throws, before the library reports the end. */
function ignoringEnd(work: () => void): void {
  try {
    work();
  } catch {}
}
