import type { DeviceInputSettings } from '@nadri/shared/input/keybindings';
import { useEffect, useState } from 'react';
import type { PlatformAdapter } from '../platform/platform';

type InputPlatform = Pick<PlatformAdapter, 'getInputSettings' | 'onInputSettingsChanged'>;

/** The host's input settings, which it also changes by itself; `take` shows the settings it returned for a change. */
export function useInputSettings(
  platform: InputPlatform,
): [settings: DeviceInputSettings, take: (settings: DeviceInputSettings | undefined) => void] {
  const [settings, setSettings] = useState(() => platform.getInputSettings());
  useEffect(() => platform.onInputSettingsChanged(setSettings), [platform]);
  return [settings, (changed) => changed && setSettings(changed)];
}
