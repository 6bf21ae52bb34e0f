/*
 * Connects one client to its room: requests from the socket are dispatched to the room and to two
 * media connections, and news from the room goes back as messages. The publisher connection brings
 * in the client's data messages and takes control packets for its streams, while the subscriber
 * connection carries other members' tracks and data to it. The first socket comes with join and a
 * replacement with resume, which keeps the media connections. Once either of these is lost, the
 * client is told to restart and resume refuses.
 */
import {
  type AddTrackRequest,
  DataPacket,
  DisconnectReason,
  JoinResponse,
  MuteTrackRequest,
  ParticipantUpdate,
  Pong,
  ReconnectResponse,
  RequestResponse,
  RequestResponse_Reason,
  SessionDescription,
  SignalTarget,
  TrackPublishedResponse,
  TrackType,
  TrickleRequest,
  type UpdateSubscription,
  type UpdateTrackSettings,
} from '@livekit/protocol';
import { isPlainRecord } from '@nadri/shared/values';
import type { WebSocket } from 'ws';
import type { MediaRoom } from './media-room';
import type { MediaSource } from './media-rooms';
import { Member } from './member';
import type { DataChannelName } from './native-connection';
import { PublishedTrack, sourceNamed } from './published-track';
import { Publisher } from './publisher';
import { type Message, type Request, Signalling } from './signalling';
import { Subscriber } from './subscriber';
import type { Admission } from './tokens';

/** Since protocol 19, clients use the sections of their offers differently. */
const SERVER_INFO = { version: '1.0.0', protocol: 16 };
/**
 * PublishedTrack chooses among the same three: opus for sound, H264 for video if the client names
 * it first, and otherwise VP8.
 */
const CODECS = ['audio/opus', 'video/VP8', 'video/H264'].map((mime) => ({ mime }));

/** A client in a room, with its socket and its two media connections. */
export class Participant extends Member {
  /**
   * Outlives single sockets: join and resume each hand it the one to use.
   */
  readonly #signalling: Signalling;
  /**
   * Both connections are created once and never replaced, so a failed one can't be repaired within
   * this object.
   */
  readonly #publisher: Publisher;
  readonly #subscriber: Subscriber;
  /** A media connection has failed: the client has to join again. */
  #isBroken = false;
  /**
   * The highest number relayed from the reliable channel. It filters out repeated messages and is
   * reported to the client on resuming.
   */
  #lastSequence = 0;

  constructor(
    private readonly room: MediaRoom,
    admission: Admission,
    private readonly wantsAllTracks: boolean,
  ) {
    super(admission);
    this.#signalling = new Signalling(
      (request) => this.#receive(request),
      () => room.remove(this),
    );
    this.#publisher = new Publisher({
      data: (channel, message) => this.#relay(channel, message),
      unpublished: (track) => room.unpublish(this, track),
      lost: () => this.#breakUp(),
    });
    this.#subscriber = new Subscriber({
      offer: (value) => this.send({ case: 'offer', value }),
      candidate: (candidate) => {
        // Candidates travel as JSON in the form that browsers use. #addCandidate unpacks the same
        // form in the other direction.
        const candidateInit = JSON.stringify({ candidate, sdpMid: '0', sdpMLineIndex: 0 });
        const value = new TrickleRequest({ candidateInit, target: SignalTarget.SUBSCRIBER });
        this.send({ case: 'trickle', value });
      },
      connected: () => room.activate(this),
      lost: () => this.#breakUp(),
    });
  }

  join(socket: WebSocket): void {
    const others = this.room.others(this);
    const value = new JoinResponse({
      room: { sid: this.room.sid, name: this.room.name },
      participant: this.info(),
      otherParticipants: others.map((other) => other.info()),
      serverInfo: SERVER_INFO,
      serverVersion: SERVER_INFO.version,
      subscriberPrimary: true,
      // Otherwise a client that publishes before it sends data has no connection for it.
      fastPublish: true,
      pingInterval: 5,
      pingTimeout: 15,
      enabledPublishCodecs: CODECS,
    });
    // The join response is handed over together with the socket, ahead of the offer and of
    // anything the tracks below cause to be sent.
    this.#signalling.use(socket, { case: 'join', value });
    // The client waits for this offer, even if nobody publishes.
    this.#subscriber.offer();
    // Tracks that were published earlier take the same path as later ones, so receiveTrack skips
    // them for clients that choose their own.
    for (const { track, publisher } of this.room.tracksFor(this)) this.receiveTrack(track, publisher);
  }

  /** Continues with a new socket. Returns false if the media connections have failed too. */
  resume(socket: WebSocket): boolean {
    // Decided before the socket is put to use, so a refused socket gets no reconnect message from
    // here.
    if (this.#isBroken) return false;
    // The number tells the client which reliable messages have arrived, so that it can repeat the
    // later ones.
    const value = new ReconnectResponse({ serverInfo: SERVER_INFO, lastMessageSeq: this.#lastSequence });
    this.#signalling.use(socket, { case: 'reconnect', value });
    // The whole list is sent, including this participant, because changes may have been missed
    // during the outage.
    const participants = [this, ...this.room.others(this)].map((one) => one.info());
    this.send({ case: 'update', value: new ParticipantUpdate({ participants }) });
    this.#subscriber.offerAgain();
    return true;
  }

  override send(message: Message): void {
    this.#signalling.send(message);
  }

  /**
   * Requests for key frames and missing packets concern the streams that this client sends, so
   * they go out on the publisher connection.
   */
  override sendControl(control: Buffer): void {
    this.#publisher.sendControl(control);
  }

  override sendData(channel: DataChannelName, message: Uint8Array): void {
    this.#subscriber.sendData(channel, message);
  }

  /**
   * Clients that don't want all tracks get theirs through #chooseTracks, which adds to the
   * subscriber directly.
   */
  override receiveTrack(track: PublishedTrack, publisher: Member): void {
    if (this.wantsAllTracks) this.#subscriber.add(track, publisher.sid);
  }

  override withdrawTrack(track: PublishedTrack): void {
    this.#subscriber.remove(track);
  }

  override silence(source: MediaSource, isSilenced: boolean): void {
    super.silence(source, isSilenced);
    // People can't unmute the sound of their screen, so it has to go on by itself.
    if (!isSilenced || source === 'screen_share_audio') return;
    for (const track of this.tracks.values()) {
      if (track.source !== source) continue;
      // This asks the client to mute itself. The `muted` flag in the track's info isn't changed
      // here; #mute sets it when the client reports the change.
      this.send({ case: 'mute', value: new MuteTrackRequest({ sid: track.info.sid, muted: true }) });
    }
  }

  override reportReception(): void {
    this.#publisher.report();
  }

  override end(reason?: DisconnectReason): void {
    this.#signalling.end(reason);
    this.#publisher.close();
    this.#subscriber.close();
  }

  cutSocket(): void {
    this.#signalling.cut();
  }

  /** Simulates media connections that fail after a change of network. */
  cutMedia(): void {
    this.#publisher.close();
    this.#subscriber.close();
    // Called directly, so the restart doesn't depend on the closed connections reporting their
    // loss. If they do report it, the flag in #breakUp makes the repetition harmless.
    this.#breakUp();
  }

  #breakUp(): void {
    // Both connections can report a loss, but the client should be told to restart once.
    if (this.#isBroken) return;
    this.#isBroken = true;
    this.#signalling.restart(DisconnectReason.CONNECTION_TIMEOUT);
  }

  /**
   * Requests of other types are ignored. Answering an offer is the one case that waits; errors in
   * any case reject the promise that the signalling callback returns.
   */
  async #receive({ case: type, value }: Request): Promise<void> {
    if (type === 'offer') await this.#answer(value);
    else if (type === 'answer') this.#subscriber.receiveAnswer(value);
    else if (type === 'trickle') this.#addCandidate(value);
    else if (type === 'addTrack') this.#publish(value);
    else if (type === 'mute') this.#mute(value);
    else if (type === 'trackSetting') this.#setWishes(value);
    else if (type === 'subscription') this.#chooseTracks(value);
    else if (type === 'leave') this.room.remove(this);
    else if (type === 'ping') this.send({ case: 'pong', value: BigInt(Date.now()) });
    else if (type === 'pingReq') {
      // The client's own timestamp is sent back, so it can work out the round trip without
      // comparing clocks.
      const pong = new Pong({ lastPingTimestamp: value.timestamp, timestamp: BigInt(Date.now()) });
      this.send({ case: 'pongResp', value: pong });
    } else if (type === 'updateMetadata') {
      // Only the service may change names and metadata.
      const { requestId } = value;
      const refusal = new RequestResponse({ requestId, reason: RequestResponse_Reason.NOT_ALLOWED });
      this.send({ case: 'requestResponse', value: refusal });
    }
  }

  async #answer({ id, sdp }: SessionDescription): Promise<void> {
    // The answer repeats the offer's id, which lets the client match the two.
    const value = new SessionDescription({ type: 'answer', id, sdp: await this.#publisher.answer(sdp) });
    this.send({ case: 'answer', value });
  }

  #addCandidate({ candidateInit, target }: TrickleRequest): void {
    // Malformed JSON throws here and so rejects the promise of #receive.
    const init: unknown = JSON.parse(candidateInit);
    const candidate = isPlainRecord(init) ? init['candidate'] : undefined;
    // Browsers mark the end of their candidates with an empty string, which has no address to add.
    if (typeof candidate !== 'string' || candidate === '') return;
    const connection = target === SignalTarget.PUBLISHER ? this.#publisher : this.#subscriber;
    connection.addCandidate(candidate);
  }

  #publish(request: AddTrackRequest): void {
    // A refused request gets no reply.
    if (!this.#mayPublish(request)) return;
    const track = new PublishedTrack(this, request);
    // The publisher must know the track before the client hears of it, because the client may then
    // send an offer that contains it. The room learns of it last.
    this.#publisher.expect(track);
    // The client finds its own track by `cid`, and learns from the info the `sid` that later
    // requests use.
    const value = new TrackPublishedResponse({ cid: request.cid, track: track.info });
    this.send({ case: 'trackPublished', value });
    this.room.publish(this, track);
  }

  /** Otherwise a client without the right to speak could send sound under the name of its camera. */
  #mayPublish({ source, type }: AddTrackRequest): boolean {
    // Unknown sources become 'camera', so they need the video type and the right to use a camera.
    const name = sourceNamed(source);
    const expected =
      name === 'microphone' || name === 'screen_share_audio' ? TrackType.AUDIO : TrackType.VIDEO;
    return type === expected && this.admission.sources.includes(name);
  }

  #mute({ sid, muted }: MuteTrackRequest): void {
    const track = this.tracks.get(sid);
    // An unknown track or an unchanged state ends here, which spares the room a needless
    // announcement.
    if (!track || track.info.muted === muted) return;
    track.info.muted = muted;
    this.room.announceTracks(this);
  }

  #setWishes({ trackSids, disabled, quality, width, height }: UpdateTrackSettings): void {
    for (const sid of trackSids) {
      this.#subscriber.setWish(sid, { isDisabled: disabled, quality, width, height });
    }
  }

  #chooseTracks({ trackSids, participantTracks, subscribe }: UpdateSubscription): void {
    // A request may name tracks directly or grouped by participant. The set merges both lists and
    // drops duplicates.
    const wanted = new Set([...trackSids, ...participantTracks.flatMap((one) => one.trackSids)]);
    // Going through the room's tracks instead of the requested ids ignores ids that the room
    // doesn't list for this participant, and also supplies the publisher's `sid`.
    for (const { track, publisher } of this.room.tracksFor(this)) {
      if (!wanted.has(track.info.sid)) continue;
      if (subscribe) this.#subscriber.add(track, publisher.sid);
      else this.#subscriber.remove(track);
    }
  }

  #relay(channel: DataChannelName, message: Buffer): void {
    let packet: DataPacket;
    try {
      // Parsing throws on malformed data, and such a message is dropped without ending the
      // connection.
      packet = DataPacket.fromBinary(message);
    } catch {
      return;
    }
    // Messages with number 0 and those on other channels skip this check. After number 7, a
    // repeated 6 or 7 is dropped and 8 is relayed.
    if (channel === '_reliable' && packet.sequence > 0) {
      // After an outage, clients repeat messages that may have been lost.
      if (packet.sequence <= this.#lastSequence) return;
      this.#lastSequence = packet.sequence;
    }
    // Replaces whatever sender the client wrote, so it can't speak as somebody else.
    const sender = { participantSid: this.sid, participantIdentity: this.identity };
    Object.assign(packet, sender);
    // User messages have sender and destination fields of their own. `user` is the object inside
    // the packet, so it must be changed before the packet is serialized.
    const user = packet.value.case === 'user' ? packet.value.value : null;
    if (user) Object.assign(user, sender);
    // Either place may name receivers. If both are empty, everybody else in the room gets the
    // message.
    const receivers = [...packet.destinationIdentities, ...(user?.destinationIdentities ?? [])];
    // Serialized once, since all receivers get the same bytes.
    const copy = packet.toBinary();
    for (const other of this.room.others(this)) {
      if (receivers.length === 0 || receivers.includes(other.identity)) other.sendData(channel, copy);
    }
  }
}
