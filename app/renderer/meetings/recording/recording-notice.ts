import { id, nullable, type Read, readAnswer, record } from '@nadri/api-client/reading';
import { createStore } from 'zustand/vanilla';
import { limitedSignal, meetingRequest, statusOf } from '../meeting-request';
import type { MeetingsClient } from '../meetings-client';
import { poll } from '../poll';
import { recordingMode } from './recordings';

const INTERVAL_MS = 2_000;

const recordingNotice = record({
  /** New with every request for a recording. */
  id,
  mode: recordingMode,
});
export interface MeetingRecordingNotice extends Read<typeof recordingNotice> {}

const noticeOrNone = nullable(recordingNotice);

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
  private link: string | null = null;
  private watching = new AbortController();

  constructor(private readonly client: Pick<MeetingsClient, 'canRecord'>) {}

  /** Follows another meeting from now on, or none. */
  watch(link: string | null): void {
    if (link === this.link) return;
    this.link = link;
    this.watching.abort();
    this.state.setState(NOTHING, true);
    if (!link) return;
    const watching = new AbortController();
    this.watching = watching;
    const read = async () => {
      try {
        if (!(await this.client.canRecord())) return watching.abort();
        const options = { signal: limitedSignal(watching.signal) };
        const request = meetingRequest(`/${link}/recording-notice`, options);
        const notice = await readAnswer(noticeOrNone, request);
        if (!watching.signal.aborted) this.show(notice);
      } catch (error) {
        if (watching.signal.aborted) return;
        // Recording is off, or the meeting has ended.
        if ([404, 410].includes(statusOf(error) ?? 0)) {
          watching.abort();
          this.state.setState(NOTHING, true);
        } else {
          this.state.setState({
            error: 'Не удалось проверить режим записи. При входе сервер проверит, нужно ли согласие.',
          });
        }
      }
    };
    void poll(read, INTERVAL_MS, watching.signal);
  }

  private show(notice: MeetingRecordingNotice | null): void {
    const { notice: shown, error } = this.state.getState();
    if (notice?.id !== shown?.id || error) this.state.setState({ notice, error: null });
  }

  setConsent(consentGeneration: string | null): void {
    this.state.setState({ consentGeneration });
  }
}

/** Whether the user may join as far as a recording is concerned. */
export const hasConsented = ({ notice, consentGeneration }: RecordingNoticeState): boolean =>
  notice === null || notice.id === consentGeneration;
