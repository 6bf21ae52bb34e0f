/*
 * Wraps one livekit `Room` and turns its events into changes of the voice state and calls to the
 * surroundings. Listeners are attached in the constructor, so tracks that arrive during `connect`
 * are handled already. Received sound goes to `RemoteVoices` and received pictures into
 * `videoStreams`, while microphone, camera and screen are sent through the `publisher` wrapper.
 * `isClosed` is shared by the callbacks and keeps late ones quiet. An instance serves one
 * connection: after its first disconnect nothing can be published through it.
 */
import type { VoiceAccess } from '@nadri/api-client';
import {
  ConnectionState,
  DisconnectReason,
  type Participant,
  type RemoteAudioTrack,
  type RemoteParticipant,
  type RemoteTrack,
  type RemoteTrackPublication,
  Room,
  RoomEvent,
  setLogLevel,
  Track,
  type TrackPublication,
} from 'livekit-client';
import type { Publisher } from '../../audio/live/published-capture';
import { roomReconnectPolicy } from '../../audio/live/room-reconnect-policy';
import { RoomTracks } from '../../audio/live/room-tracks';
import { reconnectPolicy } from '../../core/reconnect-loop';
import type { VideoStream, VoiceChannelState } from '../voice-channel';
import { Camera } from './camera';
import { ChosenDevices } from './chosen-devices';
import { participantUserId } from './participant-id';
import { RemoteVoices } from './remote-voices';
import { type ReportedRoom, RoomReports } from './room-reports';
import { ScreenShare, type ScreenSources, type SharedScreen } from './screen-share';
import { VoiceMicrophone } from './voice-microphone';

// The client writes the names of rooms and people into its log.
setLogLevel('error');

/**
 * `state` is read again for each change of a list, so a change given to `show` must be visible
 * there before the next event. Otherwise the next list is built from an old one and loses an
 * entry.
 */
export interface VoiceRoomSurroundings extends ReportedRoom {
  readonly sources: ScreenSources;
  /** Nothing is reported after `close`. */
  show(change: Partial<VoiceChannelState>): void;
  /**
   * The map replaces the former one as a whole; an empty map means that nobody speaks.
   */
  setSpeakers(levels: ReadonlyMap<string, number>): void;
  /**
   * Also follows changes of the chosen devices and carries no details, so the receiver has to read
   * `microphone` and `hasDeviceTrouble` itself.
   */
  microphoneChanged(): void;
  /** Sound and pictures are interrupted; the room tries to restore them. */
  interrupted(): void;
  restored(): void;
  /** The user may publish more than before. */
  rightsChanged(): void;
  /** The room has ended and doesn't come back. `isDismissed` when the service has ended it. */
  lost(isDismissed: boolean): void;
  /**
   * Comes once for a publication id, until that publication is withdrawn.
   */
  screenShareStarted(userId: string, publicationId: string): void;
}

/** One connection to the media server with everything that is sent and received on it. */
export class VoiceRoom {
  readonly microphone: VoiceMicrophone;
  readonly voices: RemoteVoices;
  private readonly devices: ChosenDevices;
  readonly camera: Camera;
  readonly screenShare: ScreenShare;
  /**
   * Must stay above `tracks` and `end`, whose initialisers use it. Unpublishing leaves a local
   * track running here, so whoever opened a capture also has to stop it.
   */
  private readonly room = new Room({
    // A minimised window may show a stream in a window of its own.
    adaptiveStream: { pauseVideoInBackground: false },
    dynacast: true,
    publishDefaults: { simulcast: true },
    singlePeerConnection: false,
    stopLocalTrackOnUnpublish: false,
    // The host asks the page to leave also when the window only goes to the tray.
    disconnectOnPageLeave: false,
    reconnectPolicy: roomReconnectPolicy(reconnectPolicy.maxDurationMs),
  });
  private readonly tracks = new RoomTracks(this.room);
  /**
   * Never resolves; it exists to lose or to break the race in `publisher`.
   */
  private readonly end = new Promise<never>((_resolve, reject) => {
    this.room.once(RoomEvent.Disconnected, () => reject(new Error('The media room has ended')));
  });
  private isClosed = false;
  /**
   * User ids from the last report, kept to tell who has just begun to speak.
   */
  private speakers: readonly string[] = [];
  /** Screens that were shared already when the user came, or that were announced. */
  private readonly knownScreens = new Set<string>();
  /**
   * False until `connect` is through and again during a reconnect. Screens published meanwhile are
   * noted in `knownScreens` but not announced.
   */
  private announcesScreens = false;
  private readonly reports: RoomReports;

  constructor(private readonly around: VoiceRoomSurroundings) {
    this.reports = new RoomReports(around);
    // The rejection would count as unhandled if the room ended while nothing was being published.
    this.end.catch(() => {});
    this.microphone = new VoiceMicrophone(this.publisher, {
      // The `||` skips the report once the room is closed.
      changed: () => this.isClosed || around.microphoneChanged(),
    });
    this.devices = new ChosenDevices(() => this.isClosed || around.microphoneChanged());
    this.voices = new RemoteVoices({ wishes: around.state, record: around.record });
    this.camera = new Camera(this.publisher, (track) => {
      if (this.isClosed) return;
      // The id is fixed, so another camera track replaces the former picture instead of standing
      // beside it.
      if (track) this.addStream({ ...this.ownStream, id: 'local:camera', source: 'camera', track });
      else this.hideStream('local:camera');
      around.show({ cameraEnabled: track !== null });
    });
    this.screenShare = new ScreenShare(this.publisher, around.sources, (screen) =>
      this.showOwnScreen(screen),
    );
    // Comes last because the handlers use the voices and reports created above.
    this.listen();
  }

  private showOwnScreen(screen: SharedScreen | null): void {
    // Stands before the check so that a screen that ends while the room closes still reaches the
    // reports; `close` shuts them after the screen share.
    this.reports.ownScreenChanged(screen);
    if (this.isClosed) return;
    if (screen) {
      this.addStream({ ...this.ownStream, id: 'local:screen', source: 'screen', track: screen.track });
    } else {
      this.hideStream('local:screen');
    }
    this.around.show({ screenShareEnabled: screen !== null, screenShareInfo: screen?.info ?? null });
  }

  private get publisher(): Publisher {
    const { tracks } = this;
    return {
      // The library would wait a long time for a room that has ended.
      publishTrack: (...track) => Promise.race([tracks.publishTrack(...track), this.end]),
      // A room that is being left takes its tracks with it.
      unpublishTrack: async (...track) => (this.isClosed ? undefined : tracks.unpublishTrack(...track)),
    };
  }

  /**
   * Read anew each time, because the local participant has no identity before the room has
   * connected.
   */
  private get ownStream() {
    return { userId: this.userId, local: true };
  }

  /** The user may be heard or hear on other devices than they believe. */
  get hasDeviceTrouble(): boolean {
    return this.microphone.hasTrouble || this.devices.isMissing;
  }

  /**
   * False also while the room is reconnecting by itself.
   */
  get isConnected(): boolean {
    return this.room.state === ConnectionState.Connected;
  }

  get userId(): string {
    return participantUserId(this.room.localParticipant);
  }

  /** The media server learns of a new right by itself, perhaps later than the user. */
  get maySpeak(): boolean {
    // Before the server has sent any permissions, the defaults make the answer false.
    const { canPublish = false, canPublishSources = [] } = this.room.localParticipant.permissions ?? {};
    // The permissions list holds protocol numbers, while `Track.Source` holds strings.
    const microphone = Track.sourceToProto(Track.Source.Microphone);
    // No list allows all.
    return canPublish && (canPublishSources.length === 0 || canPublishSources.includes(microphone));
  }

  /** Whether it never comes back. */
  get isOver(): boolean {
    // A room that hasn't connected yet is in this state too, so the answer means something only
    // after `connect`.
    return this.room.state === ConnectionState.Disconnected;
  }

  /** For a room that restores itself; returns whether it has done so. */
  async waitUntilConnected(limitMs: number, signal: AbortSignal): Promise<boolean> {
    // The state is polled every 50 ms, so an abort or the deadline is noticed up to about that
    // much later.
    const deadline = Date.now() + limitMs;
    while (!this.isConnected && !this.isOver && Date.now() < deadline && !signal.aborted) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    // False may mean a timeout, an ended room or an abort; a caller who needs to know which has to
    // check the signal.
    return this.isConnected;
  }

  /** With a signal this is one of several attempts, and gives up early. */
  async connect({ serverUrl, participantToken }: VoiceAccess, signal?: AbortSignal): Promise<void> {
    // Without a signal there is no limit here beyond the library's own.
    const limited =
      signal && AbortSignal.any([signal, AbortSignal.timeout(reconnectPolicy.liveKitTimeoutMs)]);
    // The room's `connect` isn't given the signal. Disconnecting ends the attempt and makes the
    // pending call reject.
    const stop = () => void this.room.disconnect();
    limited?.addEventListener('abort', stop);
    try {
      await this.room.connect(serverUrl, participantToken, { autoSubscribe: true });
    } finally {
      // The timeout fires even after a success, and with the listener still attached it would
      // disconnect a working room.
      limited?.removeEventListener('abort', stop);
    }
    // The user may have left while the connection was being made.
    if (this.isClosed) return;
    await this.startAudio();
    this.awaitScreens();
  }

  private async startAudio(): Promise<void> {
    const { room, around } = this;
    try {
      // Not awaited at once: the elements are unmuted within the call itself, and waiting for
      // playback first would let a deafened user hear the others meanwhile.
      const started = room.startAudio();
      // It has unmuted everybody.
      this.voices.apply();
      await started;
      const isLocked = !room.canPlaybackAudio;
      around.record({
        event_name: 'audio_playback_diagnostic',
        source_error_code: `livekit_audio_playback_${isLocked ? 'locked' : 'unlocked'}`,
        outcome: isLocked ? 'interrupted' : 'success',
      });
    } catch (error) {
      // A failure is only recorded, so `connect` still resolves and the user stays in the room.
      around.record({
        event_name: 'audio_graph_error',
        level: 'warn',
        source_error_code: 'livekit_start_audio_failed',
        outcome: 'interrupted',
        error,
      });
    }
  }

  /** From now on the user hears of new ones. */
  private awaitScreens(): void {
    for (const participant of this.room.remoteParticipants.values()) {
      for (const { trackSid, source } of participant.trackPublications.values()) {
        if (source === Track.Source.ScreenShare) this.knownScreens.add(trackSid);
      }
    }
    this.announcesScreens = true;
  }

  /** Stops all captures at once. */
  close(): void {
    // Set first, so that callbacks set off by the closings below change nothing in the state.
    this.isClosed = true;
    this.microphone.close();
    this.devices.close();
    this.camera.close();
    this.screenShare.stop();
    this.voices.close();
    this.reports.close();
    // Done before disconnecting, so that leaving on purpose isn't reported as a loss.
    this.room.removeAllListeners();
    // Without a network it takes seconds, and nothing depends on it.
    this.room.disconnect().catch(() => {});
  }

  private listen(): void {
    const { room, around } = this;
    room
      .on(RoomEvent.TrackSubscribed, (track, publication, participant) =>
        this.receive(track, publication, participant),
      )
      .on(RoomEvent.TrackUnsubscribed, (track, _publication, participant) => this.release(track, participant))
      .on(RoomEvent.TrackMuted, (publication, participant) => this.showMute(publication, participant))
      .on(RoomEvent.TrackUnmuted, (publication, participant) => this.showMute(publication, participant))
      .on(RoomEvent.TrackPublished, (publication, participant) => this.announce(publication, participant))
      .on(RoomEvent.TrackUnpublished, ({ trackSid }) => void this.knownScreens.delete(trackSid))
      .on(RoomEvent.TrackSubscriptionFailed, (trackSid, participant) =>
        around.record({
          event_name: 'audio_graph_error',
          level: 'error',
          source_error_code: 'remote_audio_subscription_failed',
          remote_participant_identity: participant.identity,
          remote_track_sid: trackSid,
          publication_subscribed: participant.trackPublications.get(trackSid)?.isSubscribed ?? false,
          outcome: 'failed',
        }),
      )
      .on(RoomEvent.ActiveSpeakersChanged, (speakers) => this.hear(speakers))
      .on(RoomEvent.ParticipantPermissionsChanged, (former, participant) => {
        // The first permissions have no former ones and are not a change.
        if (former && participant.isLocal) around.rightsChanged();
      })
      // The client keeps them among the speakers.
      .on(RoomEvent.ParticipantDisconnected, () => this.hear(room.activeSpeakers))
      .on(RoomEvent.Reconnecting, () => {
        // This also empties `speakers`, so whoever talks after the reconnect counts as having just
        // begun.
        this.hear([]);
        this.announcesScreens = false;
        this.reports.reconnect('started');
        around.interrupted();
      })
      .on(RoomEvent.Reconnected, () => {
        // Notes the screens that are present now before announcements are turned on again.
        this.awaitScreens();
        this.reports.reconnect('succeeded');
        around.restored();
      })
      .on(RoomEvent.Disconnected, (reason) => {
        // Follows the room's own `disconnect`, for example when an attempt is aborted; there the
        // rejected `connect` tells the caller.
        if (reason === DisconnectReason.CLIENT_INITIATED) return;
        this.hear([]);
        this.reports.reconnect('disconnected');
        // Only these two reasons count as a dismissal; a broken network, for instance, gives
        // false.
        around.lost(
          reason === DisconnectReason.PARTICIPANT_REMOVED || reason === DisconnectReason.ROOM_DELETED,
        );
      });
  }

  private receive(track: RemoteTrack, publication: RemoteTrackPublication, participant: RemoteParticipant) {
    const userId = participantUserId(participant);
    if (track.kind === Track.Kind.Video) {
      this.showVideo(publication, participant);
      if (track.source === Track.Source.ScreenShare) this.reports.screenReceived(track, publication, userId);
    } else if (track.source === Track.Source.ScreenShareAudio) {
      this.voices.playScreen(track as RemoteAudioTrack);
    } else {
      this.voices.play(userId, track as RemoteAudioTrack);
      // A track can be muted already when it arrives, and no mute event follows then. The call
      // also clears a mark left from an earlier track.
      this.showMute(publication, participant);
      this.reports.soundReceived(track, publication, participant);
    }
  }

  private release(track: RemoteTrack, participant: RemoteParticipant): void {
    if (track.kind === Track.Kind.Video) {
      track.detach();
      this.reports.screenReleased(track.sid);
      // The track's sid is the id under which `showVideo` added the picture. If a mute has hidden
      // it already, nothing changes.
      this.hideStream(track.sid);
    } else if (track.source === Track.Source.ScreenShareAudio) {
      this.voices.stopScreen(track as RemoteAudioTrack);
    } else {
      this.voices.stop(participantUserId(participant), track as RemoteAudioTrack);
    }
  }

  private showMute(publication: TrackPublication, participant: Participant): void {
    const { kind, source, isMuted, trackSid } = publication;
    if (kind === Track.Kind.Video) {
      // The user's own pictures are listed under `local:` ids, so a mute of their own track finds
      // nothing to hide here.
      if (isMuted) this.hideStream(trackSid);
      else if (!participant.isLocal) this.showVideo(publication as RemoteTrackPublication, participant);
      return;
    }
    if (source !== Track.Source.Microphone) return;
    const userId = participantUserId(participant);
    // Taking the user out first keeps each id single: with `a` and `b` listed, another mute of `b`
    // still gives `a`, `b`.
    const others = this.around.state().technicallyMutedUserIds.filter((one) => one !== userId);
    this.around.show({ technicallyMutedUserIds: isMuted ? [...others, userId] : others });
  }

  private showVideo(publication: RemoteTrackPublication, participant: Participant): void {
    const { videoTrack, trackSid, source } = publication;
    // An unmute may come before the subscription; `receive` shows the picture once there is a
    // track.
    if (!videoTrack) return;
    this.addStream({
      id: trackSid,
      userId: participantUserId(participant),
      source: source === Track.Source.ScreenShare ? 'screen' : 'camera',
      track: videoTrack as VideoStream['track'],
      local: false,
      publication,
    });
  }

  private addStream(stream: VideoStream): void {
    // A stream with the same id is replaced and moves to the end: adding A to A, B gives B, A.
    const others = this.around.state().videoStreams.filter(({ id }) => id !== stream.id);
    this.around.show({ videoStreams: [...others, stream] });
  }

  private hideStream(id: string | undefined): void {
    const { videoStreams } = this.around.state();
    const others = videoStreams.filter((stream) => stream.id !== id);
    // Unknown or undefined ids cause no state change.
    if (others.length < videoStreams.length) this.around.show({ videoStreams: others });
  }

  private announce(publication: RemoteTrackPublication, participant: RemoteParticipant): void {
    const { source, trackSid } = publication;
    if (source === Track.Source.Microphone) this.reports.microphonePublished(publication, participant);
    if (source !== Track.Source.ScreenShare || this.knownScreens.has(trackSid)) return;
    // Noted even when it isn't announced, so that the same publication stays quiet if it is
    // reported again after a reconnect.
    this.knownScreens.add(trackSid);
    if (this.announcesScreens) this.around.screenShareStarted(participantUserId(participant), trackSid);
  }

  private hear(speakers: readonly Participant[]): void {
    const { remoteParticipants } = this.room;
    // The local participant isn't among the remote ones and has to be let through separately.
    const present = speakers.filter((one) => one.isLocal || remoteParticipants.has(one.identity));
    const levels = new Map(present.map((one) => [participantUserId(one), one.audioLevel]));
    // If `a` spoke before and now `a` and `b` do, only `b` is passed on.
    for (const userId of levels.keys()) if (!this.speakers.includes(userId)) this.voices.speaks(userId);
    this.speakers = [...levels.keys()];
    this.around.setSpeakers(levels);
  }
}
