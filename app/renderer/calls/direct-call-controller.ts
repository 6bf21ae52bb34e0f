/*
 * Carries a direct call from the first request to its end and publishes its progress in a store
 * for the interface. User actions become requests to the service, whose events come back through
 * the handlers that start() subscribes, so start() has to run first. A RunningCall does the media
 * work and reports back through callbacks. Every end, whether from the user, the service or a
 * failure, goes through finalize(), which shows the result for a while, or straight through
 * clear(), which returns to idle. Requests that a lost connection may have swallowed are repeated
 * by checkCall() whenever the service is ready again.
 */
import type { CallResult } from '@nadri/shared/calls/call-record';
import { createStore } from 'zustand/vanilla';
import { getAudioSettings, subscribeAudioSettings } from '../audio/audio-settings';
import { TalkSwitch } from '../audio/live/talk-switch';
import { MicrophonePostponedError } from '../audio/microphone';
import type { AccountPart } from '../core/account-part';
import type { ConnectionTelemetry, TelemetryFields } from '../core/connection-telemetry';
import { logConnectivity } from '../core/connectivity-log';
import { isPageOnline } from '../core/page-environment';
import type { RealtimeClient } from '../core/realtime-client';
import type { CallEndedEvent, CallSignal, IncomingCallEvent, RealtimeEvents } from '../core/realtime-events';
import { subscribeRealtime } from '../core/realtime-subscription';
import { reconnectPolicy } from '../core/reconnect-loop';
import type { SessionActivity } from '../core/session-activity';
import { within } from '../core/time-limit';
import { UserError } from '../core/user-error';
import type { PlatformAdapter } from '../platform/platform';
import { describeCall, reportOfEnd } from './call-reports';
import {
  callStatusLabels,
  type DirectCallState,
  idleCallState,
  isTalking,
  isTerminal,
  microphoneFailureText,
  refusalTexts,
  resultMessage,
  resultOf,
} from './call-state';
import { type CallMedia, pageMedia, RunningCall, type RunningCallServices } from './running-call';

const TERMINAL_DISPLAY_MS = 4_000;
/**
 * expectService() subtracts this from its limit, so each limit given there has to be larger.
 */
const USUAL_ANSWER_MS = 5_000;
const START_ANSWER_MS = 10_000;
const END_ANSWER_MS = 5_000;
/** After this time without a connection the service has ended the call. */
const LONGEST_ABSENCE_MS = reconnectPolicy.maxDurationMs;

export interface CallStartTarget {
  readonly chatId: string;
  readonly userId: string;
  readonly displayName: string;
  readonly avatarUrl?: string | null | undefined;
}

export interface DirectCallServices {
  readonly realtime: Pick<
    RealtimeClient,
    | 'on'
    | 'off'
    | 'startCall'
    | 'acceptCall'
    | 'rejectCall'
    | 'endCall'
    | 'signalCall'
    | 'confirmCallMedia'
    | 'resumeCall'
    | 'setUrgent'
    | 'reopen'
  > &
    RunningCallServices['realtime'];
  readonly callsApi: RunningCallServices['callsApi'];
  readonly telemetry: Pick<ConnectionTelemetry, 'startTrace' | 'finishTrace' | 'record'>;
  readonly platform: Pick<PlatformAdapter, 'getInputSettings' | 'onInputSettingsChanged'>;
  /**
   * Without it begin() uses pageMedia; tests pass fakes.
   */
  readonly media?: CallMedia;
}

/** A call that this side has ended, until the service confirms it: a lost network swallows what it was told. */
interface UnconfirmedEnd {
  /**
   * Sends the same message again; checkCall() calls it on each new connection until the end is
   * confirmed.
   */
  readonly tell: () => void;
  confirmed?: (result: CallResult) => void;
}

/** The account's calls with one other person: one at a time. */
export class DirectCallController implements AccountPart {
  readonly state = createStore<DirectCallState>(() => idleCallState);
  readonly talk = new TalkSwitch();
  /**
   * Stays set after the call has ended, until clear() runs, because the closing telemetry needs
   * its trace. Check isOver before treating it as a live call.
   */
  private call: RunningCall | null = null;
  private terminalTimer: ReturnType<typeof setTimeout> | undefined;
  /** Calls cancelled before the service had given them an id. */
  private readonly abandonedRequests = new Set<string>();
  /**
   * By call id. An entry outlives the call and its display, and keeps a late announcement of the
   * same call from ringing. onEnded() removes it.
   */
  private readonly unconfirmedEnds = new Map<string, UnconfirmedEnd>();
  /** Each new connection begins another one. */
  private lastCheck: object | null = null;

  constructor(private readonly services: DirectCallServices) {}

  /**
   * Returns the function that undoes it. That one says goodbye first, while there is still a call
   * to end, and clears the state last.
   */
  start(): () => void {
    const { realtime, platform } = this.services;
    const leave = () => this.leave();
    this.talk.setMode(platform.getInputSettings().microphoneActivationMode);
    window.addEventListener('pagehide', leave);
    const stops = [
      subscribeRealtime(realtime, {
        'call:started': (event) => this.onStarted(event),
        'call:failed': (event) => this.onFailed(event),
        'call:incoming': (event) => this.onIncoming(event),
        'call:accepted': (event) => this.onAccepted(event),
        'call:signal': (event) => this.onSignal(event),
        'call:media-confirmed': (event) => this.onMediaConfirmed(event),
        'call:ended': (event) => this.onEnded(event),
        disconnect: () => this.onNetworkLost(),
        'realtime:ready': () => void this.checkCall(),
        closing: leave,
      }),
      platform.onInputSettingsChanged(({ microphoneActivationMode }) =>
        this.talk.setMode(microphoneActivationMode),
      ),
      subscribeAudioSettings(({ allowGameMode }) => {
        // Withdrawing the permission also switches the mode off in a call that is using it.
        if (!allowGameMode && this.state.getState().gameMode) this.setGameMode(false);
      }),
      () => window.removeEventListener('pagehide', leave),
    ];
    return () => {
      this.leave();
      for (const stop of stops) stop();
      this.clear();
    };
  }

  // What the user does

  startCall({ chatId, userId, displayName, avatarUrl }: CallStartTarget): void {
    // A result still on display gives way to the new call at once; any other call in progress
    // blocks it.
    if (isTerminal(this.state.getState())) this.clear();
    if (this.state.getState().status !== 'idle') return;
    const { realtime } = this.services;
    const requestId = crypto.randomUUID();
    const call = this.begin('outgoing');
    // Set before the request goes out, since onStarted() and onFailed() recognise their answer by
    // it.
    call.requestId = requestId;
    this.record({ event_name: 'user_connection_initiated', new_state: 'outgoing' });
    this.update({
      ...idleCallState,
      status: 'outgoing',
      direction: 'outgoing',
      chatId,
      peerUserId: userId,
      peerDisplayName: displayName,
      peerAvatarUrl: avatarUrl ?? null,
    });
    realtime.startCall(requestId, chatId, userId, call.trace.snapshot());
    this.record({
      event_name: 'signaling_session_started',
      previous_state: 'idle',
      new_state: 'outgoing',
      stage_duration_ms: call.trace.stageDuration(),
    });
    // After 5 seconds without an answer the connection is replaced, after 10 the call fails.
    this.expectService(call, START_ANSWER_MS, 'call start timeout');
  }

  async accept(): Promise<void> {
    const { call } = this;
    const { status, callId } = this.state.getState();
    if (!call || status !== 'incoming' || !callId) return;
    // Changed before the first wait, so a second click finds a status other than incoming and does
    // nothing.
    this.update({ status: 'connecting', message: undefined });
    this.record({ event_name: 'call_accepted', previous_state: 'incoming', new_state: 'connecting' });
    try {
      // The acceptance is sent only after this has succeeded, so a refused microphone doesn't
      // leave the other side in an accepted call.
      await call.prepare();
    } catch (error) {
      if (call.isOver) return;
      if (error instanceof MicrophonePostponedError) {
        // Back to ringing with an explanation; the user can accept again.
        this.update({ status: 'incoming', message: error.message });
      } else {
        this.failLocally(call, error);
      }
      return;
    }
    // The call may have ended while the microphone was opening. Accepting it now would answer a
    // call that is gone.
    if (call.isOver) return;
    // Tells onAccepted() that the acceptance came from this window, and checkCall() that it has to
    // be repeated.
    call.hasSentAccept = true;
    this.services.realtime.acceptCall(callId, call.trace.snapshot());
    this.expectService(call, LONGEST_ABSENCE_MS, 'call accept timeout');
  }

  reject(): void {
    const { call } = this;
    const { status, callId } = this.state.getState();
    if (!call || call.isOver || status !== 'incoming' || !callId) return;
    this.tellEnd(callId, () => this.services.realtime.rejectCall(callId, call.trace.snapshot()));
    this.record({ event_name: 'call_rejected', reason_code: 'call_rejected', outcome: 'cancelled' });
    this.finalize('ended', 'declined', 'rejected');
  }

  /**
   * Also ends an outgoing call that has no id yet. Nothing can be sent then, but finalize()
   * remembers the request and onStarted() ends the call once its id arrives.
   */
  end(reason?: string): void {
    const { call } = this;
    if (!call || call.isOver) return;
    const { callId, mediaConnected } = this.state.getState();
    if (callId)
      this.tellEnd(callId, () => this.services.realtime.endCall(callId, reason, call.trace.snapshot()));
    this.finalize('ended', mediaConnected ? 'completed' : 'cancelled', 'ended');
  }

  toggleMicrophone(): void {
    const { status } = this.state.getState();
    // Ignored while an incoming call rings and after the end, when nobody could hear the user.
    if (isTalking({ status }) || status === 'outgoing') {
      this.talk.setMuted(!this.talk.state.getState().muted);
    }
  }

  setGameMode(wanted: boolean): void {
    // The setting outranks the wish: asking for the mode while it isn't allowed switches it off.
    const gameMode = wanted && getAudioSettings().allowGameMode;
    this.call?.setGameMode(gameMode);
    this.update({ gameMode });
  }

  // Before the user joins a voice channel

  sessionActivity(): SessionActivity {
    const { call } = this;
    // A closed call uses no microphone, and one without an id exists only here.
    return call && !call.isOver && this.state.getState().callId ? 'conflict' : 'none';
  }

  transitionDiagnostics(): ReturnType<typeof describeCall> {
    const call = this.call?.isOver ? null : this.call;
    const { connected } = this.services.realtime;
    return describeCall(this.state.getState(), call, this.sessionActivity(), connected);
  }

  /** Resolves once the service has confirmed the end of the call. */
  async endForVoiceChannelTransition(timeoutMs = END_ANSWER_MS): Promise<void> {
    const { status, callId } = this.state.getState();
    if (!this.call || this.call.isOver) return;
    if (status === 'incoming') this.reject();
    else this.end();
    // There is no entry for a call without an id. The service has no known call to confirm, so
    // joining needn't wait.
    const end = callId && this.unconfirmedEnds.get(callId);
    if (!end) return;
    const confirmation = new Promise<CallResult>((resolve) => {
      // Attached in the same run as the message above, before an event of the service can be
      // handled.
      end.confirmed = resolve;
    });
    const result = await within(timeoutMs, confirmation).catch(() => {
      throw new UserError('Не удалось дождаться завершения звонка на сервере');
    });
    // Other results, such as interrupted or failed, mean that the call didn't end as asked, and
    // the user is told.
    if (!['completed', 'cancelled', 'declined'].includes(result)) {
      throw new UserError('Не удалось корректно завершить звонок');
    }
  }

  // Events of the service

  private onStarted({ requestId, callId }: RealtimeEvents['call:started']): void {
    // True only for a request that was cancelled here. The call just created for it is ended at
    // once, whatever call is current now.
    if (this.abandonedRequests.delete(requestId)) {
      this.tellEnd(callId, () => this.services.realtime.endCall(callId));
      return;
    }
    const { call } = this;
    if (!call || call.isOver || call.requestId !== requestId) return;
    call.hasAnswer();
    // A repeated request may be answered twice; without the id the second answer no longer
    // matches.
    call.requestId = null;
    this.update({ callId });
    this.record({ event_name: 'signaling_connected', stage_duration_ms: call.trace.stageDuration() });
    // Prepares while the other side is still ringing, so that less is left to do once the call is
    // accepted.
    call.prepare().catch((error) => {
      // The user is asked again when the call is accepted.
      if (error instanceof MicrophonePostponedError) return;
      this.failLocally(call, error);
    });
  }

  private onFailed({ requestId, reason }: RealtimeEvents['call:failed']): void {
    this.abandonedRequests.delete(requestId);
    const { call } = this;
    if (!call || call.isOver || call.requestId !== requestId) return;
    // Cleared first, or finalize() would note a refused request as one whose call must still be
    // ended.
    call.requestId = null;
    const result = reason === 'busy' ? 'busy' : 'connection_failed';
    this.finalize('failed', result, undefined, refusalTexts[reason] ?? callStatusLabels.failed);
  }

  private onIncoming({ trace, ...event }: IncomingCallEvent): void {
    const { status, callId } = this.state.getState();
    // The service may announce a call again after an outage. One that is shown already, or was
    // ended here, must not ring anew.
    if (event.callId === callId || this.unconfirmedEnds.has(event.callId)) return;
    if (status !== 'idle') {
      this.services.realtime.rejectCall(event.callId);
      return;
    }
    // Comes before record(), which drops what is reported while there is no call.
    this.begin('incoming', trace);
    this.record({ event_name: 'incoming_call_received', new_state: 'incoming', call_id: event.callId });
    const { chatId, peerUserId, peerDisplayName, peerAvatarUrl } = event;
    this.update({
      ...idleCallState,
      status: 'incoming',
      direction: 'incoming',
      callId: event.callId,
      chatId,
      peerUserId,
      peerDisplayName,
      peerAvatarUrl,
    });
  }

  private async onAccepted({ callId }: { callId: string }): Promise<void> {
    const call = this.currentCall(callId);
    // A repeated acceptance may be confirmed twice; connecting a second time would disturb the
    // call.
    if (!call || call.isAnswered) return;
    if (!call.isCaller && !call.hasSentAccept) {
      // Accepted in another window of this session.
      this.dismiss('answered_elsewhere');
      return;
    }
    // Set before the wait for connect(), because onSignal() drops the other side's signals until
    // then.
    call.isAnswered = true;
    call.hasAnswer();
    this.update({ status: 'connecting', message: undefined });
    if (call.isCaller) {
      this.record({ event_name: 'call_accepted', previous_state: 'outgoing', new_state: 'connecting' });
    }
    try {
      await call.connect();
    } catch (error) {
      // The call is accepted by now, so it can't go back to ringing. Postponing the microphone
      // hangs up instead of counting as a failure.
      if (error instanceof MicrophonePostponedError && !call.isOver) this.end();
      else this.failLocally(call, error);
    }
  }

  private onSignal({ callId, ...signal }: { callId: string } & CallSignal): void {
    const call = this.currentCall(callId);
    if (!call?.isAnswered) return;
    void call.receive(signal);
  }

  private onMediaConfirmed({ callId, connectedAt }: RealtimeEvents['call:media-confirmed']): void {
    // The time is taken only after the media has connected on this side, too.
    if (!this.currentCall(callId) || !this.state.getState().mediaConnected) return;
    const time = Date.parse(connectedAt);
    if (Number.isFinite(time)) this.update({ connectedAt: time });
  }

  private onEnded({ callId, dismissed, reason, result, ...media }: CallEndedEvent): void {
    const state = this.state.getState();
    const mediaConnected = state.mediaConnected || media.mediaConnected === true;
    // A service that sends no result has it derived: the reason no_answer without media gives
    // unanswered.
    const finalResult = result ?? resultOf(reason, mediaConnected);
    // Happens before the checks below, since whoever waits for this end may do so after the call
    // has been cleared from the state.
    this.unconfirmedEnds.get(callId)?.confirmed?.(dismissed ? 'cancelled' : finalResult);
    this.unconfirmedEnds.delete(callId);
    // A call that is already over here still passes as long as it is displayed, so the service's
    // result replaces the local one.
    if (!this.call || !callId || callId !== state.callId) return;
    if (dismissed) {
      this.dismiss(reason);
      return;
    }
    const connectedAt = Date.parse(media.connectedAt ?? '');
    this.update({ mediaConnected, ...(Number.isFinite(connectedAt) && { connectedAt }) });
    const isFailure = finalResult === 'failed' || finalResult === 'connection_failed';
    // The two have talked, and the call history says so, too.
    if (isFailure && mediaConnected) this.finalize('ended', 'interrupted', reason);
    else this.finalize(isFailure ? 'failed' : 'ended', finalResult, reason);
  }

  private dismiss(reason: string): void {
    this.finalize('ended', undefined, reason, 'Звонок принят на другом устройстве');
  }

  // What the call reports

  private onConnected(call: RunningCall): void {
    const { realtime } = this.services;
    const { mediaConnected, callId, status } = this.state.getState();
    // Only the first connection is confirmed to the service; later ones restore a call that it
    // already knows as connected.
    if (!mediaConnected && callId) {
      realtime.confirmCallMedia(callId, call.trace.snapshot());
      this.record({
        event_name: 'media_connection_established',
        previous_state: status,
        new_state: 'connected',
        stage_duration_ms: call.trace.stageDuration(),
        outcome: 'success',
      });
    }
    // Without the service the call is not restored yet; the recovery goes on.
    if (call.isRecovering && !realtime.connected) this.update({ mediaConnected: true });
    else this.showConnected();
  }

  private showConnected(): void {
    // After a reconnection the old times are kept, so the timer goes on and includes the gap.
    const { startedAt = Date.now(), connectedAt = startedAt, message, status } = this.state.getState();
    this.update({
      status: 'connected',
      startedAt,
      connectedAt,
      mediaConnected: true,
      // A message about the microphone still holds.
      message: status === 'connected' ? message : undefined,
    });
  }

  private showReconnecting(): void {
    // Repeated reports must not wipe a message that has appeared since the first one.
    if (this.state.getState().status !== 'reconnecting') {
      this.update({ status: 'reconnecting', message: undefined });
    }
  }

  // Lost connections

  private onNetworkLost(): void {
    const { call } = this;
    if (!call || call.isOver) return;
    // Before the answer there is no media to restore, just a ringing that may go on for a while.
    if (!call.isAnswered) {
      this.ringWithoutService(call);
      return;
    }
    this.record({
      event_name: 'signaling_disconnected',
      level: 'warn',
      reason_code: isPageOnline() ? 'signaling_disconnected' : 'network_offline',
      outcome: 'interrupted',
    });
    call.recover();
  }

  /** Keeps ringing for a while. The call is checked as soon as the service is back. */
  private ringWithoutService(call: RunningCall): void {
    // Connections that are lost before the service has answered give it no more time.
    if (call.hasSentAccept || call.expectsAnswer || !this.state.getState().callId) return;
    // The caller sees a failure. An incoming call disappears silently, without being noted as
    // ended, so that it can ring again if it is announced later.
    call.expectAnswer(LONGEST_ABSENCE_MS, () => {
      if (call.isCaller) this.failLocally(call, new Error('service is away'));
      // The service announces it again if the call still exists.
      else this.clear();
    });
  }

  /** Whoever opens the computer is not called by those of yesterday. A new connection tells of a call that still rings. */
  private stopRinging(): void {
    if (this.state.getState().status !== 'incoming') return;
    // Clears before reopening: the call that the new connection announces must find an idle state,
    // or it would be taken for a known one.
    this.clear();
    this.services.realtime.reopen();
  }

  /** Replaces a connection that doesn't answer. The new one repeats what the old one has lost. */
  private expectService(call: RunningCall, limitMs: number, failure: string): void {
    call.expectAnswer(USUAL_ANSWER_MS, () => {
      this.services.realtime.reopen();
      call.expectAnswer(limitMs - USUAL_ANSWER_MS, () => this.failLocally(call, new Error(failure)));
    });
  }

  private tellEnd(callId: string, tell: () => void): void {
    // Noted before it is sent, so that a confirmation finds the entry however soon it comes.
    this.unconfirmedEnds.set(callId, { tell });
    tell();
  }

  /** The call may have ended during an outage, and what either side said last may be lost. */
  private async checkCall(): Promise<void> {
    // Comes before the checks of the current call, because these ends belong to calls that are
    // already closed.
    for (const end of this.unconfirmedEnds.values()) end.tell();
    const { call } = this;
    const { callId, chatId, peerUserId } = this.state.getState();
    if (!call || call.isOver) return;
    // Nobody wants to call at night whom they could not reach in the evening. Calls that the service knows are over by
    // then, as it says below, unless only the clock was set right.
    if (call.sleep.hasJustWoken && !callId) {
      this.failLocally(call, new Error('the computer has slept'));
      return;
    }
    const { realtime } = this.services;
    // The service answers a repeated request with the same call.
    if (call.requestId && chatId && peerUserId) {
      realtime.startCall(call.requestId, chatId, peerUserId, call.trace.snapshot());
    }
    if (!callId) return;
    const check = {};
    // Marks this check as the latest. An answer that arrives after another connection has begun
    // its own check must not tear that connection down.
    this.lastCheck = check;
    const answer = await realtime.resumeCall(callId).catch(() => null);
    // The call may have ended during the wait; nothing below applies to it then.
    if (call.isOver) return;
    if (!answer) {
      // The new connection may have died like the last one. The next one checks again.
      const needsService = !call.isAnswered || call.isRecovering;
      if (needsService && this.lastCheck === check) realtime.reopen();
      return;
    }
    if (answer.active) {
      if (call.isAnswered) return;
      // The service still waits for the acceptance, so the first one was lost or is unconfirmed.
      // Otherwise the call simply rings on, and its time limit without the service is lifted.
      if (call.hasSentAccept) realtime.acceptCall(callId, call.trace.snapshot());
      else call.hasAnswer();
      return;
    }
    // The service then reports how the call ended.
    realtime.endCall(callId);
    // If the report doesn't come either, the call fails here. It passes false because the end was
    // sent just above.
    call.expectAnswer(END_ANSWER_MS, () => this.failLocally(call, new Error('call is gone'), false));
  }

  // Beginning and end

  private begin(direction: 'outgoing' | 'incoming', trace?: IncomingCallEvent['trace']): RunningCall {
    const { telemetry, realtime, callsApi, media = pageMedia } = this.services;
    const call: RunningCall = new RunningCall(
      direction === 'outgoing',
      telemetry.startTrace('direct_call', direction, trace),
      { realtime, callsApi, media, talk: this.talk },
      {
        connected: () => this.onConnected(call),
        unstable: () => this.showReconnecting(),
        failed: (error, reason) => this.failLocally(call, error, true, reason),
        changed: (change) => this.update(change),
        signal: (signal) => {
          const { callId } = this.state.getState();
          // A signal is addressed by the call's id, which is read when the signal is sent; without
          // one it is dropped.
          if (callId) realtime.signalCall(callId, signal, call.trace.snapshot());
        },
        record: (fields) => this.record(fields),
        woken: () => this.stopRinging(),
      },
    );
    this.call = call;
    // The connection stays urgent from here until close().
    realtime.setUrgent(this, true);
    return call;
  }

  /**
   * Runs twice for a call that is finalized and later cleared, so both steps must bear repetition.
   */
  private close(call: RunningCall): void {
    call.close();
    this.services.realtime.setUrgent(this, false);
  }

  private failLocally(
    call: RunningCall,
    error: unknown,
    tellsService = true,
    reason = 'connection_error',
  ): void {
    // The first failure decides; those that follow from closing the call change nothing.
    if (call.isOver) return;
    console.warn('[calls] the call has failed', error);
    const { callId, mediaConnected } = this.state.getState();
    if (tellsService && callId) {
      this.tellEnd(callId, () => this.services.realtime.endCall(callId, reason, call.trace.snapshot()));
    }
    // Set before finalize(), which prefers this text to that of the result, also when the
    // service's own report arrives later.
    call.failure = microphoneFailureText(error);
    this.finalize(
      mediaConnected ? 'ended' : 'failed',
      mediaConnected ? 'interrupted' : 'connection_failed',
      reason,
    );
  }

  /** Shows for a few seconds how the call ended. */
  private finalize(
    status: 'ended' | 'failed',
    result?: CallResult,
    endReason?: string,
    message?: string,
  ): void {
    const { call } = this;
    if (!call) return;
    // Taken before the update, as the report describes the state in which the call ended and the
    // message depends on its direction.
    const before = this.state.getState();
    // The request is still unanswered, so its call may yet be created. onStarted() ends it then.
    if (call.requestId) this.abandonedRequests.add(call.requestId);
    call.requestId = null;
    this.record(reportOfEnd({ status, result, reason: endReason }, before));
    this.close(call);
    // The switch is shared by all calls; without this the next one would begin muted or with the
    // key held.
    this.talk.setMuted(false);
    this.talk.release();
    this.update({
      status,
      result,
      endReason,
      // The service only knows that the connection failed.
      message: message ?? call.failure ?? (result && resultMessage(result, before.direction)),
      rnnoise: undefined,
    });
    // The service's report may finalize a call that was already ended here. The display time then
    // starts again, with a single timer.
    clearTimeout(this.terminalTimer);
    this.terminalTimer = setTimeout(() => {
      // Recorded before clear(), which removes the call and its trace.
      this.record({
        event_name: 'client_state_cleared',
        previous_state: status,
        new_state: 'idle',
        outcome: status === 'failed' ? 'failed' : 'success',
      });
      this.clear();
    }, TERMINAL_DISPLAY_MS);
  }

  private clear(): void {
    clearTimeout(this.terminalTimer);
    if (this.call) {
      this.close(this.call);
      this.services.telemetry.finishTrace(this.call.trace);
      this.call = null;
    }
    // Replaces the whole state. Merging would keep the old callId, message and times, as
    // idleCallState doesn't mention them.
    if (this.state.getState().status !== 'idle') this.state.setState(idleCallState, true);
  }

  /** Ends the call when the user leaves. An incoming one may still be accepted on another device. */
  private leave(): void {
    if (this.state.getState().status !== 'incoming') this.end('application_shutdown');
  }

  /**
   * Filters out late events: those of an earlier call, and those for a call that is already over
   * here.
   */
  private currentCall(callId: string): RunningCall | null {
    const { call } = this;
    const isCurrent = call && !call.isOver && callId && callId === this.state.getState().callId;
    return isCurrent ? call : null;
  }

  private update(change: Partial<DirectCallState>): void {
    const before = this.state.getState();
    this.state.setState(change);
    const { status, callId } = this.state.getState();
    // Logs real changes of status, but not the return to idle.
    if (status !== 'idle' && status !== before.status) {
      logConnectivity('call:state', { callId, state: status });
    }
  }

  private record(fields: TelemetryFields): void {
    const { callId } = this.state.getState();
    // Given fields come last and win: onIncoming() passes its own call_id because the state
    // doesn't hold it yet.
    if (this.call) this.services.telemetry.record(this.call.trace, { call_id: callId, ...fields });
  }
}
