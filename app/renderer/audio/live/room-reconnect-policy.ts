import type { ReconnectPolicy } from 'livekit-client';

const LONGEST_PAUSE_MS = 1_000;

/** By itself the client of the media server soon pauses for many seconds, also when the network has long been back. */
export const roomReconnectPolicy = (maxDurationMs: number): ReconnectPolicy => ({
  nextRetryDelayInMs: ({ retryCount, elapsedMs }) =>
    elapsedMs < maxDurationMs ? Math.min(LONGEST_PAUSE_MS, retryCount * 300) : null,
});
