/*
 * Reports how much processor time and memory the application's processes use, and on which
 * runtime, engine and GPU they run. Processor use is the difference between two readings of the
 * process list, so each measurement leaves its reading behind for the next. Resource figures are
 * shared for a short span, while the description of the runtime is made once and kept. Both are
 * stored as promises, so callers that arrive meanwhile wait for the same work.
 */
import { release, version } from 'node:os';
import type { DesktopPlatform, PlatformTelemetry, ProcessUsage } from '@nadri/desktop-platform/platform';
import type { RuntimeResourceMetrics, RuntimeTelemetryDiagnostics } from '../bridge/types';
import type { TelemetryService } from '../host-services';
import { WindowsGpu } from './windows-gpu';

const NOT_EXPOSED = 'not_exposed_to_shell_webrtc_application_layer';
/** The processor time of shorter spans is too coarse for a percentage. */
const SHORTEST_SPELL_MS = 500;
const LONGEST_TEXT = 160;
const LONGEST_STATUS = 80;
const STATUS_NAMES = ['video_encode', 'videoEncode', 'accelerated_video_encode'];
/**
 * Either order of the words counts: encoder_for_video matches, video_decode does not.
 */
const VIDEO_ENCODING = /video.*encod|encod.*video/i;

/** What only the host can see of the application's processes and of its page engine. Its calls never reject. */
export class RuntimeTelemetry implements TelemetryService {
  /**
   * The span is counted from the request, not from the arrival of the answer.
   */
  private metrics: { since: number; answer: Promise<RuntimeResourceMetrics> } | null = null;
  private diagnostics: Promise<RuntimeTelemetryDiagnostics> | null = null;
  private lastReading: { at: number; cpuSeconds: Map<number, number> };
  private readonly windowsGpu: WindowsGpu;

  constructor(
    private readonly platform: Pick<DesktopPlatform, 'app' | 'telemetry'>,
    private readonly now: () => number = () => performance.now(),
  ) {
    // With no process known yet, the first measurement counts all the processor time that each
    // process has used so far.
    this.lastReading = { at: now(), cpuSeconds: new Map() };
    this.windowsGpu = new WindowsGpu(now);
  }

  /** Requests that come close together share one reading. */
  resourceMetrics(): Promise<RuntimeResourceMetrics> {
    const now = this.now();
    if (!this.metrics || now - this.metrics.since >= SHORTEST_SPELL_MS) {
      // A failure becomes an empty record here, and callers within the same span share that too.
      this.metrics = { since: now, answer: this.measure().catch(() => ({})) };
    }
    return this.metrics.answer;
  }

  runtimeDiagnostics(): Promise<RuntimeTelemetryDiagnostics> {
    this.diagnostics ??= this.describeRuntime();
    return this.diagnostics;
  }

  private async measure(): Promise<RuntimeResourceMetrics> {
    const { app, telemetry } = this.platform;
    const processes = await telemetry.processes();
    // The readings are swapped after the process list has arrived. If that fails, the old one
    // stays and the next measurement covers the longer span.
    const previous = this.lastReading;
    this.lastReading = {
      at: this.now(),
      cpuSeconds: new Map(processes.map(({ pid, cpuSeconds }) => [pid, cpuSeconds])),
    };
    // The percentage below is not divided by the number of cores: 3 seconds of processor time
    // within 2 seconds give 150. A span of zero gives 0 instead of a division by zero.
    const seconds = (this.lastReading.at - previous.at) / 1000;
    const memory = processes.reduce((sum, { workingSetBytes }) => sum + workingSetBytes, 0);
    return {
      process_cpu_percent:
        seconds > 0 ? round((100 * newCpuSeconds(processes, previous.cpuSeconds)) / seconds) : 0,
      process_memory_mb: round(memory / 1024 / 1024),
      ...(app.os === 'win32' &&
        (await this.windowsGpu.windowsGpuEngineMetrics(processes.map(({ pid }) => pid)))),
    };
  }

  private async describeRuntime(): Promise<RuntimeTelemetryDiagnostics> {
    const { app, telemetry } = this.platform;
    // Without the engine the description still names the versions of Node and of the system.
    const gpu = await telemetry.gpuInfo().catch(() => null);
    return {
      ...(gpu && {
        chromium_version: gpu.engineVersion.replace(/^.*\//, ''),
        chromium_feature_platform_h264_cbp_encoding: gpu.enabledFeatures.includes('PlatformH264CbpEncoding'),
      }),
      script_runtime_version: process.versions.node,
      windows_version: (app.os === 'win32' && version()) || release(),
      gpu_feature_video_encode: gpu ? featureStatusValue(gpu.featureStatus) : NOT_EXPOSED,
      video_encode_accelerator_availability: NOT_EXPOSED,
      h264_encode_profiles: NOT_EXPOSED,
      ...describeAdapter(gpu?.devices[0]),
    };
  }
}

/** A process that is not in the earlier reading began since; one that ended since no longer counts. */
function newCpuSeconds(processes: ProcessUsage[], earlier: Map<number, number>): number {
  // A pid may have been given to a new process. If the old one had used 50 seconds and the new one
  // 2, the difference of -48 counts as 0.
  return processes.reduce(
    (sum, { pid, cpuSeconds }) => sum + Math.max(0, cpuSeconds - (earlier.get(pid) ?? 0)),
    0,
  );
}

type GpuInfo = Awaited<ReturnType<PlatformTelemetry['gpuInfo']>>;

/** The first adapter is the one in use; the engine marks none. */
function describeAdapter(adapter: GpuInfo['devices'][number] | undefined): RuntimeTelemetryDiagnostics {
  if (!adapter) return {};
  const texts = {
    gpu_driver_vendor: adapter.driverVendor,
    gpu_driver_version: adapter.driverVersion,
    gpu_adapter_description: adapter.device || adapter.vendor,
  };
  // The ids are passed on as they are, but empty texts are left out and long ones cut.
  return {
    gpu_adapter_vendor_id: adapter.vendorId,
    gpu_adapter_device_id: adapter.deviceId,
    ...Object.fromEntries(
      Object.entries(texts)
        .filter(([, text]) => text)
        .map(([name, text]) => [name, text.slice(0, LONGEST_TEXT)]),
    ),
  };
}

/** Whether the engine encodes video with the GPU, in its own words. */
export function featureStatusValue(status: Record<string, unknown>): string {
  const name = STATUS_NAMES.find((candidate) => Object.hasOwn(status, candidate));
  const value = name && status[name];
  // An empty or non-text value under a known name is not an answer; the entry then appears in the
  // list of related ones below.
  if (typeof value === 'string' && value) return value.slice(0, LONGEST_TEXT);
  const related = Object.entries(status)
    .filter(([other]) => VIDEO_ENCODING.test(other))
    .map(([other, state]) => `${other}:${String(state).slice(0, LONGEST_STATUS)}`);
  // With no related entry the joined text is empty, which leads to the fixed answer.
  return related.join(',').slice(0, LONGEST_TEXT) || NOT_EXPOSED;
}

function round(value: number): number {
  // Keeps two decimals: 33.333 becomes 33.33.
  return Math.round(value * 100) / 100;
}
