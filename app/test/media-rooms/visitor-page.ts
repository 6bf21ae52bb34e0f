/*
 * Runs inside the browser page and puts one object into its global scope, through which tests join
 * a media room, publish, resize videos and read what arrives. Joining builds a new room client,
 * connects its events to the lists and to the video elements, and only then connects. Received
 * media are measured from the statistics of the WebRTC connection, so a test sees what really came
 * through and not just what was announced. The size and visibility of the elements in the page
 * decide which pictures the service sends.
 */
import {
  DisconnectReason,
  type RemoteParticipant,
  type RemoteTrack,
  type RemoteTrackPublication,
  Room,
  RoomEvent,
  type RoomOptions,
  setLogLevel,
  type Track,
  type TrackPublishOptions,
} from 'livekit-client';

/** What arrives of somebody's track. */
export interface Reception {
  from: string;
  source: string;
  isMuted: boolean;
  /**
   * Stays 0, like the other numbers here, while the statistics have no incoming stream for the
   * track.
   */
  packets: number;
  /** Of sound, in whole thousandths: silence adds nothing to it. */
  energy: number;
  /** Of pictures. */
  frames: number;
  width: number;
  codec: string;
}

/** A page in a media room, as tests drive it. */
export class VisitorPage {
  room = new Room();
  /**
   * Grows for as long as the page lives: joining again replaces the room, but not this list or the
   * messages.
   */
  events: string[] = [];
  messages: string[] = [];
  #screen: MediaStreamTrack | undefined;

  async join(url: string, token: string, options: RoomOptions): Promise<void> {
    // The options come last, so a test can override these defaults, for example to ask for a
    // single peer connection.
    const room = new Room({
      adaptiveStream: true,
      dynacast: true,
      singlePeerConnection: false,
      ...options,
    });
    this.room = room;
    // All handlers are attached before connecting, so that tracks and events which arrive during
    // the connection are not missed.
    room.on(RoomEvent.TrackSubscribed, (track) => this.#show(track));
    room.on(RoomEvent.TrackUnsubscribed, (track) => {
      // The old elements must leave the page, or resizing would go on changing videos that show
      // nothing.
      for (const element of track.detach()) element.remove();
    });
    room.on(RoomEvent.SignalReconnecting, () => this.events.push('signal lost'));
    room.on(RoomEvent.Reconnecting, () => this.events.push('reconnecting'));
    room.on(RoomEvent.Reconnected, () => this.events.push('reconnected'));
    // The enum is read backwards to get a name instead of a number, as in 'ended: ROOM_DELETED'. A
    // missing reason becomes UNKNOWN_REASON.
    room.on(RoomEvent.Disconnected, (reason) =>
      this.events.push(`ended: ${DisconnectReason[reason ?? DisconnectReason.UNKNOWN_REASON]}`),
    );
    room.on(RoomEvent.DataReceived, (payload, sender) =>
      this.messages.push(`${sender?.identity}: ${new TextDecoder().decode(payload)}`),
    );
    await room.connect(url, token);
    // Waits for the room's id from the server, so that a visitor counts as joined only after the
    // server has described the room.
    await room.getSid();
  }

  say(text: string, reliable: boolean, receivers: string[] = []): Promise<void> {
    // An empty list of receivers means everybody in the room.
    const options = { reliable, destinationIdentities: receivers };
    return this.room.localParticipant.publishData(new TextEncoder().encode(text), options);
  }

  /** Always the same moving picture of 1280 × 720, as a shared screen would be. */
  async shareScreen(options: TrackPublishOptions): Promise<void> {
    // Painted once and used for every later share, so whoever unpublishes it must not stop the
    // track.
    this.#screen ??= this.#paintScreen();
    const source = 'screen_share' as Track.Source;
    await this.room.localParticipant.publishTrack(this.#screen, { source, ...options });
  }

  #paintScreen(): MediaStreamTrack {
    const canvas = document.createElement('canvas');
    Object.assign(canvas, { width: 1280, height: 720 });
    const context = canvas.getContext('2d')!;
    setInterval(() => {
      // A canvas stream gives new frames only when something is painted. At every step of 100 ms
      // the hue moves on by 10 degrees, so each picture differs from the last.
      context.fillStyle = `hsl(${Date.now() / 10} 80% 50%)`;
      context.fillRect(0, 0, 1280, 720);
    }, 100);
    return canvas.captureStream(10).getVideoTracks()[0]!;
  }

  publicationOf(from: string, source: string): RemoteTrackPublication {
    // Person and publication must both be there already; otherwise this fails or returns undefined
    // despite its type.
    return this.room.remoteParticipants.get(from)!.getTrackPublication(source as Track.Source)!;
  }

  /** Pictures come only as large as their place in the page. */
  resize(width: number): void {
    for (const { style } of document.querySelectorAll('video')) {
      // Setting the display as well brings back a video that was hidden before.
      Object.assign(style, { width: `${width}px`, display: 'block' });
    }
  }

  hide(): void {
    for (const { style } of document.querySelectorAll('video')) style.display = 'none';
  }

  people(): string[] {
    return [...this.room.remoteParticipants.keys()].sort();
  }

  async received(): Promise<Reception[]> {
    const people = [...this.room.remoteParticipants.values()];
    return (await Promise.all(people.map((person) => this.#receivedFrom(person)))).flat();
  }

  async #receivedFrom(person: RemoteParticipant): Promise<Reception[]> {
    // Leaves out what is announced but not subscribed, since there is no track to measure.
    const publications = [...person.trackPublications.values()].filter(({ track }) => track);
    return Promise.all(
      publications.map(async ({ track, source, isMuted }) => {
        const report = await track?.getRTCStatsReport();
        const stats = [...(report?.values() ?? [])];
        const stream = stats.find(({ type }) => type === 'inbound-rtp');
        // The stream entry names its codec only by id; the type, such as 'video/VP8', stands in a
        // separate entry of the same report.
        const codec = stats.find(({ id }) => id === stream?.codecId);
        return {
          from: person.identity,
          source,
          isMuted,
          packets: stream?.packetsReceived ?? 0,
          energy: Math.floor(1000 * (stream?.totalAudioEnergy ?? 0)),
          frames: stream?.framesDecoded ?? 0,
          width: stream?.frameWidth ?? 0,
          codec: codec?.mimeType ?? '',
        };
      }),
    );
  }

  /** An element outside the window would count as hidden. */
  #show(track: RemoteTrack): void {
    const element = track.attach();
    // Starts at 640 wide and, by the ratio, 360 high. With adaptive streaming this is the size of
    // picture that is asked for first.
    element.style.cssText = 'position: fixed; top: 0; left: 0; width: 640px; aspect-ratio: 16 / 9';
    document.body.append(element);
  }
}

setLogLevel('warn');
// Makes the object reachable as visitor for the functions that tests evaluate in this page.
Object.assign(globalThis, { visitor: new VisitorPage() });
