/*
 * Runs the PowerShell query against a played powershell.exe, a shell script that comes first in
 * PATH. It logs its arguments in one file and then runs the commands in another, which tests
 * rewrite to make it print figures, fail or hang. Each test has a temporary folder of its own and
 * reads the figures through RuntimeTelemetry.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ProcessUsage } from '@nadri/desktop-platform/platform';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { MemoryPlatform } from '../testing/memory-platform';
import { RuntimeTelemetry } from './runtime-telemetry';

/** Notes what it was asked and does what the file beside it says. */
const PLAYED_POWERSHELL = `#!/bin/sh
here=$(dirname "$0")
echo "asked: $*" >> "$here/requests"
. "$here/answer"
`;

/**
 * Keeps its time from one test to the next. The processor percentage depends on when the telemetry
 * was built, but telemetryOn leaves it out.
 */
const clock = { now: 0 };
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'powershell-'));
  const program = join(folder, 'powershell.exe');
  writeFileSync(program, PLAYED_POWERSHELL);
  chmodSync(program, 0o755);
  // The rest of PATH has to stay, because the script needs dirname and sleep.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const answerWith = (command: string) => writeFileSync(join(folder, 'answer'), command);
/**
 * The null checks that a field without a number is left out of the result.
 */
const figures = (load: number) =>
  answerWith(`echo '{"gpu_video_encode_utilization_percent":${load},"gpu_3d_utilization_percent":null}'`);
const requests = () => {
  const file = join(folder, 'requests');
  // Split at the mark and not at line ends, because the logged PowerShell script has many lines
  // itself.
  return existsSync(file) ? readFileSync(file, 'utf8').split('asked: ').slice(1) : [];
};

function telemetryOn(os: string) {
  const processes = async () => [7, 42].map((pid) => ({ pid, cpuSeconds: 0, workingSetBytes: 0 }));
  const { app } = new MemoryPlatform('');
  Object.assign(app, { os });
  const telemetry = { processes: processes as () => Promise<ProcessUsage[]> };
  const runtime = new RuntimeTelemetry({ app, telemetry: telemetry as never }, () => clock.now);
  return async (time: number) => {
    clock.now = time;
    const { process_cpu_percent: _, process_memory_mb: __, ...gpu } = await runtime.resourceMetrics();
    return gpu;
  };
}

it('asks Windows once for requests that come close together', async () => {
  const read = telemetryOn('win32');
  figures(12.5);
  const load = { gpu_video_encode_utilization_percent: 12.5 };
  expect(await Promise.all([read(10_000), read(11_000)])).toEqual([load, load]);
  // The figures came in with the clock at 11,000. At 12,000 they are 1,000 ms old and are used
  // again; at 13,000 they are 2,000 ms old, past the limit of 1,800.
  expect(await read(12_000)).toEqual(load);
  expect(requests()).toEqual([expect.stringMatching(/^-NoProfile .*@\(7,42\)/s)]);
  figures(0);
  expect(await read(13_000)).toEqual({ gpu_video_encode_utilization_percent: 0 });
});

// The hanging case waits out the query's real time limit. With exec, sleep takes the place of the
// shell, so ending the program ends it too.
it.each([
  ['fails', 'exit 1'],
  ['hangs', 'exec sleep 60'],
])('keeps the former figures when the query %s, and asks again', async (_name, command) => {
  const read = telemetryOn('win32');
  const load = (percent: number) => ({ gpu_video_encode_utilization_percent: percent });
  figures(5);
  expect(await read(10_000)).toEqual(load(5));
  answerWith(command);
  expect(await read(20_000)).toEqual(load(5));
  figures(6);
  // The failed query did not renew the age of the figures, so 600 ms later, past the 500 ms of a
  // shared reading, PowerShell is asked again.
  expect(await read(20_600)).toEqual(load(6));
});

it('starts nothing on other systems', async () => {
  figures(5);
  expect(await telemetryOn('linux')(10_000)).toEqual({});
  expect(requests()).toEqual([]);
});
