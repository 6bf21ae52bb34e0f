/*
 * Builds the two descriptions of the client that accompany a stream: a fixed one sent at
 * registration and a sample of resource use with upload counters. Both merge browser figures with
 * those of the platform adapter. The registration keeps unknown device figures as null, while the
 * sample passes through withoutMissing.
 */
import { APP_VERSION } from '@nadri/shared/configuration';
import {
  isDesktopPage,
  osVersionString,
  telemetryBuildType,
  telemetryPlatform,
} from '../../core/page-environment';
import { releaseChannelOf } from '../../core/release-channel';
import { type Metrics, numberOf, rounded, withoutMissing } from '../../core/rtc-stats';
import type { PlatformAdapter } from '../../platform/platform';

/** The results of a stream's uploads so far. */
export interface UploadCounters {
  batchesSent: number;
  batchesFailed: number;
  recordsDropped: number;
  queueSaturationCount: number;
  /** By the wall clock; null before the first accepted batch. */
  lastSuccessfulUploadMs: number | null;
  lastPayloadBytes: number;
  lastRequestDurationMs: number;
}

/**
 * The part of the platform adapter needed here, so callers can pass a small object.
 */
export type ClientFigures = Pick<PlatformAdapter, 'getTelemetryDiagnostics' | 'getResourceMetrics'>;

const MEBIBYTE = 1024 * 1024;

/** Only some browsers report it. */
function scriptHeap(name: 'usedJSHeapSize' | 'totalJSHeapSize'): number | undefined {
  const { memory } = performance as Performance & { memory?: object };
  // Converts bytes to mebibytes, so 52428800 gives 50. A missing figure is counted as 0 and then
  // turned into undefined, so it is not mistaken for a measured empty heap.
  return (numberOf(memory, name) ?? 0) / MEBIBYTE || undefined;
}

/** Describes this client when a stream is registered. */
export function buildTelemetryRuntime(diagnostics: object): Metrics {
  const { hardwareConcurrency, maxTouchPoints } = navigator;
  // Zero in the figures with || null is treated as unknown. The diagnostics are spread last, so
  // they replace a browser figure of the same name.
  return {
    appVersion: APP_VERSION,
    buildType: telemetryBuildType,
    releaseChannel: releaseChannelOf(APP_VERSION).id,
    platform: telemetryPlatform,
    osVersion: osVersionString,
    runtime: isDesktopPage() ? 'desktop' : 'web',
    device: {
      hardware_concurrency: hardwareConcurrency || null,
      device_memory_gb: numberOf(navigator, 'deviceMemory') ?? null,
      max_touch_points: maxTouchPoints || 0,
      screen_width: screen.width || null,
      screen_height: screen.height || null,
      color_depth: screen.colorDepth || null,
      pixel_ratio: devicePixelRatio || null,
      js_heap_used_mb: scriptHeap('usedJSHeapSize') ?? null,
      ...diagnostics,
    },
  };
}

export async function sampleResourceMetrics(
  platform: ClientFigures,
  counters: UploadCounters,
): Promise<Metrics> {
  // If the host can't answer, an empty object takes its place and the browser figures and counters
  // are still sampled.
  const host = await platform.getResourceMetrics().catch(() => ({}));
  const { lastSuccessfulUploadMs } = counters;
  // The age of the last upload uses the wall clock, which can be set back; the lower bound of 0
  // keeps it from going negative. An upload at 10000 read at 12500 gives 2500. Before the first
  // accepted batch the age is null, not 0, which would look like an upload just now.
  return withoutMissing({
    js_heap_used_mb: rounded(scriptHeap('usedJSHeapSize')),
    js_heap_total_mb: rounded(scriptHeap('totalJSHeapSize')),
    process_cpu_percent: numberOf(host, 'process_cpu_percent'),
    process_memory_mb: numberOf(host, 'process_memory_mb'),
    gpu_video_encode_utilization_percent: numberOf(host, 'gpu_video_encode_utilization_percent'),
    gpu_3d_utilization_percent: numberOf(host, 'gpu_3d_utilization_percent'),
    gpu_encode_utilization_percent: numberOf(host, 'gpu_encode_utilization_percent'),
    telemetry_batches_sent: counters.batchesSent,
    telemetry_batches_failed: counters.batchesFailed,
    telemetry_records_dropped: counters.recordsDropped,
    telemetry_queue_saturation_count: counters.queueSaturationCount,
    telemetry_last_success_age_ms:
      lastSuccessfulUploadMs === null ? null : Math.max(0, Date.now() - lastSuccessfulUploadMs),
    telemetry_payload_bytes_last: counters.lastPayloadBytes,
    telemetry_request_duration_ms_last: counters.lastRequestDurationMs,
  });
}
