import { useEffect, useState } from 'react';
import { type DeviceInfo, reconcileAudioDevices } from './devices';

/** The devices of this computer while something shows them. They are read again whenever `access` changes. */
export function useDeviceList(access?: unknown): { devices: readonly DeviceInfo[]; hasFailed: boolean } {
  const [devices, setDevices] = useState<readonly DeviceInfo[]>([]);
  const [hasFailed, setFailed] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: devices have names only after the user has granted access
  useEffect(() => {
    const { mediaDevices } = navigator;
    if (!mediaDevices?.enumerateDevices) return;
    let isOver = false;
    const list = async () => {
      const found = await mediaDevices.enumerateDevices().catch(() => null);
      if (isOver) return;
      if (!found) {
        setFailed(true);
        return;
      }
      setDevices(found);
      // Without ids nothing is known of the devices.
      if (found.some(({ deviceId }) => deviceId)) reconcileAudioDevices(found);
    };
    void list();
    mediaDevices.addEventListener('devicechange', list);
    return () => {
      isOver = true;
      mediaDevices.removeEventListener('devicechange', list);
    };
  }, [access]);
  return { devices, hasFailed };
}
