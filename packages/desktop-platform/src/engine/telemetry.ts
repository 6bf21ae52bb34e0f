import { readFile } from 'node:fs/promises';
import type { PlatformTelemetry, ProcessUsage } from '../platform';
import type { DevTools, ProtocolFields } from './devtools';

/** Resident memory; 0 where the system does not tell, or the process has just ended. */
async function readMemory(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
  return Number(/^VmRSS:\s+(\d+) kB$/m.exec(status)?.[1] ?? 0) * 1024;
}

/** In which Linux counts processor time. */
const TICKS_PER_SECOND = 100;

async function readCpuSeconds(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '');
  // The name in brackets may hold anything, so the fields are counted from its end.
  const [user = 0, system = 0] = status
    .slice(status.lastIndexOf(')') + 2)
    .split(' ')
    .slice(11, 13)
    .map(Number);
  return (user + system) / TICKS_PER_SECOND;
}

/** Processes that this one started; none where the system does not tell. */
async function readChildren(): Promise<number[]> {
  const children = await readFile(`/proc/self/task/${process.pid}/children`, 'utf8').catch(() => '');
  return children.split(' ').filter(Boolean).map(Number);
}

/** This process, those of the page engine and other helpers. */
export async function readProcesses(devTools: DevTools): Promise<ProcessUsage[]> {
  const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
  const { user, system } = process.cpuUsage();
  const own: ProcessUsage = {
    pid: process.pid,
    type: 'host',
    cpuSeconds: (user + system) / 1e6,
    workingSetBytes: process.memoryUsage.rss(),
  };
  const others = processInfo.map(async ({ id, type, cpuTime }: ProtocolFields) => ({
    pid: id,
    type,
    cpuSeconds: cpuTime,
    workingSetBytes: await readMemory(id),
  }));
  const engine = new Set(processInfo.map(({ id }: ProtocolFields) => id));
  const helpers = (await readChildren())
    .filter((pid) => !engine.has(pid))
    .map(async (pid) => ({
      pid,
      type: 'helper',
      cpuSeconds: await readCpuSeconds(pid),
      workingSetBytes: await readMemory(pid),
    }));
  return [own, ...(await Promise.all<ProcessUsage>([...others, ...helpers]))];
}

export async function readGpuInfo(devTools: DevTools): ReturnType<PlatformTelemetry['gpuInfo']> {
  const [{ gpu, commandLine }, { product }] = await Promise.all([
    devTools.send('SystemInfo.getInfo'),
    devTools.send('Browser.getVersion'),
  ]);
  return {
    devices: gpu.devices.map((device: ProtocolFields) => ({
      vendorId: device.vendorId,
      deviceId: device.deviceId,
      vendor: device.vendorString,
      device: device.deviceString,
      driverVendor: device.driverVendor,
      driverVersion: device.driverVersion,
    })),
    featureStatus: gpu.featureStatus ?? {},
    engineVersion: product,
    enabledFeatures: /--enable-features=(\S*)/.exec(commandLine)?.[1]?.split(',') ?? [],
  };
}
