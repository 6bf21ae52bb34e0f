import { readFile } from 'node:fs/promises';
import type { PlatformTelemetry, ProcessUsage } from '../platform';
import type { DevTools, ProtocolFields } from './devtools';

/** Resident memory; 0 where the system does not tell, or the process has just ended. */
async function readMemory(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
  return Number(/^VmRSS:\s+(\d+) kB$/m.exec(status)?.[1] ?? 0) * 1024;
}

/** This process and those of the page engine. */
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
  return [own, ...(await Promise.all<ProcessUsage>(others))];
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
