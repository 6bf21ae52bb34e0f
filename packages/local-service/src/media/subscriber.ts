import { SessionDescription } from '@livekit/protocol';
import { type DataChannelName, NativeConnection } from './native-connection';
import { OutgoingTrack, type ViewerWish } from './outgoing-track';
import { readControl } from './packets';
import type { PublishedTrack } from './published-track';
import { type OfferedSection, offerOf } from './sdp';

interface SentSection {
  mid: string;
  kind: 'audio' | 'video';
  /** Null while the section can be reused. */
  outgoing: OutgoingTrack | null;
  streamId: string;
  /** The client has accepted the section in its current form. */
  isSettled: boolean;
}

export interface SubscriberEvents {
  offer(offer: SessionDescription): void;
  /** Where the client can reach the service. */
  candidate(candidate: string): void;
  connected(): void;
  lost(): void;
}

/** The connection on which a client receives the tracks of others. */
export class Subscriber {
  readonly #connection: NativeConnection;
  readonly #sections: SentSection[] = [];
  #lastMid = 0;
  #lastOffer = 0;
  #isOfferOpen = false;
  #hasChanged = false;
  #isDescribed = false;
  /** The sections of the last offer with their tracks at that time. */
  #offered: { section: SentSection; outgoing: OutgoingTrack | null }[] = [];

  constructor(private readonly events: SubscriberEvents) {
    this.#connection = new NativeConnection('offer', {
      control: (packet) => this.#receiveControl(packet),
      connected: events.connected,
      lost: events.lost,
    });
  }

  add(track: PublishedTrack, publisherId: string): void {
    if (this.#sections.some(({ outgoing }) => outgoing?.track === track)) return;
    const section: SentSection = {
      // For a known mid, browsers keep the id of the earlier track.
      mid: String(++this.#lastMid),
      kind: track.kind,
      outgoing: new OutgoingTrack(track, (packet) => this.#connection.send(packet)),
      streamId: `${publisherId}|${track.info.stream || track.info.sid}`,
      isSettled: false,
    };
    const free = this.#sections.findIndex(({ outgoing, isSettled }) => !outgoing && isSettled);
    if (free < 0) this.#sections.push(section);
    else this.#sections[free] = section;
    this.offer();
  }

  remove(track: PublishedTrack): void {
    const section = this.#sections.find(({ outgoing }) => outgoing?.track === track);
    if (!section) return;
    section.outgoing?.close();
    section.outgoing = null;
    section.isSettled = false;
    this.offer();
  }

  setWish(trackId: string, wish: ViewerWish): void {
    const found = this.#sections.find(({ outgoing }) => outgoing?.track.info.sid === trackId);
    if (found?.outgoing) found.outgoing.wish = wish;
  }

  addCandidate(candidate: string): void {
    this.#connection.addCandidate(candidate);
  }

  /** Sends the current tracks, after the client has answered the previous offer. */
  offer(): void {
    this.#hasChanged = true;
    if (!this.#isOfferOpen) void this.#sendOffer();
  }

  /** For a client that may have missed the last offer. */
  offerAgain(): void {
    this.#isOfferOpen = false;
    this.offer();
  }

  receiveAnswer({ id, sdp }: SessionDescription): void {
    if (!this.#isOfferOpen || id !== this.#lastOffer) return;
    this.#connection.describeClient(sdp);
    if (!this.#isDescribed) void this.#sendCandidates();
    this.#isDescribed = true;
    this.#isOfferOpen = false;
    for (const { section, outgoing } of this.#offered) {
      if (section.outgoing !== outgoing) continue;
      section.isSettled = true;
      outgoing?.open();
    }
    if (this.#hasChanged) void this.#sendOffer();
  }

  sendData(channel: DataChannelName, message: Uint8Array): void {
    this.#connection.sendData(channel, message);
  }

  close(): void {
    for (const { outgoing } of this.#sections) outgoing?.close();
    this.#connection.close();
  }

  async #sendOffer(): Promise<void> {
    const id = ++this.#lastOffer;
    this.#isOfferOpen = true;
    const server = await this.#connection.local;
    if (id !== this.#lastOffer) return;
    this.#hasChanged = false;
    this.#offered = this.#sections.map((section) => ({ section, outgoing: section.outgoing }));
    const midToTrackId: Record<string, string> = {};
    const sections = this.#sections.map(({ mid, kind, outgoing, streamId }): OfferedSection => {
      if (!outgoing) return { mid, kind, track: null };
      const { ssrc, track } = outgoing;
      const trackId = track.info.sid;
      midToTrackId[mid] = trackId;
      return { mid, kind, track: { codec: track.codec, ssrc, streamId, trackId } };
    });
    const candidates = this.#isDescribed ? server.candidates : [];
    const sdp = offerOf(id, { ...server, candidates }, sections);
    this.events.offer(new SessionDescription({ type: 'offer', sdp, id, midToTrackId }));
  }

  /**
   * Only after the client's first answer. If the client connects while the library is still reading the answer, the
   * library doesn't know the client's certificate yet and refuses it.
   */
  async #sendCandidates(): Promise<void> {
    const { candidates } = await this.#connection.local;
    for (const candidate of candidates) this.events.candidate(candidate);
  }

  #receiveControl(data: Buffer): void {
    for (const part of readControl(data)) {
      const outgoing = this.#sections.find((section) => section.outgoing?.ssrc === part.ssrc)?.outgoing;
      if (part.type === 'key frame') outgoing?.requestKeyFrame();
      if (part.type === 'missing') outgoing?.resend(part.sequences);
    }
  }
}
