import { flag, listOf, nullable, readAnswer, record } from '@nadri/api-client/reading';
import { createStore } from 'zustand/vanilla';
import { SingleRun } from '../../core/single-run';
import { userErrorMessage } from '../../core/user-error-message';
import { limitedSignal, meetingRequest, statusOf } from '../meeting-request';
import type { MeetingsClient } from '../meetings-client';
import { poll } from '../poll';
import {
  downloadRecording,
  type MeetingRecording,
  meetingRecording,
  RECORDING_STATES,
  type RecordingMode,
} from './recordings';

const INTERVAL_MS = 2_000;
const LIST_INTERVAL_MS = 10_000;

interface RecordingsState {
  /** False until the service has said so. */
  readonly isEnabled: boolean;
  readonly isUnavailable: boolean;
  /** Of this meeting. */
  readonly current: MeetingRecording | null;
  /** The user has responded to the question about the current recording. */
  readonly hasAnswered: boolean;
  /** The response is being sent. */
  readonly isAnswering: boolean;
  /** Of all meetings of this account. */
  readonly recordings: readonly MeetingRecording[];
  readonly mode: RecordingMode;
  readonly isBusy: boolean;
  /** Apart, since it may take long: what is being recorded can be stopped meanwhile. */
  readonly isDownloading: boolean;
  readonly error: string | null;
}

const currentRecording = record({ recording: nullable(meetingRecording), accepted: flag });

interface RecordingsServices {
  readonly link: string | null;
  readonly client: Pick<MeetingsClient, 'getToken' | 'canRecord'>;
  /** Null outside the meeting. */
  readonly leaveToken: string | null;
}

export const isActive = (recording: MeetingRecording | null): boolean =>
  RECORDING_STATES[recording?.state ?? '']?.isActive === true;

/** The question covers the buttons for muting and leaving, so it goes as soon as the user has responded. */
export const isAskedForConsent = ({ current, hasAnswered, isAnswering }: RecordingsState): boolean =>
  current?.state === 'consenting' && !hasAnswered && !isAnswering;

/** The recording of one meeting, and those that the account already has. */
export class MeetingRecordings {
  readonly state = createStore<RecordingsState>(() => ({
    isEnabled: false,
    isUnavailable: false,
    current: null,
    hasAnswered: false,
    isAnswering: false,
    recordings: [],
    mode: 'audio',
    isBusy: false,
    isDownloading: false,
    error: null,
  }));
  private closing = new AbortController();
  /** Grows with each action, so that older responses are ignored. */
  private actions = 0;
  /** Kept after a failure: the same request starts only one recording. */
  private requestKey: string | null = null;
  private readonly ownReading = new SingleRun(() => this.readOwn(this.closing.signal));
  private token: string | null = null;
  private listedAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly services: RecordingsServices) {}

  start(): () => void {
    const closing = new AbortController();
    this.closing = closing;
    void poll(() => this.read(closing), INTERVAL_MS, closing.signal);
    return () => closing.abort();
  }

  private async read(closing: AbortController): Promise<void> {
    const { signal } = closing;
    const isInside = this.services.leaveToken !== null;
    try {
      if (!this.state.getState().isEnabled) {
        const isEnabled = await this.services.client.canRecord();
        if (signal.aborted) return;
        this.set({ isEnabled });
        if (!isEnabled) return closing.abort();
      }
      // The user is asked for consent also while their account can't be reached.
      const own = this.ownReading.join();
      own.catch(() => {});
      await (isInside ? this.readCurrent(signal) : own);
      if (!signal.aborted) this.set({ isUnavailable: false });
    } catch (error) {
      if (signal.aborted) return;
      const isOff = statusOf(error) === 404;
      if (isOff) closing.abort();
      this.set(isOff ? { isEnabled: false, isUnavailable: false } : { isUnavailable: true });
    }
  }

  private async readCurrent(signal: AbortSignal): Promise<void> {
    const { link, leaveToken: token } = this.services;
    if (!link || !token) return;
    const { actions } = this;
    const request = meetingRequest(`/${link}/recording`, { token, signal: limitedSignal(signal) });
    const { recording, accepted } = await readAnswer(currentRecording, request);
    if (signal.aborted || actions !== this.actions) return;
    // It is in the list as well.
    if (recording?.state !== this.state.getState().current?.state) this.listedAt = Number.NEGATIVE_INFINITY;
    this.set({ current: recording, hasAnswered: accepted });
  }

  private async readOwn(signal: AbortSignal): Promise<void> {
    const token = this.services.client.getToken();
    if (token !== this.token) {
      this.token = token;
      this.listedAt = Number.NEGATIVE_INFINITY;
      this.set({ recordings: [] });
    }
    if (!token) return;
    const now = performance.now();
    if (now - this.listedAt < LIST_INTERVAL_MS) return;
    const { actions } = this;
    const request = meetingRequest('/recordings', { token, signal: limitedSignal(signal) });
    const recordings = await readAnswer(listOf(meetingRecording), request);
    if (signal.aborted || actions !== this.actions) return;
    this.listedAt = now;
    this.set({ recordings });
  }

  setMode(mode: RecordingMode): void {
    this.requestKey = null;
    this.set({ mode });
  }

  readonly request = () =>
    this.run(async () => {
      this.requestKey ??= crypto.randomUUID();
      const body = { mode: this.state.getState().mode, requestKey: this.requestKey };
      const request = this.organize(`/${this.services.link}/recording`, 'POST', body);
      const current = await readAnswer(meetingRecording, request);
      this.requestKey = null;
      this.set({ current, hasAnswered: false });
    });

  readonly stop = () =>
    this.run(() => this.organize(`/recordings/${this.state.getState().current?.id}/stop`, 'POST'));

  answer(accepted: boolean): Promise<void> {
    return this.run(async () => {
      const { current } = this.state.getState();
      if (!current) return;
      await this.sendAnswer(current, accepted);
      const refused = { ...current, state: 'failed', failure: 'Участник отказался от записи' };
      this.set({ hasAnswered: true, current: accepted ? current : refused });
    }, 'isAnswering');
  }

  /** Tries until the service can be reached: nobody is asked twice. */
  private async sendAnswer({ id }: MeetingRecording, accepted: boolean): Promise<void> {
    const { link, leaveToken: token } = this.services;
    const { signal } = this.closing;
    for (;;) {
      try {
        const options = { method: 'POST', token, body: { accepted }, signal: limitedSignal(signal) };
        await meetingRequest(`/${link}/recording/${id}/consent`, options);
        return;
      } catch (error) {
        const isRefused = (statusOf(error) ?? 500) < 500;
        if (isRefused || signal.aborted) throw error;
      }
      await new Promise((resolve) => setTimeout(resolve, INTERVAL_MS));
    }
  }

  delete({ id }: MeetingRecording): Promise<void> {
    return this.run(() => this.organize(`/recordings/${id}`, 'DELETE'));
  }

  download(recording: MeetingRecording): Promise<void> {
    return this.run(() => downloadRecording(recording, this.services.client.getToken()), 'isDownloading');
  }

  closeError(): void {
    this.set({ error: null });
  }

  private organize(path: string, method: string, body?: Record<string, unknown>): Promise<unknown> {
    const token = this.services.client.getToken();
    return meetingRequest(path, { method, token, signal: limitedSignal(), ...(body && { body }) });
  }

  private async run(
    action: () => Promise<unknown>,
    mark: 'isBusy' | 'isAnswering' | 'isDownloading' = 'isBusy',
  ): Promise<void> {
    if (this.state.getState()[mark]) return;
    this.set({ [mark]: true, error: null });
    try {
      await action();
      this.acted();
    } catch (error) {
      this.set({ error: userErrorMessage(error) });
    }
    this.set({ [mark]: false });
  }

  /** Shows at once what an action has changed. */
  private acted(): void {
    this.actions += 1;
    this.listedAt = Number.NEGATIVE_INFINITY;
    const { signal } = this.closing;
    // The next poll repeats what fails.
    void Promise.allSettled([this.readCurrent(signal), this.readOwn(signal)]);
  }

  private set(change: Partial<RecordingsState>): void {
    this.state.setState(change);
  }
}
