import type { ConnectionTelemetry, TelemetryFields } from '../../core/connection-telemetry';
import type { ConnectionTrace } from '../../core/connection-trace';
import { ReconnectLoop } from '../../core/reconnect-loop';
import { SleepWatch } from '../../core/sleep-watch';
import type { JoinStage } from './join-error';
import type { VoiceRoom } from './voice-room';

type Telemetry = Pick<ConnectionTelemetry, 'startTrace' | 'finishTrace' | 'record'>;

/**
 * The user's time in one channel, from the click to the end, through all its media rooms. Code that has waited checks
 * `isOver` before it goes on.
 */
export class VoiceStay {
  readonly voiceSessionId = crypto.randomUUID();
  readonly recovery = new ReconnectLoop();
  readonly sleep: SleepWatch;
  readonly trace: ConnectionTrace;
  room: VoiceRoom | null = null;
  /** Resolves when the user is in the channel or has left it. */
  joining: Promise<void> | null = null;
  stage: JoinStage = 'session';
  /** The service lists the user in the channel, and the connection has not been lost since. */
  isAnnounced = false;
  /** The media server has ended the connection by itself, and the service is about to say why. */
  isDismissed = false;
  /** The user knows that the connection is lost. */
  isInterrupted = false;
  /** Others have heard the user, or could have. */
  wasHeard = false;
  private readonly ending = new AbortController();

  constructor(
    readonly channelId: string,
    private readonly telemetry: Telemetry,
    woke: () => void,
  ) {
    this.sleep = new SleepWatch(woke);
    this.trace = telemetry.startTrace('voice_channel');
  }

  get isOver(): boolean {
    return this.ending.signal.aborted;
  }

  /** Waits for the work, but not beyond the end: a lost room answers late. */
  async during(work: Promise<void>): Promise<void> {
    const end = new Promise<void>((resolve) => {
      this.ending.signal.addEventListener('abort', () => resolve());
    });
    await Promise.race([work, end]);
  }

  record(fields: TelemetryFields): void {
    this.telemetry.record(this.trace, { voice_session_id: this.voiceSessionId, ...fields });
  }

  /** Nothing is captured or heard afterwards. */
  end(): void {
    if (this.isOver) return;
    this.ending.abort();
    this.sleep.stop();
    this.recovery.cancel();
    this.room?.close();
    this.room = null;
  }

  /** After the last report. */
  finish(): void {
    this.telemetry.finishTrace(this.trace);
  }
}
