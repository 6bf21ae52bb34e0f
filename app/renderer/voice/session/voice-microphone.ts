import { LocalAudioTrack, Track } from 'livekit-client';
import { subscribeAudioSettings } from '../../audio/audio-settings';
import { LiveMicrophone } from '../../audio/live/live-microphone';
import type { Publisher } from '../../audio/live/published-capture';
import { isDeviceUnavailableError } from '../../audio/microphone';

interface VoiceMicrophoneReports {
  /** It was opened, closed, lost or found. */
  changed(): void;
}

/** The user's microphone in a media room. */
export class VoiceMicrophone {
  private readonly microphone: LiveMicrophone;
  private published: LocalAudioTrack | null = null;
  private isOpen = false;
  private isClosed = false;
  /** False while the user has only been allowed to listen. */
  isWanted = false;
  /** No microphone works, or the former one goes on because the chosen one was refused. */
  private trouble: 'missing' | 'refused' | null = null;
  private readonly unsubscribe: () => void;

  constructor(
    private readonly participant: Pick<Publisher, 'publishTrack'>,
    private readonly report: VoiceMicrophoneReports,
  ) {
    this.microphone = new LiveMicrophone({
      replaceTrack: (track) => this.publish(track),
      // Reports without metrics follow each change of the microphone.
      onSuppression: (suppression) => suppression?.metrics || this.setTrouble(null),
      onMessage: () => {},
      onFailure: () => this.setTrouble(this.microphone.isWorking ? 'refused' : 'missing'),
    });
    this.unsubscribe = subscribeAudioSettings((next, previous) => {
      if (next.inputDeviceId !== previous.inputDeviceId) this.findMicrophone();
    });
    navigator.mediaDevices.addEventListener('devicechange', this.findMicrophone);
  }

  get stream(): MediaStream | null {
    return this.microphone.stream;
  }

  get isHeard(): boolean {
    return this.isOpen && this.published?.isMuted === false && this.trouble !== 'missing';
  }

  get hasTrouble(): boolean {
    return this.trouble !== null;
  }

  /** Goes on without a microphone where there is none; rejects when the user or the system refuses it. */
  async open(): Promise<void> {
    this.isWanted = true;
    try {
      await this.microphone.open();
    } catch (error) {
      this.setTrouble('missing');
      if (!isDeviceUnavailableError(error)) throw error;
    }
  }

  setOpen(isOpen: boolean): void {
    if (this.isClosed) return;
    this.isOpen = isOpen;
    // The capture falls silent at once, whatever the room is busy with.
    this.microphone.setEnabled(isOpen && this.published !== null);
    void this.apply();
  }

  close(): void {
    this.isClosed = true;
    this.unsubscribe();
    navigator.mediaDevices.removeEventListener('devicechange', this.findMicrophone);
    this.microphone.close();
  }

  private async apply(): Promise<void> {
    const { published } = this;
    if (!published) return;
    await (this.isOpen ? published.unmute() : published.mute());
    if (!this.isClosed) this.report.changed();
  }

  private async publish(track: MediaStreamTrack): Promise<void> {
    if (this.published) {
      await this.published.replaceTrack(track, true);
      return;
    }
    const published = new LocalAudioTrack(track, undefined, true);
    // A track that is published open is heard until the first mute has arrived.
    await published.mute();
    if (this.isClosed) return;
    await this.participant.publishTrack(published, { source: Track.Source.Microphone, name: 'microphone' });
    this.published = published;
    this.setOpen(this.isOpen);
  }

  private readonly findMicrophone = () => {
    // A microphone that was open before is looked for by itself.
    if (this.isWanted && !this.published) this.open().catch(() => {});
  };

  private setTrouble(trouble: VoiceMicrophone['trouble']): void {
    if (this.isClosed || this.trouble === trouble) return;
    this.trouble = trouble;
    this.report.changed();
  }
}
