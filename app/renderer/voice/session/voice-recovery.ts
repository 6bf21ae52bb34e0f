import type { RealtimeClient } from '../../core/realtime-client';
import { abortableDelay, reconnectPolicy } from '../../core/reconnect-loop';
import { recordedReconnect } from '../../core/recorded-reconnect';
import type { VoiceStay } from './voice-stay';

/** After the service has ended the connection, it says why; the user must not be back before. */
const EXPLANATION_MS = 1_000;

interface RecoverySteps {
  /** Enters the channel on the service again. */
  announce(stay: VoiceStay): Promise<void>;
  /** In the place of the lost one. */
  openRoom(stay: VoiceStay, signal: AbortSignal): Promise<void>;
  openMicrophone(stay: VoiceStay): Promise<void>;
  restored(stay: VoiceStay): void;
  failed(stay: VoiceStay): void;
}

/** Brings the user back into the channel after the service or the media server was lost. */
export class VoiceRecovery {
  constructor(
    private readonly realtime: Pick<RealtimeClient, 'connected' | 'waitUntilConnected'>,
    private readonly steps: RecoverySteps,
  ) {}

  isHealthy({ isAnnounced, room }: VoiceStay): boolean {
    return isAnnounced && room?.isConnected === true;
  }

  /** Does nothing more while it runs already. */
  async run(stay: VoiceStay): Promise<void> {
    stay.record({
      event_name: 'media_connection_unstable',
      level: 'warn',
      reason_code: this.realtime.connected ? 'media_connection_disconnected' : 'signaling_disconnected',
      previous_state: 'connected',
      new_state: 'reconnecting',
      outcome: 'interrupted',
    });
    if (stay.recovery.active) return;
    const isRestored = await stay.recovery
      .start(({ signal }) =>
        recordedReconnect(stay, 'media_connection_failed', signal, () => this.reconnect(stay, signal)),
      )
      .catch(() => false);
    if (stay.isOver) return;
    if (!isRestored) this.steps.failed(stay);
    else if (this.isHealthy(stay)) this.steps.restored(stay);
    else await this.run(stay);
  }

  private async reconnect(stay: VoiceStay, signal: AbortSignal): Promise<boolean> {
    const { signalingTimeoutMs, liveKitTimeoutMs } = reconnectPolicy;
    if (stay.isDismissed) await abortableDelay(EXPLANATION_MS, signal);
    stay.isDismissed = false;
    await this.realtime.waitUntilConnected(signal, signalingTimeoutMs);
    // The media server removes people whom the service doesn't list in the channel.
    await this.steps.announce(stay);
    signal.throwIfAborted();
    const isBack = await stay.room?.waitUntilConnected(liveKitTimeoutMs, signal);
    signal.throwIfAborted();
    if (!isBack) await this.steps.openRoom(stay, signal);
    signal.throwIfAborted();
    // A former listener's is opened when the media server allows it, too.
    if (!isBack || stay.room?.microphone.isWanted || stay.room?.maySpeak) {
      await this.steps.openMicrophone(stay);
    }
    return !signal.aborted;
  }
}
