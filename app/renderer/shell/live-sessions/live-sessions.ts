import { createStore } from 'zustand/vanilla';
import { isTerminal } from '../../calls/call-state';
import type { CallStartTarget, DirectCallController } from '../../calls/direct-call-controller';
import type { AccountPart } from '../../core/account-part';
import type { RealtimeClient } from '../../core/realtime-client';
import { subscribeRealtime } from '../../core/realtime-subscription';
import type { SessionActivity } from '../../core/session-activity';
import { UserError } from '../../core/user-error';
import { userErrorMessage } from '../../core/user-error-message';
import type { PlatformAdapter } from '../../platform/platform';
import type { LiveTab } from './live-tab';
import { type MicrophoneControls, PushToTalkRouter } from './push-to-talk-router';
import {
  logTransitionDecision,
  type RememberedScenario,
  readTransitionPreferences,
  rememberTransitionChoice,
  resolveActiveSessionKind,
  waitUntil,
} from './session-transition';
import { type Outlook, SessionTransitionCoordinator } from './session-transition-coordinator';

export const CLOSE_MEETING_TO_ACCEPT = 'Сначала закройте встречу, чтобы принять звонок';

const LEAVING_LIMIT_MS = 5_000;

/** The voice channel that the user may be in. */
export interface VoiceSession extends MicrophoneControls {
  readonly status: string;
  /** The user wants to be in a channel, whether or not the connection is there. */
  readonly isJoined: boolean;
  readonly isFullyDisconnected: boolean;
  sessionActivity(): SessionActivity;
  transitionDiagnostics(): unknown;
  /** Calls the listener whenever one of the values above may have changed. */
  subscribe(listener: () => void): () => void;
  /** Replaces the account's voice sessions on other devices. */
  connect(channelId: string, otherVoiceSessionIds: readonly string[]): Promise<void>;
  disconnect(): Promise<void>;
  /** The user's place in the channel is lost. */
  dismissed(reason: string): void;
}

export interface LiveSessionsServices {
  readonly userId: string;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off' | 'voiceSnapshot'>;
  readonly platform: Pick<
    PlatformAdapter,
    | 'onPushToTalkStart'
    | 'onPushToTalkEnd'
    | 'onMicrophoneToggle'
    | 'onHiddenToTray'
    | 'showNotification'
    | 'postponeUpdate'
  >;
  /** Missing where there are no voice channels. */
  readonly voice?: VoiceSession | undefined;
  readonly tab: Pick<LiveTab, 'take' | 'leave'>;
  /** Only for calls: unlike a channel, one can't move to another tab. */
  readonly callTab: Pick<LiveTab, 'take' | 'leave' | 'isTakenElsewhere'>;
  isMeetingOpen?(): boolean;
  /** Shows an error in the window. */
  showError(text: string): void;
}

type DirectCall = Pick<
  DirectCallController,
  | 'state'
  | 'startCall'
  | 'accept'
  | 'end'
  | 'talk'
  | 'toggleMicrophone'
  | 'sessionActivity'
  | 'transitionDiagnostics'
  | 'endForVoiceChannelTransition'
>;

/** The user is in one call or in one voice channel, never in both. */
export class LiveSessions implements AccountPart {
  readonly coordinator = new SessionTransitionCoordinator();
  private readonly router: PushToTalkRouter;
  /** Stands for the user's way into a voice channel; closing the account ends it. */
  private joining: object | null = null;
  /** Its function ends the user's part in a meeting; null outside one. */
  readonly meeting = createStore<{ leave: (() => void) | null }>(() => ({ leave: null }));

  constructor(
    private readonly call: DirectCall,
    private readonly services: LiveSessionsServices,
  ) {
    this.router = new PushToTalkRouter(() => {
      const { voice } = services;
      const kind = resolveActiveSessionKind({
        voiceJoined: voice?.isJoined ?? false,
        directCallStatus: call.state.getState().status,
      });
      return kind === 'direct-call' ? call : ((kind && voice) ?? null);
    });
  }

  start(): () => void {
    const { realtime, platform, voice, tab, callTab } = this.services;
    const changed = () => {
      this.holdTab();
      this.coordinator.reconsider();
    };
    const stops = [
      platform.onPushToTalkStart(() => this.router.pushToTalkStart()),
      platform.onPushToTalkEnd(() => this.router.pushToTalkEnd()),
      platform.onMicrophoneToggle(() => this.router.microphoneToggle()),
      platform.onHiddenToTray(() => this.hiddenToTray()),
      this.call.state.subscribe(changed),
      voice?.subscribe(changed),
      subscribeRealtime(realtime, { closing: () => this.coordinator.cancelAll() }),
    ];
    return () => {
      for (const stop of stops) stop?.();
      this.joining = null;
      this.coordinator.cancelAll();
      this.router.reset();
      tab.leave();
      callTab.leave();
    };
  }

  /** One that only rings doesn't count. */
  private get isInCall(): boolean {
    return this.call.state.getState().status !== 'incoming' && this.call.sessionActivity() !== 'none';
  }

  /** `leave` ends the meeting that the user has joined; null says that they have left it. */
  readonly setMeeting = (leave: (() => void) | null): void => {
    this.meeting.setState({ leave });
    this.holdTab();
  };

  private holdTab(): void {
    const { voice, tab, callTab } = this.services;
    if (this.isInCall || voice?.isJoined || this.meeting.getState().leave) tab.take(() => this.endHere());
    else tab.leave();
    if (this.isInCall) callTab.take(() => {});
    else callTab.leave();
  }

  /** The user goes on in another tab. */
  private endHere(): void {
    // A call that rings here too may have been accepted there.
    if (this.isInCall) this.call.end();
    this.services.voice?.dismissed('transferred');
    this.meeting.getState().leave?.();
  }

  /** A call or a voice channel uses the microphone. */
  readonly isTalking = (): boolean =>
    this.isInCall || (this.services.voice?.sessionActivity() ?? 'none') !== 'none';

  /** Others may hear the user: in a call, a voice channel or a meeting. */
  readonly isHeard = (): boolean => this.isTalking() || this.meeting.getState().leave !== null;

  private hiddenToTray(): void {
    if (!this.isHeard()) return;
    const body = 'Окно в трее, а вы остаётесь в разговоре: микрофон сам не выключится.';
    this.services.platform.showNotification({ kind: 'call', title: 'Nadri', body }).catch(() => {});
  }

  /** Calls the listener whenever `isTalking` may have changed. Returns a function that unsubscribes it. */
  readonly subscribeToTalking = (listener: () => void): (() => void) => {
    const stops = [this.call.state.subscribe(listener), this.services.voice?.subscribe(listener)];
    return () => {
      for (const stop of stops) stop?.();
    };
  };

  async acceptIncomingCall(): Promise<void> {
    if (this.isInMeeting(CLOSE_MEETING_TO_ACCEPT)) return;
    const { callId } = this.call.state.getState();
    const isStillRinging = () => {
      const state = this.call.state.getState();
      return state.status === 'incoming' && state.callId === callId;
    };
    if (!callId || !isStillRinging()) return;
    await this.leaveVoiceFor(
      'accept_call_from_voice_channel',
      // Not awaited: accepting may first have to ask for the microphone.
      () => {
        if (!isStillRinging()) return;
        this.services.platform.postponeUpdate();
        void this.call.accept();
      },
      isStillRinging,
    );
  }

  async startDirectCall(target: CallStartTarget): Promise<void> {
    if (this.isInMeeting('Сначала закройте встречу, чтобы начать другой звонок')) return;
    // The service would end the one that runs there.
    if (!this.isTalking() && (await this.services.callTab.isTakenElsewhere())) {
      this.services.showError('Вы уже разговариваете в другой вкладке. Сначала завершите звонок там.');
      return;
    }
    await this.leaveVoiceFor('start_call_from_voice_channel', () => {
      const state = this.call.state.getState();
      if (state.status !== 'idle' && !isTerminal(state)) throw new UserError('Другой звонок уже активен');
      this.call.startCall(target);
    });
  }

  /** Resolves when the user is in the channel, or will not be. */
  async joinVoiceChannel(channelId: string): Promise<void> {
    if (this.joining || this.coordinator.busy) return;
    if (this.isInMeeting('Сначала закройте встречу, чтобы войти в голосовой канал')) return;
    const joining = {};
    this.joining = joining;
    try {
      await this.join(channelId, () => joining === this.joining);
    } catch (error) {
      this.services.showError(userErrorMessage(error));
    } finally {
      if (joining === this.joining) this.joining = null;
    }
  }

  private async join(channelId: string, isWanted: () => boolean): Promise<void> {
    const { call, coordinator } = this;
    const { realtime, voice } = this.services;
    if (!voice) return;
    const { otherVoiceSessionIds = [] } = await realtime.voiceSnapshot();
    if (!isWanted() || coordinator.busy) return;
    if (otherVoiceSessionIds.length > 0) {
      const isConfirmed = await coordinator.request({
        scenario: 'transfer_voice_device',
        confirm: true,
        outlook: () => 'conflict',
        run: async () => {},
      });
      if (!isConfirmed) return;
    }
    const { callId } = call.state.getState();
    const { conflictReason } = call.transitionDiagnostics();
    const hasConflictingDirectCall = call.sessionActivity() === 'conflict';
    let joined: Promise<void> | undefined;
    await this.switch(
      'join_voice_channel_from_call',
      hasConflictingDirectCall,
      { hasConflictingDirectCall, conflictReason },
      () => {
        if (callId && call.state.getState().callId !== callId) return 'pointless';
        return call.sessionActivity() === 'conflict' ? 'conflict' : 'free';
      },
      async (signal) => {
        await call.endForVoiceChannelTransition();
        if (signal.aborted) return;
        // A failure stays in the session's state, where the window shows it.
        joined = voice.connect(channelId, otherVoiceSessionIds).catch(() => {});
      },
    );
    // Not as a part of the switch: the microphone may have to be asked for, and a call may come meanwhile.
    await joined;
  }

  private async leaveVoiceFor(
    scenario: RememberedScenario,
    call: () => void,
    isWanted = () => true,
  ): Promise<void> {
    const { voice } = this.services;
    const isInVoice = () => voice?.sessionActivity() === 'conflict';
    const hasConflictingVoiceChannel = isInVoice();
    try {
      await this.switch(
        scenario,
        hasConflictingVoiceChannel,
        {
          hasConflictingVoiceChannel,
          conflictReason: hasConflictingVoiceChannel ? `voice_channel_${voice?.status}` : null,
        },
        () => (!isWanted() ? 'pointless' : isInVoice() ? 'conflict' : 'free'),
        async (signal) => {
          if (voice) await leaveVoiceChannel(voice, signal);
          if (signal.aborted) return;
          call();
        },
      );
    } catch (error) {
      this.services.showError(userErrorMessage(error));
    }
  }

  private async switch(
    scenario: RememberedScenario,
    isConflicting: boolean,
    decision: object,
    outlook: () => Outlook,
    run: (signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    const { coordinator, call } = this;
    const { userId, voice } = this.services;
    if (coordinator.busy) return;
    const warningSuppressed = readTransitionPreferences(userId)[scenario];
    const willPrompt = isConflicting && !warningSuppressed;
    logTransitionDecision(scenario, call, voice, coordinator, { ...decision, warningSuppressed, willPrompt });
    await coordinator.request({
      scenario,
      confirm: willPrompt,
      outlook,
      onConfirmed: (remember) => remember && rememberTransitionChoice(userId, scenario),
      run,
    });
  }

  private isInMeeting(text: string): boolean {
    const isOpen = this.services.isMeetingOpen?.() ?? false;
    if (isOpen) this.services.showError(text);
    return isOpen;
  }
}

async function leaveVoiceChannel(voice: VoiceSession, signal: AbortSignal): Promise<void> {
  const activity = voice.sessionActivity();
  if (activity === 'none') return;
  if (activity === 'conflict') await voice.disconnect();
  else await waitUntil(() => voice.isFullyDisconnected, signal, LEAVING_LIMIT_MS);
  if (!signal.aborted && !voice.isFullyDisconnected) {
    throw new UserError('Не удалось полностью покинуть голосовой канал');
  }
}
