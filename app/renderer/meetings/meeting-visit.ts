/*
 * Keeps one user in a LiveKit room and mirrors what happens there into a zustand store.
 * Construction attaches the room and settings listeners; `connect` then joins, opens the
 * microphone and starts polling for raised hands. Room events, the user's own captures and the
 * audio settings report through `show`, which drops changes once `closing` is aborted. Camera and
 * screen run through OwnVideo and remote sound through RemoteAudioPlayback. When the room ends,
 * the visit merely reports it through `lost`; calling `close` is left to the owner.
 */
import {
  DisconnectReason,
  LocalAudioTrack,
  type RemoteAudioTrack,
  type RemoteParticipant,
  type RemoteTrack,
  Room,
  RoomEvent,
  setLogLevel,
  Track,
} from 'livekit-client';
import { createStore } from 'zustand/vanilla';
import { subscribeAudioSettings, updateAudioSettings } from '../audio/audio-settings';
import type { Publisher } from '../audio/live/published-capture';
import { RemoteAudioPlayback } from '../audio/live/remote-audio-playback';
import { roomReconnectPolicy } from '../audio/live/room-reconnect-policy';
import { RoomTracks } from '../audio/live/room-tracks';
import { outputSinkId } from '../audio/output-device';
import { SleepWatch } from '../core/sleep-watch';
import { UserError } from '../core/user-error';
import { startMeetingVideoDiagnostics } from './diagnostics/meeting-video-diagnostics';
import { failScreenShare } from './fail-screen-share';
import type { MeetingMicrophone } from './meeting-microphone';
import { type MeetingPerson, peopleIn } from './meeting-people';
import { statusOf } from './meeting-request';
import type { MeetingJoinResult, MeetingsClient } from './meetings-client';
import { OwnVideo } from './own-video';
import { poll } from './poll';

// The client writes the names of rooms and people into its log.
setLogLevel('warn');

/**
 * The pause between two readings, counted from the end of the last one, so a slow answer lowers
 * the rate instead of piling up requests.
 */
const HANDS_INTERVAL_MS = 2000;
const LONGEST_OUTAGE_MS = 60_000;
/**
 * One shared empty set: a refused reading that follows another puts the same object back, so a
 * comparison by reference sees no change.
 */
const NO_HANDS: ReadonlySet<string> = new Set();
/** What the media client would ask for by itself. */
const CAMERA = { width: { ideal: 1280 }, height: { ideal: 720 }, frameRate: { ideal: 30 } };
const OUTPUT_FAILED = 'Вывод звука не подтверждён. Выберите другое устройство или повторите выбор выхода.';

export interface MeetingVisitServices {
  readonly client: Pick<MeetingsClient, 'raisedHands' | 'raiseHand'>;
  readonly link: string;
  readonly displayName: string;
  /**
   * The result of a join that the service has already granted. Besides the room's address and
   * token it holds the `leaveToken`, which the calls about hands need.
   */
  readonly access: MeetingJoinResult;
  showStatus(text: string): void;
  showError(text: string): void;
  /** The room has ended and doesn't come back. `isDismissed` when the service has ended it. */
  lost(isDismissed: boolean): void;
}

export interface MeetingVisitState {
  /** The user comes first. */
  readonly people: readonly MeetingPerson[];
  /**
   * Identities of participants, the user's own included. The set is replaced, not changed in
   * place, because `readHands` notices a local change by comparing references.
   */
  readonly raisedHands: ReadonlySet<string>;
  readonly isReconnecting: boolean;
  /** The page may not play sound before the user has clicked. */
  readonly audioBlocked: boolean;
  /** The chosen audio output could not be used. */
  readonly outputUnavailable: boolean;
  /**
   * `muted` is also the value before any microphone has been sent; `unavailable` comes from
   * `dropMicrophone`.
   */
  readonly microphone: 'on' | 'muted' | 'unavailable';
  readonly cameraOn: boolean;
  readonly screenShareOn: boolean;
  readonly screenShareAudioOn: boolean;
}

/** One participation in a meeting, from joining to leaving. It ends as a whole; afterwards it reports nothing. */
export class MeetingVisit {
  readonly state = createStore<MeetingVisitState>(() => ({
    people: [],
    raisedHands: NO_HANDS,
    isReconnecting: false,
    audioBlocked: false,
    outputUnavailable: false,
    microphone: 'muted',
    cameraOn: false,
    screenShareOn: false,
    screenShareAudioOn: false,
  }));
  /**
   * Unpublishing must not stop local tracks: the microphone's stream belongs to whoever has opened
   * it and is theirs to close.
   */
  private readonly room = new Room({
    adaptiveStream: true,
    dynacast: true,
    singlePeerConnection: false,
    stopLocalTrackOnUnpublish: false,
    // The host asks the page to leave also when the window only goes to the tray.
    disconnectOnPageLeave: false,
    reconnectPolicy: roomReconnectPolicy(LONGEST_OUTAGE_MS),
  });
  /**
   * Fields are initialised in the order written, so `room` has to precede `tracks`, `tracks` the
   * `publisher`, and the `publisher` both OwnVideo fields.
   */
  private readonly tracks = new RoomTracks(this.room);
  private readonly diagnostics = startMeetingVideoDiagnostics(this.room);
  /**
   * Its signal is the one mark that the visit is over: `isOver` reads it, and the polling and each
   * reading of hands receive it.
   */
  private readonly closing = new AbortController();
  /**
   * Acts only while reconnecting: an interruption reported before the wake was noticed gets a
   * second look, and `interrupted` can then give the visit up as lost.
   */
  private readonly sleep = new SleepWatch(() => this.state.getState().isReconnecting && this.interrupted());
  private readonly publisher: Publisher = {
    publishTrack: this.tracks.publishTrack,
    // A room that is being left takes its tracks with it.
    unpublishTrack: async (...track) => (this.isOver ? undefined : this.tracks.unpublishTrack(...track)),
  };
  private readonly camera = new OwnVideo(Track.Source.Camera, this.publisher, (cameraOn) =>
    this.show({ cameraOn }),
  );
  private readonly screen = new OwnVideo(
    Track.Source.ScreenShare,
    this.publisher,
    (screenShareOn, screenShareAudioOn) => this.show({ screenShareOn, screenShareAudioOn }),
  );
  private readonly voices = new RemoteAudioPlayback(
    // Other failures are attempts that a newer one has replaced.
    (_, error) =>
      (error as Error | undefined)?.name === 'NotAllowedError' && this.show({ audioBlocked: true }),
    undefined,
    (target) => this.fallBackTo(target),
  );
  private readonly unsubscribe = subscribeAudioSettings((next, previous) => {
    if (next.outputDeviceId !== previous.outputDeviceId) void this.applyOutputDevice();
    // With a voice in the room, a new input brings no message here. The hint is for a user who
    // isn't being heard and has to press the button.
    if (next.inputDeviceId !== previous.inputDeviceId && !this.voice) {
      this.services.showStatus(
        'Микрофон выбран. Нажмите «Микрофон», чтобы снова говорить без выхода из встречи.',
      );
    }
  });
  /** What the others hear of the user. */
  private voice: { readonly microphone: MeetingMicrophone; readonly track: LocalAudioTrack } | null = null;

  constructor(private readonly services: MeetingVisitServices) {
    // Before `connect`, so that events fired while joining already find their listeners.
    this.listen();
  }

  get leaveToken(): string {
    return this.services.access.leaveToken;
  }

  get isOver(): boolean {
    return this.closing.signal.aborted;
  }

  /**
   * A refused connection rejects to the caller before the microphone is opened. `close` may come
   * during either wait: the first check then spares the user an opened microphone, the second ends
   * before people and hands are read.
   */
  async connect(openMicrophone: () => Promise<MeetingMicrophone | null>): Promise<void> {
    const { serverUrl, participantToken } = this.services.access;
    await this.room.connect(serverUrl, participantToken);
    if (this.isOver) return;
    const microphone = await openMicrophone();
    if (microphone) await this.send(microphone);
    if (this.isOver) return;
    this.showPeople();
    // Not awaited: the polling runs until `closing` is aborted, so `connect` would otherwise last
    // as long as the visit.
    void poll(() => this.readHands(), HANDS_INTERVAL_MS, this.closing.signal);
  }

  /** Takes effect at once, and waits for nothing. The microphone is closed by whoever has opened it. */
  close(): void {
    if (this.isOver) return;
    // Comes first because the steps below may call back. Whatever the camera or screen still
    // reports through `show`, or unpublishes through `publisher`, now has no effect.
    this.closing.abort();
    this.sleep.stop();
    this.camera.stop();
    this.screen.stop();
    this.unsubscribe();
    this.diagnostics.finish();
    void this.voices.clear(true);
    // Removed before disconnecting, so that the Disconnected event of a wanted leave doesn't reach
    // `lost`.
    this.room.removeAllListeners();
    this.room.disconnect().catch(() => {});
  }

  get hasMicrophone(): boolean {
    return this.voice !== null;
  }

  /** Takes effect at once, whatever the network does. */
  toggleMute(): void {
    const { voice } = this;
    if (!voice) return;
    const isMuted = this.state.getState().microphone === 'on';
    // The capture and the state change first; telling the room comes last and isn't awaited.
    // Should a TrackMuted event follow, it sets the same values again.
    voice.microphone.setMuted(isMuted);
    this.show({ microphone: isMuted ? 'muted' : 'on' });
    void (isMuted ? voice.track.mute() : voice.track.unmute());
  }

  /**
   * Publishes the first audio track of the stream; without one, or after `close`, nothing happens.
   * `voice` is set only once publishing has succeeded, so until then `hasMicrophone` is false and
   * `toggleMute` does nothing. A failed publishing rejects to the caller.
   */
  async send(microphone: MeetingMicrophone): Promise<void> {
    const [source] = microphone.stream?.getAudioTracks() ?? [];
    if (!source || this.isOver) return;
    // `true` marks the track as supplied by the application, not captured by LiveKit.
    const track = new LocalAudioTrack(source, undefined, true);
    const options = { source: Track.Source.Microphone };
    // Stored as a promise before it is awaited, so whoever holds the microphone can also wait for
    // a publishing still under way.
    microphone.publication = this.publisher.publishTrack(track, options).then(() => track);
    await microphone.publication;
    // It may have been unplugged or switched off meanwhile.
    if (!microphone.stream) return this.unpublish(track);
    this.voice = { microphone, track };
    // Only now a browser may allow the chosen headphones.
    void this.applyOutputDevice();
    this.show({ microphone: 'on' });
    this.showPeople();
  }

  /** The user can open another one. */
  dropMicrophone(): void {
    const { voice } = this;
    // Cleared before unpublishing, so that a late mute event for the departing track no longer
    // matches `voice`.
    this.voice = null;
    if (voice) this.unpublish(voice.track);
    this.show({ microphone: 'unavailable' });
  }

  private unpublish(track: LocalAudioTrack): void {
    // Nobody waits for the result, so a failure is swallowed here and doesn't become an unhandled
    // rejection.
    this.publisher.unpublishTrack(track, false).catch(() => {});
  }

  async startCamera(): Promise<void> {
    try {
      // Refused permission, a missing device and failed publishing all end in the same UserError;
      // the original error stays attached as its cause.
      await this.camera.start(() => navigator.mediaDevices.getUserMedia({ video: CAMERA }));
    } catch (cause) {
      throw new UserError(
        'Не удалось включить камеру. Проверьте разрешение и устройство. Вы остались во встрече.',
        { cause },
      );
    }
  }

  stopCamera(): void {
    this.camera.stop();
  }

  async shareScreen(withSound: boolean): Promise<void> {
    try {
      await this.screen.start(() =>
        navigator.mediaDevices.getDisplayMedia({ video: { frameRate: 30 }, audio: withSound }),
      );
    } catch (cause) {
      // Dismissing the system's picker rejects like a refusal, so this counts as the user's
      // choice: it gives a status text, and the caller sees no error.
      if (cause instanceof DOMException && ['NotAllowedError', 'AbortError'].includes(cause.name)) {
        this.services.showStatus('Показ экрана не начат. Вы можете повторить выбор.');
        return;
      }
      failScreenShare(cause);
    }
  }

  stopScreen(): void {
    this.screen.stop();
  }

  /**
   * Shows what the service has answered, not what was asked for: if raising is requested and
   * `false` comes back, the hand stays down.
   */
  async toggleHand(): Promise<void> {
    const { client, link } = this.services;
    const { identity } = this.room.localParticipant;
    const isRaised = this.state.getState().raisedHands.has(identity);
    const isNowRaised = await client.raiseHand(link, this.leaveToken, !isRaised);
    // Read again after the wait, since a poll may have replaced the set meanwhile. Being a new
    // object, it also makes a `readHands` under way discard its older answer.
    const raisedHands = new Set(this.state.getState().raisedHands);
    if (isNowRaised) raisedHands.add(identity);
    else raisedHands.delete(identity);
    this.show({ raisedHands });
  }

  /**
   * Has to run from a user gesture, or the browser may refuse again. The flag then follows what
   * the room reports, not the mere attempt.
   */
  async resumeAudio(): Promise<void> {
    await this.room.startAudio();
    this.show({ audioBlocked: !this.room.canPlaybackAudio });
  }

  /**
   * Failures end in `fail`, so callers that don't wait for it leave no unhandled rejection.
   */
  async applyOutputDevice(): Promise<void> {
    try {
      await this.voices.setOutputDevice(outputSinkId());
      this.show({ outputUnavailable: false });
    } catch {
      this.fail(`Не удалось выбрать аудиовыход. ${OUTPUT_FAILED}`);
    }
  }

  /**
   * With `default` the setting itself is rewritten, so the lost device is no longer the chosen
   * one. With `null` the setting stays and only the failure is shown.
   */
  private fallBackTo(target: 'default' | null): void {
    if (this.isOver) return;
    if (target === null) {
      this.fail(`Аудиовыход недоступен. ${OUTPUT_FAILED}`);
    } else {
      // The changed id comes back through the settings subscription, so `applyOutputDevice` runs
      // for it and clears `outputUnavailable` when it succeeds.
      updateAudioSettings({ outputDeviceId: target });
      this.services.showError('Выбранный аудиовыход недоступен. Звук направлен на системное устройство.');
    }
  }

  private fail(text: string): void {
    // `show` has this check too, but `showError` goes straight to the services and would otherwise
    // still speak after leaving.
    if (this.isOver) return;
    this.show({ outputUnavailable: true });
    this.services.showError(text);
  }

  /**
   * Every change this class makes to the state passes here, so late promises can't alter a closed
   * visit.
   */
  private show(change: Partial<MeetingVisitState>): void {
    if (!this.isOver) this.state.setState(change);
  }

  /**
   * An arrow function, because `listen` hands it to the room without its object.
   */
  private readonly showPeople = () => {
    const { people } = this.state.getState();
    this.show({ people: peopleIn(this.room, this.services.displayName, people) });
  };

  private async readHands(): Promise<void> {
    const { client, link } = this.services;
    // Kept for its reference. Polls don't overlap, so a different set after the wait means that
    // `toggleHand` has stepped in.
    const { raisedHands } = this.state.getState();
    try {
      const hands = await client.raisedHands(link, this.leaveToken, this.closing.signal);
      // The user has raised or lowered their own since.
      if (this.state.getState().raisedHands !== raisedHands) return;
      // Equal sizes with every member known mean equal sets: {a, b} against {a, c} passes on size
      // but fails on b. An unchanged answer keeps the old object, so subscribers aren't woken at
      // each poll.
      const isSame = hands.size === raisedHands.size && [...hands].every((one) => raisedHands.has(one));
      if (!isSame) this.show({ raisedHands: hands });
    } catch (error) {
      // These refusals clear the hands. Other failures, including those without a status, which
      // count as 0, keep the last known hands until the next round. Nothing is rethrown, because
      // an error would end the polling for good.
      if ([401, 403, 410].includes(statusOf(error) ?? 0)) this.show({ raisedHands: NO_HANDS });
    }
  }

  private listen(): void {
    const { room, services, showPeople } = this;
    const interrupted = () => this.interrupted();
    // One rebuild of the list serves all of these events; those that need further steps have their
    // own handlers below.
    for (const event of [
      RoomEvent.ParticipantConnected,
      RoomEvent.ParticipantDisconnected,
      RoomEvent.TrackUnmuted,
      RoomEvent.LocalTrackPublished,
      RoomEvent.LocalTrackUnpublished,
      RoomEvent.TrackPublished,
      RoomEvent.TrackUnpublished,
      RoomEvent.ParticipantNameChanged,
      RoomEvent.ActiveSpeakersChanged,
    ] as const) {
      room.on(event, showPeople);
    }
    room
      .on(RoomEvent.TrackMuted, (publication) => {
        // The organizer may have done it.
        if (publication.track && publication.track === this.voice?.track) {
          this.voice.microphone.setMuted(true);
          // Without this, the next `toggleMute` would read `on` and mute a second time instead of
          // unmuting.
          this.show({ microphone: 'muted' });
        }
        showPeople();
      })
      .on(RoomEvent.TrackSubscribed, (track, _publication, participant) => {
        if (track.kind === Track.Kind.Audio) this.play(track as RemoteAudioTrack, participant);
        showPeople();
      })
      .on(RoomEvent.TrackUnsubscribed, (track, _publication, participant) => {
        if (track.kind === Track.Kind.Audio) {
          this.voices.remove(soundOf(track, participant), track.mediaStreamTrack);
        }
        // Without an argument, `detach` releases every element that the track is attached to.
        track.detach();
        showPeople();
      })
      .on(RoomEvent.AudioPlaybackStatusChanged, () => this.show({ audioBlocked: !room.canPlaybackAudio }))
      // Without a network, the client first misses the service, and only much later the sound.
      .on(RoomEvent.SignalReconnecting, interrupted)
      .on(RoomEvent.Reconnecting, interrupted)
      .on(RoomEvent.Reconnected, () => {
        this.show({ isReconnecting: false });
        services.showStatus('Вы во встрече');
        showPeople();
      })
      .on(RoomEvent.Disconnected, (reason) =>
        services.lost(
          reason === DisconnectReason.PARTICIPANT_REMOVED || reason === DisconnectReason.ROOM_DELETED,
        ),
      );
  }

  /**
   * May run several times in one outage, as two room events and the sleep watch lead here. Right
   * after waking it reports the visit as lost without waiting for the client's own attempts.
   */
  private interrupted(): void {
    const { services, sleep } = this;
    if (sleep.hasJustWoken) {
      services.lost(false);
      return;
    }
    this.show({ isReconnecting: true });
    services.showStatus('Восстанавливаем соединение…');
  }

  private play(track: RemoteAudioTrack, participant: RemoteParticipant): void {
    void this.voices.connect(soundOf(track, participant), track.mediaStreamTrack, {
      volume: 100,
      muted: false,
      deafened: false,
      outputVolume: 1,
      sinkId: outputSinkId(),
      // Lets the playback find out that the visit has ended since the track was handed over.
      isCurrent: () => !this.isOver,
      attachNative: () => track.attach(),
      detachNative: (element) => void track.detach(element),
    });
  }
}

/** Somebody's voice and the sound of their screen play side by side. */
const soundOf = (track: RemoteTrack, { identity }: RemoteParticipant): string =>
  `${identity}:${track.source}`;
