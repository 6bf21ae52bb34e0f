/*
 * Records how the camera and screen videos of a room are doing. Room and page events are
 * journalled as they happen, while a timer samples each video's state, statistics and display. A
 * sample first turns ids into pseudonyms, which the event handlers then look up in the shared map
 * of tracks. Much of this is asynchronous, so the journal's finished state is checked again after
 * waiting. At the end the journal is handed to the store.
 */
import {
  type LocalTrackPublication,
  type Participant,
  type RemoteTrackPublication,
  type Room,
  RoomEvent,
  Track,
  type TrackPublication,
} from 'livekit-client';
import { DiagnosticsJournal, pseudonymizeDiagnosticsId, SAMPLE_INTERVAL_MS } from './diagnostics-journal';
import { DisplaySampler } from './display-sampler';
import { journalFinished, journalStarted } from './meeting-diagnostics-store';
import { VideoStatsNormalizer, type VideoStatsSample } from './video-stats-normalizer';

const MOST_TRACKS = 16;
const MOST_PEOPLE = 16;
const MOST_ELEMENTS = 2;

export interface MeetingDiagnosticsHandle {
  finish(): void;
}

/** Keeps a journal of the room's videos, without their content. */
export function startMeetingVideoDiagnostics(room: Room): MeetingDiagnosticsHandle {
  return new VideoRecorder(room);
}

/**
 * Null for everything else, microphones included. The result also serves as a filter.
 */
const sourceOf = ({ source }: TrackPublication): 'camera' | 'screen' | null =>
  source === Track.Source.Camera ? 'camera' : source === Track.Source.ScreenShare ? 'screen' : null;

/** What is known of one publication since it was first seen. */
class KnownTrack {
  /**
   * Kept for each publication, so that the counters of different tracks do not mix.
   */
  readonly normalizer = new VideoStatsNormalizer();
  /**
   * Counts the media tracks seen so far: 0 before the first, 1 with it, 2 after a replacement.
   */
  generation = 0;
  /**
   * No state serializes to an empty text, so the first one is written in any case.
   */
  lastState = '';
  lastLayers: string | null = null;
  private mediaTrack: MediaStreamTrack | null = null;

  constructor(readonly pseudonym: string) {}

  /**
   * A missing media track is not counted, nor is the same one when it returns.
   */
  see(mediaTrack: MediaStreamTrack | undefined): void {
    if (!mediaTrack || mediaTrack === this.mediaTrack) return;
    this.mediaTrack = mediaTrack;
    this.generation += 1;
  }
}

class VideoRecorder implements MeetingDiagnosticsHandle {
  private readonly journal = new DiagnosticsJournal();
  private readonly displays = new DisplaySampler();
  /** By the id of the publication. */
  private readonly tracks = new Map<string, KnownTrack>();
  private readonly closing = new AbortController();
  private readonly timer: ReturnType<typeof setInterval>;
  private isSampling = false;

  constructor(private readonly room: Room) {
    // The store compares this function by identity at the end, so finish has to pass the same one.
    journalStarted(this.journal.snapshot);
    this.listenToRoom();
    this.listenToPage();
    this.journal.append('started', { hidden: document.hidden });
    this.timer = setInterval(this.sample, SAMPLE_INTERVAL_MS);
    // Gives a first sample without waiting for the interval.
    void this.sample();
  }

  finish(): void {
    if (this.journal.isFinished) return;
    // Comes first, so that a sample still in progress finds the journal finished. The store is
    // told last, when the closing entry is already included.
    this.journal.finish();
    clearInterval(this.timer);
    this.closing.abort();
    this.displays.close();
    this.tracks.clear();
    journalFinished(this.journal.snapshot);
  }

  private listenToPage(): void {
    const { journal } = this;
    const { signal } = this.closing;
    const seen = () => journal.append('visibility', { hidden: document.hidden });
    document.addEventListener('visibilitychange', seen, { signal });
    for (const event of ['online', 'offline', 'pagehide', 'pageshow']) {
      window.addEventListener(event, () => journal.append(event), { signal });
    }
  }

  /** The journal ignores what comes after its end. */
  private listenToRoom(): void {
    const { journal } = this;
    // Builds a handler that passes over publications other than camera and screen. Before a sample
    // has met the track its pseudonym is undefined, and JSON then leaves the key out.
    const report = (event: string) => (publication: TrackPublication) => {
      const source = sourceOf(publication);
      if (source) journal.append(event, { track: this.pseudonymOf(publication), source });
    };
    this.room
      .on(RoomEvent.Connected, () => {
        journal.append('connected');
        // The room has its name now, so it can be identified at once.
        void this.sample();
      })
      .on(RoomEvent.Reconnecting, () => journal.append('reconnecting'))
      .on(RoomEvent.SignalReconnecting, () => journal.append('signal-reconnecting'))
      .on(RoomEvent.Reconnected, () => journal.append('reconnected'))
      .on(RoomEvent.ConnectionQualityChanged, (quality, { isLocal: local }) =>
        journal.append('connection-quality', { quality, local }),
      )
      .on(RoomEvent.Disconnected, (reason) => journal.append('disconnected', { reason }))
      .on(RoomEvent.TrackMuted, report('track-muted'))
      .on(RoomEvent.TrackUnmuted, report('track-unmuted'))
      .on(RoomEvent.TrackSubscribed, (_track, publication) => report('track-subscribed')(publication))
      .on(RoomEvent.TrackUnsubscribed, (_track, publication) => report('track-unsubscribed')(publication))
      .on(RoomEvent.LocalTrackPublished, report('track-published'))
      .on(RoomEvent.LocalTrackUnpublished, report('track-unpublished'))
      .on(RoomEvent.TrackStreamStateChanged, (publication, state) => {
        if (state === Track.StreamState.Unknown) return;
        journal.append('sfu-stream-state', { track: this.pseudonymOf(publication), state });
      });
  }

  /**
   * Gives undefined for an unknown track and never falls back to the real id.
   */
  private pseudonymOf({ trackSid }: TrackPublication): string | undefined {
    return this.tracks.get(trackSid)?.pseudonym;
  }

  private readonly sample = async (): Promise<void> => {
    const { journal, room } = this;
    // Hashing and statistics may take longer than the interval. A tick during a running sample is
    // skipped, not queued.
    if (this.isSampling || journal.isFinished) return;
    this.isSampling = true;
    try {
      this.displays.forgetRemoved();
      // Before the connection it has no name.
      if (room.name && !journal.isIdentified) {
        await journal.identify(room.name, room.localParticipant.identity);
      }
      await this.sampleTracks();
    } catch {
      // The error ends here, so the flag below is always reset and the next tick can try again.
      journal.append('sample-unavailable');
    }
    this.isSampling = false;
  };

  private async sampleTracks(): Promise<void> {
    const publications = this.publications();
    // Pseudonyms are made at the same time, but the tracks are sampled one after another, which
    // keeps their entries in the order of the publications.
    const known = await Promise.all(publications.map((publication) => this.know(publication)));
    for (const [index, publication] of publications.entries()) {
      if (this.journal.isFinished) return;
      await this.sampleTrack(publication, known[index]!);
    }
    if (this.journal.isFinished) return;
    // Whatever is not in this sample's list counts as removed, also a publication that the limits
    // have pushed out. If it comes back, it starts over as a new track with the same pseudonym.
    const sids = new Set(publications.map(({ trackSid }) => trackSid));
    for (const [sid, { pseudonym: track }] of this.tracks) {
      if (sids.has(sid)) continue;
      this.journal.append('track-removed', { track });
      this.tracks.delete(sid);
    }
  }

  /**
   * The local participant comes first, so the limit on tracks cuts off remote videos before the
   * user's own. The limit on people applies to the others only.
   */
  private publications(): TrackPublication[] {
    const { localParticipant, remoteParticipants } = this.room;
    const people: Participant[] = [
      localParticipant,
      ...[...remoteParticipants.values()].slice(0, MOST_PEOPLE),
    ];
    return people
      .flatMap(({ trackPublications }) => [...trackPublications.values()])
      .filter(sourceOf)
      .slice(0, MOST_TRACKS);
  }

  private async know({ trackSid }: TrackPublication): Promise<KnownTrack> {
    const known =
      this.tracks.get(trackSid) ?? new KnownTrack(await pseudonymizeDiagnosticsId(this.room.name, trackSid));
    // Finishing clears the map, and a hash that completes afterwards must not fill it again.
    if (!this.journal.isFinished) this.tracks.set(trackSid, known);
    return known;
  }

  private async sampleTrack(publication: TrackPublication, known: KnownTrack): Promise<void> {
    const { journal } = this;
    const state = describe(publication, known);
    const stateText = JSON.stringify(state);
    // Written only when something differs from the previous sample, so changes stand out among the
    // regular samples.
    if (stateText !== known.lastState) journal.append('track-state', state);
    known.lastState = stateText;

    const video = (publication as LocalTrackPublication | RemoteTrackPublication).videoTrack;
    // Without a video, as before a subscription, the state above is all there is to record.
    if (!video) return;
    const { track, source, direction } = state;
    try {
      const report = await video.getRTCStatsReport();
      const measurements = known.normalizer.normalize(report, direction);
      this.reportLayers(state, known, measurements);
      const shown = video.attachedElements.slice(0, MOST_ELEMENTS) as HTMLVideoElement[];
      // Only these three settings are taken; others, such as the device id, stay out of the
      // journal.
      const { frameRate: configuredFps, width, height } = video.mediaStreamTrack.getSettings();
      journal.append('sample', {
        ...state,
        statsAvailable: report !== undefined,
        measurements,
        display: shown.map((element) => this.displays.sample(element)),
        ...(direction === 'send' && { capture: { configuredFps, width, height } }),
      });
    } catch {
      // A failure concerns this track alone, and the remaining ones are still sampled.
      journal.append('stats-unavailable', { track, source, direction });
    }
  }

  private reportLayers(
    { track, direction, source }: ReturnType<typeof describe>,
    known: KnownTrack,
    measurements: readonly VideoStatsSample[],
  ): void {
    // A report without measurements leaves the remembered layers alone, so a gap is not taken for
    // a change.
    if (measurements.length === 0) return;
    const layers = measurements.map(({ layer, width, height, active }) => ({ layer, width, height, active }));
    const text = JSON.stringify(layers);
    // The first observation is only remembered. If a layer then goes from 640 to 320 pixels wide,
    // the texts differ and the new layers are journalled.
    if (known.lastLayers !== null && known.lastLayers !== text) {
      const evidence = 'rtp-dimensions-or-active-encoding';
      this.journal.append('layer-observation-changed', { track, direction, source, evidence, layers });
    }
    known.lastLayers = text;
  }
}

/**
 * Returns plain values without ids, in a fixed key order, because the caller compares states by
 * their JSON text.
 */
function describe(publication: TrackPublication, known: KnownTrack) {
  const { track, isLocal, isSubscribed: subscribed, isMuted: muted } = publication;
  const media = track?.mediaStreamTrack;
  // Has to happen before the generation is read below, or a replaced media track would show up one
  // sample late.
  known.see(media);
  const quality = isLocal ? undefined : (publication as RemoteTrackPublication).videoQuality;
  const streamState = track?.streamState;
  const direction = isLocal ? ('send' as const) : ('receive' as const);
  return {
    track: known.pseudonym,
    source: sourceOf(publication),
    direction,
    published: true,
    subscribed,
    muted,
    trackGeneration: known.generation || undefined,
    requestedQuality: quality !== undefined && quality <= 2 ? quality : undefined,
    streamState: streamState === Track.StreamState.Unknown ? undefined : streamState,
    enabled: media?.enabled,
    captureMuted: media?.muted,
    readyState: media?.readyState,
  };
}
