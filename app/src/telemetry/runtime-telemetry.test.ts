/*
 * Checks how RuntimeTelemetry measures processor and memory use, describes the runtime and names
 * the GPU status. The telemetryOf helper builds one with just the platform calls a test supplies
 * and with a clock that the test sets by hand, so the elapsed time is exact.
 */
import type { PlatformTelemetry, ProcessUsage } from '@nadri/desktop-platform/platform';
import { describe, expect, it, vi } from 'vitest';
import { MemoryPlatform } from '../testing/memory-platform';
import { featureStatusValue, RuntimeTelemetry } from './runtime-telemetry';

/**
 * The module does not export this text, so it is repeated here and both have to change together.
 */
const NOT_EXPOSED = 'not_exposed_to_shell_webrtc_application_layer';
const usage = (pid: number, cpuSeconds: number): ProcessUsage => ({
  pid,
  type: 'page',
  cpuSeconds,
  workingSetBytes: 1.5 * 1024 * 1024,
});

function telemetryOf(services: Partial<PlatformTelemetry>) {
  // An object, so that a test can move the time after the telemetry was built.
  const clock = { now: 0 };
  const { app } = new MemoryPlatform('');
  const telemetry = new RuntimeTelemetry({ app, telemetry: services as PlatformTelemetry }, () => clock.now);
  return { telemetry, clock };
}

describe('processor and memory', () => {
  it('count since the last reading, whichever processes came and went', async () => {
    const processes = vi.fn<PlatformTelemetry['processes']>();
    const { telemetry, clock } = telemetryOf({ processes });
    clock.now = 10_000;
    processes.mockResolvedValueOnce([usage(1, 1), usage(2, 50)]);
    await telemetry.resourceMetrics();
    clock.now = 12_000;
    processes.mockResolvedValueOnce([usage(1, 2), usage(3, 0.5)]);
    const answers = await Promise.all([telemetry.resourceMetrics(), telemetry.resourceMetrics()]);
    // Within 2 seconds process 1 used 1 second more and the new process 3 used 0.5, while process
    // 2 no longer counts: 1.5 / 2 is 75 percent. Two processes of 1.5 MB make 3.
    expect(answers[0]).toEqual({ process_cpu_percent: 75, process_memory_mb: 3 });
    expect(answers[1]).toEqual(answers[0]);
    // One reading at 10,000 and one at 12,000, which the two simultaneous requests shared.
    expect(processes).toHaveBeenCalledTimes(2);
  });

  it('stay out when they cannot be read', async () => {
    const { telemetry } = telemetryOf({ processes: () => Promise.reject(new Error('gone')) });
    expect(await telemetry.resourceMetrics()).toEqual({});
  });
});

describe('the runtime', () => {
  it('is described once, with what the engine says about its GPU', async () => {
    const gpuInfo = vi.fn(async () => ({
      devices: [
        {
          vendorId: 1,
          deviceId: 2,
          vendor: 'Maker',
          device: '',
          driverVendor: '',
          driverVersion: 'v'.repeat(200),
        },
      ],
      featureStatus: { video_encode: 'enabled' },
      engineVersion: 'Chrome/131.0.1',
      enabledFeatures: ['PlatformH264CbpEncoding'],
    }));
    const { telemetry } = telemetryOf({ gpuInfo });
    const [first, second] = await Promise.all([
      telemetry.runtimeDiagnostics(),
      telemetry.runtimeDiagnostics(),
    ]);
    // Both callers get the same object, because they wait for one stored promise.
    expect(second).toBe(first);
    expect(gpuInfo).toHaveBeenCalledOnce();
    // The device has no name, so its vendor describes it, and the driver version is cut from 200
    // to 160 characters.
    expect(first).toMatchObject({
      chromium_version: '131.0.1',
      chromium_feature_platform_h264_cbp_encoding: true,
      gpu_feature_video_encode: 'enabled',
      gpu_adapter_device_id: 2,
      gpu_adapter_description: 'Maker',
      gpu_driver_version: 'v'.repeat(160),
    });
    // An empty text is left out rather than reported as empty.
    expect(first).not.toHaveProperty('gpu_driver_vendor');
  });

  it('is described without an engine that responds', async () => {
    const { telemetry } = telemetryOf({ gpuInfo: () => Promise.reject(new Error('gone')) });
    // Node's version does not come from the engine, so it is there even when gpuInfo rejects.
    expect(await telemetry.runtimeDiagnostics()).toMatchObject({
      script_runtime_version: process.versions.node,
      gpu_feature_video_encode: NOT_EXPOSED,
    });
  });

  // A known name with a text wins outright. When its value is empty, all entries about video
  // encoding are listed instead, whatever the order of the two words in their names; decoding does
  // not count.
  it.each([
    [{ videoEncode: 'on', accelerated_video_encode: 'off' }, 'on'],
    [{ video_encode: '', videoEncode: 'on' }, 'video_encode:,videoEncode:on'],
    [{ video_encode: '' }, 'video_encode:'],
    [{ encoder_for_video: 1, video_decode: 'on' }, 'encoder_for_video:1'],
    [{ video_decode: 'on' }, NOT_EXPOSED],
  ])('has the GPU status %j named %s', (status, name) => {
    expect(featureStatusValue(status)).toBe(name);
  });
});
