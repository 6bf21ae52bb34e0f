import { LocalAudioTrack, type LocalParticipant, Track } from 'livekit-client';
import { LiveMicrophone } from '../../audio/live/live-microphone';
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
  /** The computer has no microphone that works. */
  isMissing = false;

  constructor(
    private readonly participant: Pick<LocalParticipant, 'publishTrack'>,
    private readonly report: VoiceMicrophoneReports,
  ) {
    this.microphone = new LiveMicrophone({
      replaceTrack: (track) => this.publish(track),
      onSuppression: () => this.setMissing(false),
      onMessage: () => {},
      onFailure: () => this.setMissing(!this.microphone.isWorking),
    });
    navigator.mediaDevices.addEventListener('devicechange', this.findMicrophone);
  }

  get stream(): MediaStream | null {
    return this.microphone.stream;
  }

  get isHeard(): boolean {
    return this.isOpen && this.published?.isMuted === false && !this.isMissing;
  }

  /** Goes on without a microphone where there is none; rejects when the user or the system refuses it. */
  async open(): Promise<void> {
    try {
      await this.microphone.open();
    } catch (error) {
      if (!isDeviceUnavailableError(error)) throw error;
      this.setMissing(true);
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
    if (!this.published) this.open().catch(() => {});
  };

  private setMissing(isMissing: boolean): void {
    if (this.isClosed || this.isMissing === isMissing) return;
    this.isMissing = isMissing;
    this.report.changed();
  }
}
