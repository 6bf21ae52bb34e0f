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
  /** The id of the last recording that the user was asked about and has answered, also while the answer is being sent. */
  readonly answeredId: string | null;
  /** Of all meetings of this account. */
  readonly recordings: readonly MeetingRecording[];
  readonly mode: RecordingMode;
  readonly isBusy: boolean;
  /** The id of the recording that is being downloaded. It may take long, and what is being recorded can be stopped meanwhile. */
  readonly downloadingId: string | null;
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
export const isAskedForConsent = ({ current, answeredId }: RecordingsState): boolean =>
  current?.state === 'consenting' && current.id !== answeredId;

/** The recording of one meeting, and those that the account already has. */
export class MeetingRecordings {
  readonly state = createStore<RecordingsState>(() => ({
    isEnabled: false,
    isUnavailable: false,
    current: null,
    answeredId: null,
    recordings: [],
    mode: 'audio',
    isBusy: false,
    downloadingId: null,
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
    const { current } = this.state.getState();
    // It is in the list as well.
    if (recording?.state !== current?.state) this.listedAt = Number.NEGATIVE_INFINITY;
    // The request has arrived, although its answer was lost: the next one is for another recording.
    if (recording?.id !== current?.id) this.requestKey = null;
    this.set({ current: recording, ...(recording && accepted && { answeredId: recording.id }) });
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
      this.set({ current });
    });

  readonly stop = () =>
    this.run(() => this.organize(`/recordings/${this.state.getState().current?.id}/stop`, 'POST'));

  async answer(accepted: boolean): Promise<void> {
    const state = this.state.getState();
    const { current: asked } = state;
    if (!asked || !isAskedForConsent(state)) return;
    this.set({ answeredId: asked.id });
    const isSent = await this.attempt(() => this.sendAnswer(asked, accepted));
    // Meanwhile the user may have been asked about another recording.
    const { answeredId, current } = this.state.getState();
    if (!isSent) {
      if (answeredId === asked.id) this.set({ answeredId: null });
      return;
    }
    if (!accepted && current?.id === asked.id) {
      this.set({ current: { ...current, state: 'failed', failure: 'Участник отказался от записи' } });
    }
    this.acted();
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

  async download(recording: MeetingRecording): Promise<void> {
    if (this.state.getState().downloadingId) return;
    this.set({ downloadingId: recording.id });
    await this.attempt(() => downloadRecording(recording, this.services.client.getToken()));
    this.set({ downloadingId: null });
  }

  closeError(): void {
    this.set({ error: null });
  }

  private organize(path: string, method: string, body?: Record<string, unknown>): Promise<unknown> {
    const token = this.services.client.getToken();
    return meetingRequest(path, { method, token, signal: limitedSignal(), ...(body && { body }) });
  }

  private async run(action: () => Promise<unknown>): Promise<void> {
    if (this.state.getState().isBusy) return;
    this.set({ isBusy: true });
    if (await this.attempt(action)) this.acted();
    this.set({ isBusy: false });
  }

  /** Resolves with whether it worked, and shows why it did not. */
  private async attempt(action: () => Promise<unknown>): Promise<boolean> {
    this.set({ error: null });
    try {
      await action();
      return true;
    } catch (error) {
      this.set({ error: userErrorMessage(error) });
      return false;
    }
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
