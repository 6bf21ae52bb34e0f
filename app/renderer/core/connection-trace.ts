import {
  type ConnectionTelemetryDirection,
  type ConnectionTelemetryScenario,
  type ConnectionTraceMetadata,
  newConnectionTraceMetadata,
  nextConnectionAttemptMetadata,
} from '@nadri/shared/telemetry/connection-telemetry';

/** Names a trace and its attempt in call and voice requests. */
export type TelemetryTraceSnapshot = ConnectionTraceMetadata;

/** One call or voice session from its first step to its end, through all its attempts. */
export class ConnectionTrace {
  constructor(
    readonly scenario: ConnectionTelemetryScenario,
    readonly direction?: ConnectionTelemetryDirection,
    private metadata: ConnectionTraceMetadata = newConnectionTraceMetadata(),
    private stageStartedAt: number = Date.now(),
  ) {}

  snapshot(): TelemetryTraceSnapshot {
    return { ...this.metadata };
  }

  nextAttempt(now = Date.now()): TelemetryTraceSnapshot {
    this.metadata = nextConnectionAttemptMetadata(this.metadata);
    this.stageStartedAt = now;
    return this.snapshot();
  }

  /** Milliseconds since the stage began; a new stage begins. */
  stageDuration(now = Date.now()): number {
    const duration = Math.max(0, now - this.stageStartedAt);
    this.stageStartedAt = now;
    return duration;
  }
}
