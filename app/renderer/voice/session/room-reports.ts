/*
 * Collects what happens to the tracks of one media room and passes it on in two ways: sound goes
 * as events to the room's record, screens go to the streaming telemetry, if there is one. Viewers
 * and the user's own stream are remembered by track id, so that each start can be matched with its
 * stop. After close() delayed reports stay silent.
 */
import type { RemoteParticipant, RemoteTrack, RemoteTrackPublication } from 'livekit-client';
import { getAudioSettings } from '../../audio/audio-settings';
import type { TelemetryFields } from '../../core/connection-telemetry';
import type { StreamingTelemetry } from '../streaming-telemetry';
import type { VoiceChannelState } from '../voice-channel';
import { audioOf } from './participant-audio';
import { participantUserId } from './participant-id';
import { followReceivedSound, publicationFields } from './received-sound';
import type { SharedScreen } from './screen-share';

/**
 * record and state are also called detached from this object, so they must not depend on 'this'.
 */
export interface ReportedRoom {
  readonly channelId: string;
  readonly voiceSessionId: string;
  readonly streaming: StreamingTelemetry | undefined;
  state(): VoiceChannelState;
  record(fields: TelemetryFields): void;
}

/** What telemetry gets to know of a media room. */
export class RoomReports {
  private isClosed = false;
  /**
   * The track last reported as started, needed because the end of sharing arrives as null and no
   * longer names it.
   */
  private ownScreenSid: string | undefined;
  /**
   * Screens with a running viewer. An id leaves the set when its viewer is stopped.
   */
  private readonly screenSids = new Set<string>();

  constructor(private readonly room: ReportedRoom) {}

  microphonePublished(publication: RemoteTrackPublication, { identity }: RemoteParticipant): void {
    // Reads the publication when it runs, so the second report shows what the first two seconds
    // have changed, for example whether the track is subscribed by then.
    const report = (source_error_code: string) => {
      if (this.isClosed) return;
      const fields = publicationFields(publication, identity);
      const event_name = 'audio_playback_diagnostic';
      this.room.record({ event_name, source_error_code, ...fields, outcome: 'success' });
    };
    report('remote_audio_publication_observed');
    // The timer is not cancelled on close; the check of isClosed at its start makes a late report
    // do nothing.
    setTimeout(report, 2_000, 'remote_audio_publication_after_2s');
  }

  soundReceived(
    track: RemoteTrack,
    publication: RemoteTrackPublication,
    participant: RemoteParticipant,
  ): void {
    const { record, state } = this.room;
    void followReceivedSound({
      track,
      publication,
      identity: participant.identity,
      isOver: () => this.isClosed,
      // Evaluated for each sample, so a change of volume or deafness during the half minute shows
      // in the next one. The identity is reduced to the user's id first, because the settings are
      // kept per person and not per session.
      wishes: () => {
        const { participantAudio, deafened } = state();
        const { muted, volume } = audioOf(participantAudio, participantUserId(participant));
        return {
          participant_muted: muted,
          participant_volume: volume,
          deafened,
          // The service refuses more, though people can be made louder.
          output_volume: Math.min(1, getAudioSettings().outputVolume),
        };
      },
      record,
    });
  }

  screenReceived(
    track: RemoteTrack,
    { trackSid, videoQuality }: RemoteTrackPublication,
    senderUserId: string,
  ): void {
    const { streaming, channelId, voiceSessionId } = this.room;
    // Noted even without streaming telemetry, which keeps the release below the same in both
    // cases.
    this.screenSids.add(trackSid);
    streaming?.startViewer({
      channelId,
      senderUserId,
      voiceSessionId,
      trackSid,
      track,
      requestedLayer: 'auto',
      selectedLayer: videoQuality === undefined ? 'auto' : String(videoQuality),
    });
  }

  screenReleased(trackSid: string | undefined): void {
    // delete() is true only for an id that is still noted, so releasing a screen twice, or one
    // that was never received, stops no viewer.
    if (trackSid && this.screenSids.delete(trackSid)) this.room.streaming?.stopViewer(trackSid);
  }

  ownScreenChanged(screen: SharedScreen | null): void {
    const { streaming, channelId, voiceSessionId } = this.room;
    // The former stream is ended before the new one is noted. This covers a change from one screen
    // to another as well as the end, where screen is null and nothing is started.
    if (this.ownScreenSid) streaming?.stopSender(this.ownScreenSid);
    this.ownScreenSid = screen?.trackSid;
    if (!screen) return;
    const { track, trackSid, requested } = screen;
    const senderParameters = track.sender?.getParameters();
    streaming?.startSender({ channelId, voiceSessionId, trackSid, track, requested, senderParameters });
  }

  reconnect(status: 'started' | 'succeeded' | 'disconnected'): void {
    this.room.streaming?.recordReconnect(status);
  }

  close(): void {
    this.isClosed = true;
    // Ends the viewers only. The user's own stream ends through ownScreenChanged(null).
    for (const trackSid of [...this.screenSids]) this.screenReleased(trackSid);
  }
}
