import type { CallsClient, IceServer } from '@nadri/api-client';
import { LiveMicrophone, prepareMicrophone } from '../audio/live/live-microphone';
import type { TalkSwitch } from '../audio/live/talk-switch';
import { pauseMedia } from '../audio/media-playback';
import type { TelemetryFields } from '../core/connection-telemetry';
import type { ConnectionTrace } from '../core/connection-trace';
import type { RealtimeClient } from '../core/realtime-client';
import type { CallSignal } from '../core/realtime-events';
import { type ReconnectAttempt, ReconnectLoop, reconnectPolicy } from '../core/reconnect-loop';
import { recordedReconnect } from '../core/recorded-reconnect';
import { SleepWatch } from '../core/sleep-watch';
import { firstAnswer } from '../core/time-limit';
import { CallConnection } from './call-connection';
import { CallPlayback } from './call-playback';
import { type DirectCallState, microphoneFailureText } from './call-state';

type Connection = Pick<CallConnection, keyof CallConnection>;
type Microphone = Pick<LiveMicrophone, 'open' | 'stream' | 'setEnabled' | 'close'>;
type Playback = Pick<CallPlayback, 'play' | 'setGameMode' | 'close'>;

export interface CallMedia {
  /** Called as soon as it rings. */
  prepare(): void;
  microphone(...options: ConstructorParameters<typeof LiveMicrophone>): Microphone;
  connection(...options: ConstructorParameters<typeof CallConnection>): Connection;
  playback(gameMode: boolean): Playback;
}

export const pageMedia: CallMedia = {
  prepare: prepareMicrophone,
  microphone: (options) => new LiveMicrophone(options),
  connection: (options) => new CallConnection(options),
  playback: (gameMode) => new CallPlayback(gameMode),
};

export interface RunningCallServices {
  readonly realtime: Pick<RealtimeClient, 'connected' | 'waitUntilConnected'>;
  readonly callsApi: Pick<CallsClient, 'getIceServers'>;
  readonly media: CallMedia;
  readonly talk: TalkSwitch;
}

/** What the call reports. Nothing is reported after its end. */
export interface CallReports {
  /** The two can hear each other, for the first time or again. */
  connected(): void;
  /** The connection is lost and being restored. */
  unstable(): void;
  failed(error: unknown, reason?: string): void;
  /** The microphone or its noise suppression has changed. */
  changed(change: Pick<DirectCallState, 'rnnoise' | 'message'>): void;
  signal(signal: CallSignal): void;
  record(fields: TelemetryFields): void;
  /** The computer has slept for long. */
  woken(): void;
}

/**
 * Everything that belongs to one call: microphone, connection, playback and their recovery. Code that has waited checks
 * `isOver` before it goes on.
 */
export class RunningCall {
  /** Identifies the call until the service has given it an id. */
  requestId: string | null = null;
  /** One side has accepted the other's call, and the service knows. */
  isAnswered = false;
  hasSentAccept = false;
  /** Why this side could not go on, in words. */
  failure: string | undefined;
  private preparation: Promise<void> | null = null;
  private iceServers: IceServer[] | null = null;
  private microphone: Microphone | null = null;
  private connection: Connection | null = null;
  private playback: Playback | null = null;
  private gameMode = false;
  /** The other side's offer or answer has arrived. */
  private hasDescription = false;
  readonly sleep = new SleepWatch(() => this.report.woken());
  private readonly recovery = new ReconnectLoop();
  private readonly end = new AbortController();
  private readonly stopTalk: () => void;
  private answerTimer: ReturnType<typeof setTimeout> | undefined;
  private graceTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly isCaller: boolean,
    readonly trace: ConnectionTrace,
    private readonly services: RunningCallServices,
    private readonly report: CallReports,
  ) {
    this.stopTalk = services.talk.state.subscribe(({ isOpen }) => this.microphone?.setEnabled(isOpen));
    services.media.prepare();
  }

  get isOver(): boolean {
    return this.end.signal.aborted;
  }

  get isRecovering(): boolean {
    return this.recovery.active;
  }

  get hasConnection(): boolean {
    return this.connection !== null;
  }

  get mediaState(): 'absent' | 'connecting' | 'connected' | 'reconnecting' {
    if (!this.preparation) return 'absent';
    if (this.isRecovering) return 'reconnecting';
    return this.connection?.isConnected ? 'connected' : 'connecting';
  }

  /** Only the latest deadline counts. */
  expectAnswer(limitMs: number, giveUp: () => void): void {
    clearTimeout(this.answerTimer);
    this.answerTimer = setTimeout(giveUp, limitMs);
  }

  hasAnswer(): void {
    clearTimeout(this.answerTimer);
    this.answerTimer = undefined;
  }

  get expectsAnswer(): boolean {
    return this.answerTimer !== undefined;
  }

  setGameMode(gameMode: boolean): void {
    this.gameMode = gameMode;
    this.playback?.setGameMode(gameMode);
  }

  close(): void {
    this.end.abort();
    this.sleep.stop();
    this.stopTalk();
    this.recovery.cancel();
    clearTimeout(this.answerTimer);
    clearTimeout(this.graceTimer);
    this.connection?.close();
    this.microphone?.close();
    this.playback?.close();
  }

  // Preparing and connecting

  /** Opens everything that talking needs, once for a call. A failed attempt may be repeated. */
  prepare(): Promise<void> {
    this.preparation ??= this.openMedia().catch((error) => {
      this.preparation = null;
      throw error;
    });
    return this.preparation;
  }

  async connect(): Promise<void> {
    await this.prepare();
    if (this.isOver) return;
    const connection = this.openConnection();
    if (this.isCaller) await connection.offer();
    if (this.isOver) return;
    const { webRtcTimeoutMs, maxDurationMs } = reconnectPolicy;
    this.expectAnswer(this.isCaller ? webRtcTimeoutMs : maxDurationMs, () => {
      if (this.hasDescription || this.mediaState !== 'connecting') return;
      // Offer or answer may be lost with the other side's network, or that side may have crashed while it rang.
      if (this.isCaller) this.recover();
      else this.report.failed(new Error('call signal timeout'));
    });
  }

  async receive(signal: CallSignal): Promise<void> {
    if (signal.description) this.hasDescription = true;
    try {
      await this.prepare();
    } catch {
      // The step that opened the microphone reports it.
      return;
    }
    if (!this.isOver) this.openConnection().receive(signal);
  }

  private async openMedia(): Promise<void> {
    const { realtime, callsApi, media, talk } = this.services;
    this.report.record({ event_name: 'media_connection_started', new_state: 'connecting' });
    // The call's window hides the players.
    pauseMedia();
    if (!this.iceServers) {
      // A call accepted during a short outage must not be lost.
      await realtime.waitUntilConnected(this.end.signal, reconnectPolicy.maxDurationMs);
      this.iceServers = (await firstAnswer(() => callsApi.getIceServers())).iceServers;
    }
    if (this.isOver) return;
    this.microphone ??= media.microphone({
      replaceTrack: async (track) => this.connection?.replaceTrack(track),
      onSuppression: (rnnoise) => this.changed({ rnnoise }),
      onMessage: (message) => this.changed({ message: message ?? undefined }),
      onFailure: (error) =>
        this.changed({ message: microphoneFailureText(error) ?? 'Не удалось применить аудиоустройство' }),
    });
    await this.microphone.open();
    if (!this.isOver) this.microphone.setEnabled(talk.state.getState().isOpen);
  }

  private changed(change: Pick<DirectCallState, 'rnnoise' | 'message'>): void {
    if (!this.isOver) this.report.changed(change);
  }

  private openConnection(): Connection {
    this.connection ??= this.services.media.connection({
      iceServers: this.iceServers ?? [],
      isCaller: this.isCaller,
      localTrack: () => {
        const stream = this.microphone?.stream;
        const track = stream?.getAudioTracks()[0];
        return stream && track ? { stream, track } : null;
      },
      send: (signal) => {
        if (!this.isOver) this.report.signal(signal);
      },
      onTrack: (track) => {
        this.playback ??= this.services.media.playback(this.gameMode);
        void this.playback.play(track);
      },
      onConnected: () => {
        clearTimeout(this.graceTimer);
        this.report.connected();
      },
      onUnstable: () => this.waitForConnection(),
      onLost: () => {
        this.report.record({
          event_name: 'media_connection_disconnected',
          level: 'error',
          reason_code: 'ice_failed',
          source_error_code: 'RTCPeerConnection.failed',
          outcome: 'failed',
        });
        this.recover();
      },
      onSignalFailed: (error) => {
        console.warn('[calls] a description was refused', error);
        // A recovery tries again, and a connection that works needs no further answer.
        if (!this.isRecovering && !this.connection?.isConnected) this.report.failed(error);
      },
    });
    return this.connection;
  }

  // Lost connections

  /** It may come back without help. */
  private waitForConnection(): void {
    this.services.talk.release();
    this.report.record({
      event_name: 'media_connection_unstable',
      level: 'warn',
      reason_code: 'media_connection_disconnected',
      outcome: 'interrupted',
    });
    clearTimeout(this.graceTimer);
    this.graceTimer = setTimeout(() => {
      if (!this.connection?.isConnected) this.recover();
    }, reconnectPolicy.webRtcTimeoutMs);
  }

  recover(): void {
    if (this.isOver || !this.isAnswered) return;
    this.services.talk.release();
    this.report.unstable();
    if (this.isRecovering) return;
    const traced = { trace: this.trace, record: this.report.record };
    this.recovery
      .start((attempt) =>
        recordedReconnect(traced, 'ice_failed', attempt.signal, () => this.reconnect(attempt)),
      )
      .then((isRestored) => {
        if (isRestored || this.isOver) return;
        if (this.isRestored) this.report.connected();
        else this.report.failed(new Error('WebRTC reconnect exhausted'), 'reconnect_exhausted');
      })
      .catch((error) => {
        if (!this.isOver) this.report.failed(error, 'reconnect_exhausted');
      });
  }

  /** Sound alone is not enough: without the service neither side could end the call. */
  private get isRestored(): boolean {
    return !!this.connection?.isConnected && this.services.realtime.connected;
  }

  private async reconnect({ attemptNumber, signal }: ReconnectAttempt): Promise<boolean> {
    await this.services.realtime.waitUntilConnected(signal, reconnectPolicy.signalingTimeoutMs);
    await this.prepare();
    if (signal.aborted || this.isOver) return false;
    const connection = this.openConnection();
    if (!connection.isConnected) {
      // An offer received in the meantime belongs to the existing connection.
      const hasNewOffer = connection.takeNewOffer();
      if (attemptNumber > 1 && (this.isCaller || !hasNewOffer)) connection.reset();
      if (this.isCaller) await connection.offer(true);
      if (!(await connection.waitUntilConnected(reconnectPolicy.webRtcTimeoutMs, signal))) return false;
    }
    if (signal.aborted || !this.isRestored) return false;
    this.report.connected();
    return true;
  }
}
