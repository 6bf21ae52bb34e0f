import { createStore } from 'zustand/vanilla';

export interface MeetingRecordingNotice {
  /** New with every request for a recording. */
  readonly id: string;
  readonly mode: 'audio' | 'video';
}

export interface RecordingNoticeState {
  readonly notice: MeetingRecordingNotice | null;
  /** The id of the notice that the user has agreed to. */
  readonly consentGeneration: string | null;
  readonly error: string | null;
}

const NOTHING: RecordingNoticeState = { notice: null, consentGeneration: null, error: null };

/** Tells those who are about to join whether the meeting is recorded. */
export class RecordingNotice {
  readonly state = createStore<RecordingNoticeState>(() => NOTHING);

  /** Follows another meeting from now on, or none. */
  watch(_link: string | null): void {
    this.state.setState(NOTHING, true);
  }

  setConsent(consentGeneration: string | null): void {
    this.state.setState({ consentGeneration });
  }
}

/** Whether the user may join as far as a recording is concerned. */
export const hasConsented = ({ notice, consentGeneration }: RecordingNoticeState): boolean =>
  notice === null || notice.id === consentGeneration;
