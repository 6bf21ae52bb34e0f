import { ApiError, type CommunitiesClient } from '@nadri/api-client';
import { prepareMicrophone } from '../../audio/live/live-microphone';
import type { SystemSoundPlayer } from '../../audio/live/system-sounds';
import type { ConnectionTelemetry } from '../../core/connection-telemetry';
import type { RealtimeClient } from '../../core/realtime-client';
import type { SessionActivity } from '../../core/session-activity';
import { SingleRun } from '../../core/single-run';
import { UserError } from '../../core/user-error';
import type { PlatformAdapter } from '../../platform/platform';
import type { StreamingTelemetry } from '../streaming-telemetry';
import type { ScreenShareStartedNotice, VoiceChannel, VoiceChannelState } from '../voice-channel';
import { ensureAudible } from './audible-window';
import { ChannelControls } from './channel-controls';
import { isTakenOver, joinErrorText } from './join-error';
import { describePlace } from './place-description';
import type { ScreenSources } from './screen-share';
import { VoiceLevels } from './voice-levels';
import { VoiceRecovery } from './voice-recovery';
import type { VoiceRoom, VoiceRoomSurroundings } from './voice-room';
import { rightsOf, withoutChannel, withoutMedia } from './voice-state';
import { VoiceStay } from './voice-stay';

export interface VoiceChannelSessionServices {
  readonly realtime: Pick<
    RealtimeClient,
    'connected' | 'waitUntilConnected' | 'connectVoice' | 'disconnectVoice' | 'updateVoiceState' | 'setUrgent'
  >;
  readonly communitiesApi: Pick<CommunitiesClient, 'getVoiceAccess'>;
  readonly telemetry: Pick<ConnectionTelemetry, 'startTrace' | 'finishTrace' | 'record'>;
  readonly sounds: Pick<SystemSoundPlayer, 'preload' | 'play'>;
  readonly platform: ScreenSources & Pick<PlatformAdapter, 'ensureAudioOutputUnmuted'>;
  /** Missing where shared screens aren't measured. */
  readonly streaming?: StreamingTelemetry;
  /** Loads the client of the media server first. */
  openRoom(surroundings: VoiceRoomSurroundings): Promise<VoiceRoom>;
}

const DISMISSAL_TEXTS: Partial<Record<string, string>> = {
  transferred: 'Голосовое подключение перенесено на другое устройство',
  forced: 'Вы были отключены от голосового канала модератором',
  move_failed: 'Не удалось подключиться к новому голосовому каналу',
};

const RIGHTS_PAUSE_MS = 1_000;

/** The user's place in the voice channels: in one of them at a time, or in none. */
export class VoiceChannelSession extends ChannelControls implements VoiceChannel {
  private readonly voiceLevels = new VoiceLevels();
  readonly levels = this.voiceLevels.state;
  private leaving: Promise<void> | null = null;
  /** Left, but the service has not confirmed it: a lost network swallows what it was told. */
  private readonly unconfirmedLeaves = new Set<VoiceStay>();
  private readonly recovery: VoiceRecovery;
  private readonly rights = new SingleRun(() => this.readRights());
  private readonly shareListeners = new Set<(notice: ScreenShareStartedNotice) => void>();

  constructor(protected override readonly services: VoiceChannelSessionServices) {
    super(services);
    this.recovery = new VoiceRecovery(services.realtime, {
      announce: (stay) => this.announceAgain(stay),
      openRoom: (stay, signal) => this.openRoom(stay, signal),
      openMicrophone: (stay) => this.openMicrophone(stay),
      restored: (stay) => this.arrive(stay),
      failed: (stay) => this.giveUp(stay),
    });
  }

  /** Returns a function that unsubscribes. */
  subscribeScreenShareStarted(listener: (notice: ScreenShareStartedNotice) => void): () => void {
    this.shareListeners.add(listener);
    return () => this.shareListeners.delete(listener);
  }

  // For the shell, which keeps the user in one call or one channel

  get status(): VoiceChannelState['status'] {
    return this.state.getState().status;
  }

  get isJoined(): boolean {
    return this.stay !== null;
  }

  get isFullyDisconnected(): boolean {
    return !this.stay && this.status === 'idle';
  }

  /** Also while the user is still joining it. */
  get channelId(): string | null {
    return this.stay?.channelId ?? null;
  }

  get voiceSessionId(): string | null {
    return this.stay?.voiceSessionId ?? null;
  }

  sessionActivity(): SessionActivity {
    if (this.stay) return 'conflict';
    return this.leaving ? 'cleanup' : 'none';
  }

  transitionDiagnostics(): unknown {
    return {
      ...describePlace(this.state.getState(), this.stay),
      pendingLeave: this.leaving !== null,
      activity: this.sessionActivity(),
    };
  }

  subscribe(listener: () => void): () => void {
    return this.state.subscribe(listener);
  }

  // Joining

  /** Replaces the account's voice sessions on other devices. */
  connect(channelId: string, otherVoiceSessionIds: readonly string[] = []): Promise<void> {
    const { stay, status } = this;
    if (stay?.channelId === channelId && status !== 'reconnecting') {
      return stay.joining ?? Promise.resolve();
    }
    if (stay) void this.reportLeaving(stay);
    return this.enter(channelId, otherVoiceSessionIds);
  }

  /** A moderator has moved the user; the service knows that they leave their channel. */
  async move(channelId: string): Promise<void> {
    if (this.stay && this.stay.channelId !== channelId) await this.enter(channelId, []);
    // They may have left before or meanwhile. Who has chosen another channel since may stay there: a failed move ends it.
    if (!this.stay) {
      throw new UserError('Пользователь уже вышел из голосового канала');
    }
  }

  private enter(channelId: string, otherVoiceSessionIds: readonly string[]): Promise<void> {
    const { telemetry, realtime, sounds } = this.services;
    const { stay: former } = this;
    const stay: VoiceStay = new VoiceStay(channelId, telemetry, () => {
      if (!this.recovery.isHealthy(stay)) this.recover(stay);
    });
    // Before anybody hears of a change: a call that waits for the user to be in no channel must not begin now.
    this.stay = stay;
    if (former) {
      former.end();
      former.finish();
      this.voiceLevels.stop();
    }
    stay.record({ event_name: 'user_connection_initiated', new_state: 'connecting' });
    realtime.setUrgent(this, true);
    prepareMicrophone();
    void ensureAudible(this.services.platform, stay);
    sounds.preload('self-voice-disconnected').catch(() => {});
    this.state.setState({
      ...withoutChannel,
      status: 'connecting',
      desired: { kind: 'joined', channelId },
      serverParticipation: 'joining',
      mediaSession: 'connecting',
      error: null,
    });
    stay.record({
      event_name: 'voice_channel_join_started',
      previous_state: 'idle',
      new_state: 'connecting',
    });
    stay.joining = this.join(stay, otherVoiceSessionIds).finally(() => {
      stay.joining = null;
      if (!stay.isOver && !this.recovery.isHealthy(stay)) this.recover(stay);
    });
    return stay.joining;
  }

  private async join(stay: VoiceStay, otherVoiceSessionIds: readonly string[]): Promise<void> {
    try {
      await stay.during(this.prepare(stay, otherVoiceSessionIds));
      if (stay.isOver) return;
      this.arrive(stay);
      stay.record({
        event_name: 'voice_channel_join_confirmed',
        previous_state: 'connecting',
        new_state: 'connected',
        outcome: 'success',
      });
    } catch (error) {
      if (stay.isOver) return;
      this.end();
      void this.reportLeaving(stay);
      stay.record({
        event_name: 'session_failed',
        level: 'error',
        reason_code: 'media_connection_failed',
        outcome: 'failed',
        error,
      });
      throw new UserError(this.fail(stay, joinErrorText(error, stay.stage)), { cause: error });
    }
  }

  private async prepare(stay: VoiceStay, otherVoiceSessionIds: readonly string[]): Promise<void> {
    await this.announce(stay, otherVoiceSessionIds);
    if (stay.isOver) return;
    await this.openRoom(stay);
    if (stay.isOver) return;
    stay.record({
      event_name: 'media_connection_established',
      stage_duration_ms: stay.trace.stageDuration(),
      outcome: 'success',
    });
    stay.stage = 'microphone';
    await this.openMicrophone(stay);
  }

  /** Enters the channel on the service, which the media server requires. */
  private async announce(stay: VoiceStay, otherVoiceSessionIds: readonly string[] = []): Promise<void> {
    const { connection } = await this.services.realtime.connectVoice(
      stay.channelId,
      stay.trace.snapshot(),
      stay.voiceSessionId,
      [...otherVoiceSessionIds],
    );
    if (stay.isOver) return;
    if (!connection) throw new Error('Voice presence was not established');
    stay.isAnnounced = true;
    this.applyToMicrophone({ connection, serverMuted: connection.serverMuted });
    this.sendVoiceState();
  }

  private async announceAgain(stay: VoiceStay): Promise<void> {
    try {
      await this.announce(stay);
    } catch (error) {
      if (isTakenOver(error)) this.dismissed('transferred', stay.voiceSessionId);
      // The channel may be closed to the user since.
      else this.refreshMediaPermissions();
      throw error;
    }
  }

  /** Camera and shared screen end with the former room. */
  private async openRoom(stay: VoiceStay, signal?: AbortSignal): Promise<void> {
    const access = await this.access(stay);
    signal?.throwIfAborted();
    if (stay.isOver) return;
    stay.stage = 'server';
    stay.record({ event_name: 'media_connection_started' });
    stay.room?.close();
    stay.room = null;
    this.state.setState({ ...withoutMedia, ...rightsOf(access) });
    const room = await this.services.openRoom(this.surroundingsOf(stay));
    if (stay.isOver) {
      room.close();
      return;
    }
    stay.room = room;
    await room.connect(access, signal);
    if (stay.isOver) return;
    // The computer was closed while the user was on the way into the channel.
    if (stay.sleep.hasJustWoken) {
      this.giveUp(stay);
      return;
    }
    this.voiceLevels.start({
      userId: room.userId,
      stream: () => (room.microphone.isHeard ? room.microphone.stream : null),
    });
  }

  private async openMicrophone({ room }: VoiceStay): Promise<void> {
    if (!room || this.state.getState().isListener) return;
    room.microphone.setOpen(this.mayTalk);
    try {
      await room.microphone.open();
      // Only now a browser may allow the chosen headphones.
      room.voices.apply();
    } catch (error) {
      // A recovery opens it again.
      if (room.isConnected) throw error;
    }
  }

  private arrive(stay: VoiceStay): void {
    stay.isInterrupted = false;
    this.state.setState({
      status: 'connected',
      serverParticipation: 'present',
      mediaSession: 'connected',
      error: null,
    });
    this.showMicrophone();
  }

  // Leaving

  disconnect(): Promise<void> {
    const { stay } = this;
    if (!stay) {
      if (this.state.getState().error) this.reset();
      return this.leaving ?? Promise.resolve();
    }
    this.playLost(stay);
    this.end();
    this.state.setState({
      status: 'disconnecting',
      desired: { kind: 'idle' },
      serverParticipation: 'unknown',
    });
    const leaving = this.leave(stay).finally(() => {
      if (this.leaving !== leaving) return;
      this.leaving = null;
      // For those who wait until the session is over.
      this.state.setState({});
    });
    this.leaving = leaving;
    return leaving;
  }

  private async leave(stay: VoiceStay): Promise<void> {
    try {
      await this.tellLeaving(stay);
    } finally {
      stay.record({
        event_name: 'voice_channel_left',
        reason_code: 'user_left_channel',
        previous_state: 'disconnecting',
        new_state: 'idle',
        outcome: 'success',
      });
      stay.record({ event_name: 'client_state_cleared', new_state: 'idle', outcome: 'success' });
      stay.finish();
      // Unless the user has joined another channel since.
      if (this.status === 'disconnecting') {
        this.reset();
        this.forgetWishes();
      }
    }
  }

  /** The service has ended the voice session with this id, or any. */
  dismissed(reason: string, voiceSessionId?: string): void {
    if (reason === 'left' || (voiceSessionId && voiceSessionId !== this.voiceSessionId)) return;
    this.revoke(DISMISSAL_TEXTS[reason], reason === 'transferred');
  }

  private revoke(text = 'Доступ к голосовому каналу отозван', isTransferred = false): void {
    const { stay } = this;
    if (!stay) return;
    this.playLost(stay);
    this.end();
    // A recovery may have entered the channel again in the meantime.
    void this.reportLeaving(stay);
    this.fail(stay, text);
    this.forgetWishes();
    if (isTransferred) this.state.setState({ status: 'idle', mediaSession: 'absent' });
  }

  /** Stops the media at once and forgets the stay. */
  private end(): void {
    this.stay?.end();
    this.stay = null;
    this.voiceLevels.stop();
    this.services.realtime.setUrgent(this, false);
    this.state.setState(withoutMedia);
  }

  private async tellLeaving(stay: VoiceStay): Promise<void> {
    this.unconfirmedLeaves.add(stay);
    await this.services.realtime.disconnectVoice(stay.trace.snapshot(), stay.voiceSessionId);
    this.unconfirmedLeaves.delete(stay);
  }

  private async reportLeaving(stay: VoiceStay): Promise<void> {
    // A lost connection delivers it later.
    await this.tellLeaving(stay).catch(() => {});
  }

  private fail(stay: VoiceStay, error: string): string {
    this.state.setState({
      ...withoutChannel,
      status: 'failed',
      desired: { kind: 'idle' },
      mediaSession: 'failed',
      error,
    });
    stay.record({ event_name: 'client_state_cleared', new_state: 'failed', outcome: 'failed' });
    stay.finish();
    return error;
  }

  private reset(): void {
    this.state.setState({ ...withoutChannel, status: 'idle', desired: { kind: 'idle' }, error: null });
  }

  // Rights

  /** After the user's rights may have changed. */
  refreshMediaPermissions(): void {
    // After a failure everything stays as it is until the next change.
    void this.rights.run();
  }

  private async readRights(): Promise<void> {
    const { stay } = this;
    // They may have changed since the join read them.
    await stay?.joining?.catch(() => {});
    if (!stay?.room) return;
    try {
      const access = await this.access(stay);
      if (stay.isOver) return;
      if (!access.canPublishCamera) stay.room?.camera.stop();
      if (!access.canPublishScreenShare) stay.room?.screenShare.stop();
      this.applyToMicrophone(rightsOf(access));
      // The browser may ask the user first.
      if (stay.room?.maySpeak && !stay.room.microphone.isWanted) this.openMicrophone(stay).catch(() => {});
    } catch (error) {
      const isLost = error instanceof ApiError && (error.status === 403 || error.status === 404);
      if (isLost && !stay.isOver) this.revoke();
    }
    // All members of a community ask after each change to it.
    await new Promise((resolve) => setTimeout(resolve, RIGHTS_PAUSE_MS));
  }

  // Lost connections

  /** Once for each interruption. */
  private playLost(stay: VoiceStay): void {
    if (stay.joining) return;
    this.playSound('self-voice-disconnected', () => this.stay === stay || this.stay === null);
    stay.isInterrupted = true;
  }

  private surroundingsOf(stay: VoiceStay): VoiceRoomSurroundings {
    const { platform, streaming } = this.services;
    const { channelId, voiceSessionId } = stay;
    return {
      channelId,
      voiceSessionId,
      sources: platform,
      streaming,
      state: () => this.state.getState(),
      show: (change) => this.state.setState(change),
      record: (fields) => stay.record(fields),
      setSpeakers: (levels) => this.voiceLevels.setSpeakers(levels),
      microphoneChanged: () => this.showMicrophone(),
      interrupted: () => {
        this.state.setState({ mediaSession: 'reconnecting' });
        this.playLost(stay);
        this.recover(stay);
        this.refreshMediaPermissions();
      },
      restored: () => this.state.setState({ mediaSession: 'connected' }),
      rightsChanged: () => this.refreshMediaPermissions(),
      lost: (isDismissed) => {
        stay.record({
          event_name: 'media_connection_disconnected',
          level: 'error',
          reason_code: 'media_connection_disconnected',
          outcome: 'interrupted',
        });
        stay.isDismissed = isDismissed;
        this.state.setState({ mediaSession: 'failed' });
        this.talk.release();
        this.playLost(stay);
        this.recover(stay);
      },
      screenShareStarted: (userId, publicationId) => {
        this.playSound('voice-stream');
        for (const listener of [...this.shareListeners]) {
          listener({ channelId: stay.channelId, publicationId, userId });
        }
      },
    };
  }

  /** The connection to the service is lost. */
  connectionLost(): void {
    if (!this.stay) return;
    this.stay.isAnnounced = false;
    this.recover(this.stay);
  }

  connectionRestored(): void {
    for (const stay of this.unconfirmedLeaves) void this.reportLeaving(stay);
  }

  private recover(stay: VoiceStay): void {
    if (stay.isOver) return;
    if (stay.sleep.hasJustWoken && !stay.room?.isConnected) {
      this.giveUp(stay);
      return;
    }
    // A join checks the connection at its end.
    if (stay.joining) return;
    this.state.setState({ status: 'reconnecting', serverParticipation: 'unknown' });
    void this.recovery.run(stay);
  }

  private giveUp(stay: VoiceStay): void {
    this.playLost(stay);
    this.end();
    void this.reportLeaving(stay);
    stay.record({
      event_name: 'reconnect_attempt_failed',
      level: 'error',
      reason_code: 'reconnect_exhausted',
      previous_state: 'reconnecting',
      new_state: 'failed',
      outcome: 'failed',
    });
    const { desired } = this.state.getState();
    this.fail(stay, 'Не удалось восстановить голосовое подключение');
    // The window may offer the channel again.
    this.state.setState({ desired });
  }
}
