/*
 * Keeps one live microphone through the test and the meeting, and reports its changes to the
 * owner. After open, the owner can publish the stream and set publication; from then on a change
 * of device replaces the track in the room. The settings that last gave a stream are kept, so that
 * a failed switch can go back to them.
 */
import type { LocalAudioTrack } from 'livekit-client';
import { getAudioSettings, updateAudioSettings } from '../audio/audio-settings';
import { LiveMicrophone } from '../audio/live/live-microphone';
import { MicrophonePostponedError } from '../audio/microphone';
import { UserError } from '../core/user-error';

interface MicrophoneReports {
  /** Also when another device has taken its place. */
  opened(stream: MediaStream): void;
  status(text: string): void;
  error(text: string): void;
  /** It is gone, and nothing took its place. */
  lost(): void;
}

/** The user's microphone: first only tested, then sent to the meeting. */
export class MeetingMicrophone {
  /** To the room. Settles when the room has the microphone; until then it can't get another track. */
  publication: Promise<Pick<LocalAudioTrack, 'replaceTrack'>> | null = null;
  private settings = getAudioSettings();
  private readonly live: LiveMicrophone;

  constructor(private readonly reports: MicrophoneReports) {
    this.live = new LiveMicrophone({
      replaceTrack: async (track) => {
        // Before anything is published this does nothing. While publishing is under way it waits,
        // so the new track still reaches the room.
        await (await this.publication)?.replaceTrack(track, true);
      },
      onSuppression: (suppression) => {
        // Reports with metrics are passed over; the others mark the present settings as the ones
        // to return to.
        if (suppression?.metrics) return;
        this.settings = getAudioSettings();
        const { stream } = this.live;
        if (stream) reports.opened(stream);
      },
      onMessage: (text) =>
        reports.status(
          text === null ? 'Микрофон переключён' : 'Микрофон работает со стандартным шумоподавлением',
        ),
      onFailure: () => this.fail(),
    });
    this.live.setEnabled(true);
  }

  async open(): Promise<void> {
    try {
      await this.live.open();
    } catch (error) {
      // A postponed question doesn't mean a broken device, so this error keeps its own message.
      if (error instanceof MicrophonePostponedError) throw error;
      throw new UserError(
        'Микрофон недоступен. Проверьте устройство и разрешение на микрофон, затем повторите проверку.',
        { cause: error },
      );
    }
  }

  get stream(): MediaStream | null {
    return this.live.stream;
  }

  setMuted(isMuted: boolean): void {
    this.live.setEnabled(!isMuted);
  }

  close(): void {
    this.live.close();
  }

  private fail(): void {
    if (!this.live.isWorking) {
      this.reports.lost();
      return;
    }
    // The previous microphone still works, so the stored settings go back to those it was opened
    // with.
    const { inputDeviceId, noiseSuppression, echoCancellation, autoGainControl } = this.settings;
    updateAudioSettings({ inputDeviceId, noiseSuppression, echoCancellation, autoGainControl });
    this.reports.error('Не удалось переключить микрофон. Продолжаем использовать предыдущий микрофон.');
  }
}
