import { randomBytes } from 'node:crypto';
import {
  type AddTrackRequest,
  SubscribedCodec,
  SubscribedQuality,
  SubscribedQualityUpdate,
  TrackInfo,
  TrackSource,
  TrackType,
} from '@livekit/protocol';
import { SECOND } from '../core/time';
import { type ClockReport, IncomingStream } from './incoming-stream';
import type { MediaSource, MediaTrack } from './media-rooms';
import type { MediaPacket } from './packets';
import type { Codec } from './sdp';
import type { Message } from './signalling';
import { beginsKeyFrame } from './video-payload';

export const SOURCES: Record<MediaSource, TrackSource> = {
  microphone: TrackSource.MICROPHONE,
  camera: TrackSource.CAMERA,
  screen_share: TrackSource.SCREEN_SHARE,
  screen_share_audio: TrackSource.SCREEN_SHARE_AUDIO,
};
const MIME_TYPES = { opus: 'audio/opus', VP8: 'video/VP8', H264: 'video/H264' };

/** The protocol's qualities. Updates name all three, even for tracks with fewer encodings. */
const QUALITIES = [0, 1, 2] as const;
const BEST = 2;
/** Unused encodings are switched off after a delay, since viewers often return. */
const PATIENCE = 3 * SECOND;

/** The publisher: a client, or the service itself. */
export interface TrackOwner {
  sendControl(control: Buffer): void;
  send(message: Message): void;
}

/** Somebody who receives the track. */
interface TrackViewer {
  /** -1 for none. */
  readonly wantedQuality: number;
  forward(stream: IncomingStream, packet: MediaPacket, isEntry: boolean): void;
  forwardClock(stream: IncomingStream, clock: ClockReport): void;
  pause(): void;
}

/** A sound or video track that a participant publishes. */
export class PublishedTrack {
  readonly info: TrackInfo;
  readonly source: MediaSource;
  readonly codec: Codec;
  readonly kind: 'audio' | 'video';
  /** The client's own name for it. */
  readonly clientId: string;
  /** The section of the publisher's offers that carries it. */
  mid: string | null = null;
  #isSilenced = false;
  readonly #streams: (IncomingStream | undefined)[] = [];
  readonly #viewers = new Set<TrackViewer>();
  /** The last quality requested from the publisher, who starts with all encodings. */
  #announcedQuality: number = BEST;
  #lowerSince: number | null = null;
  #loudest = Number.NEGATIVE_INFINITY;

  constructor(
    readonly owner: TrackOwner,
    request: AddTrackRequest,
  ) {
    const { name, type, width, height, muted, source, layers, disableDtx, stereo } = request;
    // It is copied into the offers to other clients.
    const stream = /^[\w-]+$/.test(request.stream) ? request.stream : '';
    this.clientId = request.cid;
    this.kind = type === TrackType.AUDIO ? 'audio' : 'video';
    const wish = request.simulcastCodecs[0]?.codec.toLowerCase();
    this.codec = this.kind === 'audio' ? 'opus' : wish === 'h264' ? 'H264' : 'VP8';
    this.source = sourceNamed(source);
    this.info = new TrackInfo({
      sid: newId('TR'),
      mimeType: MIME_TYPES[this.codec],
      simulcast: layers.length > 1,
      ...{ name, type, width, height, muted, source, layers, stream, disableDtx, stereo },
    });
  }

  get isMuted(): boolean {
    return this.info.muted || this.#isSilenced;
  }

  /** Muted by the service: nothing is forwarded, even if the client keeps sending. */
  set isSilenced(isSilenced: boolean) {
    this.#isSilenced = isSilenced;
    for (const viewer of this.#viewers) viewer.pause();
  }

  currentInfo(): TrackInfo {
    return new TrackInfo({ ...this.info, muted: this.isMuted });
  }

  view(): MediaTrack {
    return { id: this.info.sid, source: this.source, muted: this.isMuted };
  }

  streams(): IncomingStream[] {
    return this.#streams.filter((stream) => stream !== undefined);
  }

  /** Adds an encoding, or replaces one that has restarted under another number. */
  addStream(ssrc: number, rid: string): IncomingStream {
    const quality = rid === '' ? BEST : Math.max(0, ['q', 'h', 'f'].indexOf(rid));
    const stream = new IncomingStream(ssrc, quality, (control) => this.owner.sendControl(control));
    this.#streams[quality] = stream;
    return stream;
  }

  /** `level` is the loudness in decibels below the loudest possible. */
  receive(stream: IncomingStream, packet: MediaPacket, level?: number): void {
    stream.count(packet);
    if (this.#isSilenced) return;
    if (level !== undefined) this.#loudest = Math.max(this.#loudest, -level);
    const isEntry = beginsKeyFrame(this.codec, packet.payload);
    for (const viewer of this.#viewers) viewer.forward(stream, packet, isEntry);
  }

  receiveClock(stream: IncomingStream, clock: ClockReport): void {
    stream.keepClock(clock);
    for (const viewer of this.#viewers) viewer.forwardClock(stream, clock);
  }

  /** The loudest packet since the last call, in decibels. An average would miss short words. */
  takeLoudest(): number {
    const loudest = this.#loudest;
    this.#loudest = Number.NEGATIVE_INFINITY;
    return this.isMuted ? Number.NEGATIVE_INFINITY : loudest;
  }

  addViewer(viewer: TrackViewer): void {
    this.#viewers.add(viewer);
    this.reviewQuality();
  }

  removeViewer(viewer: TrackViewer): void {
    this.#viewers.delete(viewer);
    this.reviewQuality();
  }

  /** The smallest encoding that is large enough, or the best. */
  qualityFor(width: number, height: number): number {
    const fitting = this.info.layers
      .filter((layer) => layer.width >= 0.9 * width && layer.height >= 0.9 * height)
      .map((layer): number => layer.quality);
    return Math.min(BEST, ...fitting);
  }

  /** The best active encoding up to the requested quality, or else the next better one. */
  streamFor(quality: number): IncomingStream | undefined {
    const alive = this.streams().filter((stream) => stream.isAlive);
    return alive.findLast((stream) => stream.quality <= quality) ?? alive[0];
  }

  /** Tells the publisher which encodings are being watched. Called regularly and when a viewer's request changes. */
  reviewQuality(): void {
    if (this.kind === 'audio') return;
    const wanted = Math.max(-1, ...[...this.#viewers].map((viewer) => viewer.wantedQuality));
    if (wanted >= this.#announcedQuality) this.#lowerSince = null;
    else this.#lowerSince ??= performance.now();
    const isPatient = this.#lowerSince !== null && performance.now() - this.#lowerSince < PATIENCE;
    if (wanted === this.#announcedQuality || isPatient) return;
    this.#announcedQuality = wanted;
    this.#lowerSince = null;
    const qualities = QUALITIES.map(
      (quality) => new SubscribedQuality({ quality, enabled: quality <= wanted }),
    );
    const value = new SubscribedQualityUpdate({
      trackSid: this.info.sid,
      subscribedQualities: qualities,
      subscribedCodecs: [new SubscribedCodec({ codec: this.codec.toLowerCase(), qualities })],
    });
    this.owner.send({ case: 'subscribedQualityUpdate', value });
  }
}

export function sourceNamed(source: TrackSource): MediaSource {
  const found = Object.entries(SOURCES).find(([, value]) => value === source)?.[0];
  return (found as MediaSource | undefined) ?? 'camera';
}

/** Clients distinguish participants, tracks and rooms by the prefix. */
export function newId(prefix: 'PA' | 'TR' | 'RM'): string {
  return `${prefix}_${randomBytes(9).toString('base64url').replaceAll(/[-_]/g, 'x')}`;
}
