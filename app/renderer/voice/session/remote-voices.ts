import type { RemoteAudioTrack } from 'livekit-client';
import { getAudioSettings, replaceDevices, subscribeAudioSettings } from '../../audio/audio-settings';
import { RemoteAudioPlayback } from '../../audio/live/remote-audio-playback';
import { attachOutputSink, outputSinkId } from '../../audio/output-device';
import type { TelemetryFields } from '../../core/connection-telemetry';
import type { VoiceChannelState } from '../voice-channel';
import { audioOf } from './participant-audio';
import { playbackReport } from './playback-report';

interface RemoteVoicesServices {
  /** What the user wants to hear. */
  wishes(): Pick<VoiceChannelState, 'participantAudio' | 'deafened' | 'gameMode'>;
  record(fields: TelemetryFields): void;
}

/** Everything that is heard of a media room: the participants, and the sound of shared screens. */
export class RemoteVoices {
  private readonly playback = new RemoteAudioPlayback(
    (...issue) => this.services.record(playbackReport(...issue)),
    undefined,
    () => void replaceDevices('outputDeviceId'),
  );
  private readonly userIds = new Set<string>();
  private readonly screens = new Map<RemoteAudioTrack, { element: HTMLMediaElement; detach(): void }>();
  private readonly unsubscribe: () => void;

  constructor(private readonly services: RemoteVoicesServices) {
    this.unsubscribe = subscribeAudioSettings((next, previous) => {
      if (next.outputVolume !== previous.outputVolume || next.outputDeviceId !== previous.outputDeviceId) {
        this.apply();
      }
    });
    void this.playback.setGameMode(services.wishes().gameMode);
  }

  play(userId: string, track: RemoteAudioTrack): void {
    this.userIds.add(userId);
    void this.playback.connect(userId, track.mediaStreamTrack, {
      ...this.optionsFor(userId),
      attachNative: () => track.attach(),
      detachNative: (element) => void track.detach(element),
    });
  }

  stop(userId: string, track: RemoteAudioTrack): void {
    this.playback.remove(userId, track.mediaStreamTrack);
  }

  playScreen(track: RemoteAudioTrack): void {
    const element = track.attach();
    this.screens.set(track, { element, detach: attachOutputSink(element) });
    this.applyToScreen(element);
    // A page that may not play yet starts it with the room's other sound.
    element.play().catch(() => {});
  }

  stopScreen(track: RemoteAudioTrack): void {
    const screen = this.screens.get(track);
    if (!screen) return;
    this.screens.delete(track);
    screen.detach();
    track.detach(screen.element);
    screen.element.remove();
  }

  /** Making somebody louder only works once their sound has arrived, so it is tried again then. */
  speaks(userId: string): void {
    void this.playback.applyParticipantSettings(userId, {});
  }

  /** After the user's wishes for one person have changed. */
  applyTo(userId: string): void {
    void this.playback.applyParticipantSettings(userId, this.optionsFor(userId));
  }

  /** After the user's wishes for everybody have changed. */
  apply(): void {
    for (const userId of this.userIds) this.applyTo(userId);
    // Failures are reported.
    this.playback.setOutputDevice(outputSinkId()).catch(() => {});
    for (const { element } of this.screens.values()) this.applyToScreen(element);
  }

  setGameMode(gameMode: boolean): void {
    void this.playback.setGameMode(gameMode);
  }

  close(): void {
    this.unsubscribe();
    void this.playback.clear(true);
    for (const track of [...this.screens.keys()]) this.stopScreen(track);
  }

  private applyToScreen(element: HTMLMediaElement): void {
    element.muted = this.services.wishes().deafened;
    element.volume = Math.min(1, getAudioSettings().outputVolume);
  }

  private optionsFor(userId: string) {
    const { participantAudio, deafened } = this.services.wishes();
    const { outputVolume } = getAudioSettings();
    return { ...audioOf(participantAudio, userId), deafened, outputVolume, sinkId: outputSinkId() };
  }
}
