/*
 * Takes the media a client sends over one native connection and hands each recognised packet to
 * the published track it belongs to. Tracks are registered first, and the next offer ties them to
 * its sections by mid. After that, packets are routed by SSRC, and an unknown SSRC is resolved
 * through the mid that the packet carries as a header extension. The offer path and the packet
 * path share the track set, the stream map and the extension numbers.
 */
import type { IncomingStream } from './incoming-stream';
import { type DataChannelName, NativeConnection } from './native-connection';
import {
  bitrateLimit,
  extensionOf,
  type MediaPacket,
  readControl,
  readPacket,
  receiverReport,
} from './packets';
import type { PublishedTrack } from './published-track';
import {
  answerFor,
  extensionNumbers,
  isSending,
  LEVEL_EXTENSION,
  MID_EXTENSION,
  midOf,
  RID_EXTENSION,
  readSections,
  type Section,
  valuesOf,
} from './sdp';

const MOST_BITS_PER_SECOND = 8_000_000;
/** The most that fit into one report. */
const MOST_REPORTED_STREAMS = 31;

/**
 * `data` and `lost` are handed to the connection detached from this object, so they must not
 * depend on `this`.
 */
export interface PublisherEvents {
  data(channel: DataChannelName, message: Buffer): void;
  /** The client has stopped sending it. */
  unpublished(track: PublishedTrack): void;
  lost(): void;
}

/** The connection on which a client sends its tracks. */
export class Publisher {
  readonly #connection: NativeConnection;
  readonly #tracks = new Set<PublishedTrack>();
  /**
   * Keyed by SSRC and filled when the first identifiable packet of a stream arrives, not by the
   * offer.
   */
  readonly #streams = new Map<number, { track: PublishedTrack; stream: IncomingStream }>();
  #extensions = new Map<string, number>();

  constructor(private readonly events: PublisherEvents) {
    this.#connection = new NativeConnection('answer', {
      packet: (packet) => this.#receive(packet),
      control: (packet) => this.#receiveControl(packet),
      data: events.data,
      lost: events.lost,
    });
  }

  /**
   * Has to come before the offer that contains the track. A later one keeps a null mid until
   * another offer arrives.
   */
  expect(track: PublishedTrack): void {
    this.#tracks.add(track);
  }

  addCandidate(candidate: string): void {
    this.#connection.addCandidate(candidate);
  }

  async answer(offer: string): Promise<string> {
    const sections = readSections(offer);
    this.#extensions = extensionNumbers(sections);
    this.#follow(sections);
    this.#connection.describeClient(offer);
    // Built after `#follow`, because that step gives new tracks the mids used as keys here.
    const codecs = new Map([...this.#tracks].map(({ mid, codec }) => [mid, codec]));
    return answerFor(sections, await this.#connection.local, (mid) => codecs.get(mid));
  }

  sendControl(control: Buffer): void {
    this.#connection.send(control);
  }

  /** Reports how the client's packets arrive. The client adapts its bitrate to this. */
  report(): void {
    const streams = [...this.#streams.values()].map(({ stream }) => stream).filter(({ isAlive }) => isAlive);
    if (streams.length === 0) return;
    // Keeps the streams added last: with 33 alive, the first two go unreported.
    const reports = streams.slice(-MOST_REPORTED_STREAMS).map((stream) => stream.report());
    const ssrcs = reports.map(({ ssrc }) => ssrc);
    this.sendControl(Buffer.concat([receiverReport(reports), bitrateLimit(MOST_BITS_PER_SECOND, ssrcs)]));
  }

  close(): void {
    this.#connection.close();
  }

  /** Matches the offer's sections with the tracks, and removes tracks that have ended. */
  #follow(sections: readonly Section[]): void {
    const closed = new Set(sections.filter((section) => !isSending(section)).map(midOf));
    for (const track of this.#tracks) {
      if (track.mid === null || !closed.has(track.mid)) continue;
      this.#tracks.delete(track);
      // Without this, late packets would still reach the ended track through their SSRC.
      for (const [ssrc, entry] of this.#streams) if (entry.track === track) this.#streams.delete(ssrc);
      this.events.unpublished(track);
    }
    const isNew = (section: Section) =>
      isSending(section) && ![...this.#tracks].some(({ mid }) => mid === midOf(section));
    // Each pass filters the sections anew, so the match by kind sees only those that the match by
    // name left over.
    const assign = (fits: (track: PublishedTrack, section: Section) => boolean) => {
      for (const section of sections.filter(isNew)) {
        const track = [...this.#tracks].find((one) => one.mid === null && fits(one, section));
        if (track) track.mid = midOf(section);
      }
    };
    assign((track, section) => valuesOf(section, 'msid')[0]?.split(' ')[1] === track.clientId);
    // When a track is published a second time, browsers give it another name.
    assign((track, section) => track.kind === section.kind);
  }

  #receive(data: Buffer): void {
    const packet = readPacket(data);
    const entry = packet && (this.#streams.get(packet.ssrc) ?? this.#identify(packet));
    if (!entry) return;
    const level = extensionOf(packet, this.#extensions.get(LEVEL_EXTENSION))?.[0];
    // The top bit of this byte flags voice, the lower seven hold the level: 0x9e becomes 30.
    entry.track.receive(entry.stream, packet, level === undefined ? undefined : level & 0x7f);
  }

  /** The streams named in offers are not always those that are sent. */
  #identify(packet: MediaPacket) {
    const text = (name: string) => extensionOf(packet, this.#extensions.get(name))?.toString() ?? '';
    const mid = text(MID_EXTENSION);
    const track = [...this.#tracks].find((one) => one.mid === mid);
    if (!track) return undefined;
    // Failed lookups aren't stored, so a stream whose first packets lack the mid is picked up by a
    // later packet.
    const entry = { track, stream: track.addStream(packet.ssrc, text(RID_EXTENSION)) };
    this.#streams.set(packet.ssrc, entry);
    return entry;
  }

  #receiveControl(data: Buffer): void {
    for (const part of readControl(data)) {
      const entry = part.type === 'clock' && this.#streams.get(part.ssrc);
      if (entry && part.type === 'clock') entry.track.receiveClock(entry.stream, part);
    }
  }
}
