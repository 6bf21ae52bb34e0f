/*
 * Asks Windows, through PowerShell, how busy the given processes keep the GPU. A request gets the
 * last figures while they are fresh; otherwise it joins the query under way or starts one. The
 * script adds up the counters by type of engine and prints JSON, from which query keeps the
 * numbers and the time they came in.
 */
import { execFile } from 'node:child_process';
import type { RuntimeResourceMetrics } from '../bridge/types';

/** Starting the program that knows them is costly. */
const REUSE_MS = 1_800;
/**
 * When this has passed, execFile ends the program.
 */
const LONGEST_QUERY_MS = 2_500;
const FIELDS = [
  'gpu_video_encode_utilization_percent',
  'gpu_3d_utilization_percent',
  'gpu_encode_utilization_percent',
] as const;

type GpuMetrics = Pick<RuntimeResourceMetrics, (typeof FIELDS)[number]>;

/** What processes ask of the GPU, as the system's performance counters say. */
export class WindowsGpu {
  private lastGpuMetrics: GpuMetrics = {};
  /**
   * Infinitely long ago, so the first request finds nothing fresh and starts a query.
   */
  private lastGpuMetricsAt = Number.NEGATIVE_INFINITY;
  private pendingGpuMetrics: Promise<GpuMetrics> | null = null;

  constructor(private readonly now: () => number) {}

  /** After a failure these are the former figures. */
  async windowsGpuEngineMetrics(processIds: readonly number[]): Promise<GpuMetrics> {
    if (processIds.length === 0) return {};
    if (this.now() - this.lastGpuMetricsAt < REUSE_MS) return this.lastGpuMetrics;
    // Requests during a query share its answer, even when they name other processes. Clearing the
    // field at the end, after a failure too, lets a later request start anew.
    this.pendingGpuMetrics ??= this.query(processIds).finally(() => {
      this.pendingGpuMetrics = null;
    });
    return this.pendingGpuMetrics;
  }

  private async query(processIds: readonly number[]): Promise<GpuMetrics> {
    const output = await runPowerShell(counterScript(processIds));
    try {
      const answer = JSON.parse(output);
      // A null or missing field is left out, which keeps "unknown" apart from 0.
      const known = FIELDS.filter((field) => typeof answer[field] === 'number');
      this.lastGpuMetrics = Object.fromEntries(known.map((field) => [field, answer[field]]));
      // Reached after successful parsing, so a failure does not make the old figures look fresh.
      this.lastGpuMetricsAt = this.now();
    } catch {
      // The next request asks again.
    }
    return this.lastGpuMetrics;
  }
}

/** Resolves with what it has printed, however it ends. */
function runPowerShell(script: string): Promise<string> {
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script];
  const options = { windowsHide: true, timeout: LONGEST_QUERY_MS };
  return new Promise((resolve) => {
    // The error can be passed over: output that is not complete JSON does not parse, and query
    // then keeps the former figures.
    execFile('powershell.exe', args, options, (_error, output) => resolve(output));
  });
}

/**
 * The ids 7 and 42 become @(7,42), and a doubled backslash reaches PowerShell as one. A counter
 * belongs to a process when the number after pid_ in its name is among them. The sum for video
 * encoding is reported under two names.
 */
const counterScript = (processIds: readonly number[]) => `
$ids = @(${processIds.join(',')})
$encode = 0
$threeD = 0
try {
  $counter = Get-Counter '\\GPU Engine(*)\\Utilization Percentage' -ErrorAction SilentlyContinue
  foreach ($sample in $counter.CounterSamples) {
    $name = $sample.InstanceName
    if ($name -match 'pid_(\\d+)_' -and $ids -contains [int]$Matches[1]) {
      if ($name -match 'engtype_VideoEncode') { $encode += $sample.CookedValue }
      if ($name -match 'engtype_3D') { $threeD += $sample.CookedValue }
    }
  }
} catch {}
$encode = [math]::Round($encode, 2)
@{
  gpu_video_encode_utilization_percent = $encode
  gpu_3d_utilization_percent = [math]::Round($threeD, 2)
  gpu_encode_utilization_percent = $encode
} | ConvertTo-Json -Compress`;
