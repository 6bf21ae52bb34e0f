/*
 * Shows the device, volume and game mode controls of a running call. Devices and volume are read
 * from the shared audio settings and written back there, while game mode belongs to the call and
 * goes through the controller. No copy is held here: a change comes back through the subscriptions
 * and renders the controls again.
 */
import { useStore } from 'zustand';
import { DEFAULT_DEVICE, updateAudioSettings } from '../audio/audio-settings';
import { deviceOptions } from '../audio/devices';
import { useAudioSettings } from '../audio/use-audio-settings';
import { useDeviceList } from '../audio/use-device-list';
import { CheckField } from '../ui/check-field';
import { Select } from '../ui/select';
import { Slider } from '../ui/slider';
import styles from './call-dialog.module.css';
import { maxRemoteVolume } from './call-playback';
import type { DirectCallController } from './direct-call-controller';

/** Microphone, output and volume, while the two are talking. */
export function CallAudioSettings({ controller }: { controller: DirectCallController }) {
  const { inputDeviceId, outputDeviceId, outputVolume, allowGameMode } = useAudioSettings();
  // The settings decide whether the switch is shown; whether the mode is on is part of the call
  // state.
  const gameMode = useStore(controller.state, (state) => state.gameMode);
  // Browsers name the devices once the microphone is open.
  const { devices } = useDeviceList(useStore(controller.state, (state) => state.mediaConnected));
  // The default entry doesn't depend on the device list, so there is something to choose while
  // that is still empty.
  const options = (kind: MediaDeviceKind, standard: string) => [
    { value: DEFAULT_DEVICE, label: standard },
    ...deviceOptions(devices, kind).map(({ deviceId, label }) => ({ value: deviceId, label })),
  ];
  // Stored as a factor, shown in percent. Rounding removes floating point remainders: 0.29 * 100
  // is 28.999999999999996 and is shown as 29. The slider reaches 500, and its 250 is stored as
  // 2.5.
  const percent = Math.round(outputVolume * 100);
  return (
    <div className={styles.settings}>
      <Select
        label="Микрофон"
        labelHidden
        value={inputDeviceId}
        options={options('audioinput', 'Микрофон по умолчанию')}
        onChange={(deviceId) => updateAudioSettings({ inputDeviceId: deviceId })}
      />
      <Select
        label="Устройство вывода"
        labelHidden
        value={outputDeviceId}
        options={options('audiooutput', 'Динамик по умолчанию')}
        onChange={(deviceId) => updateAudioSettings({ outputDeviceId: deviceId })}
      />
      <Slider
        label="Громкость собеседника"
        min={0}
        max={maxRemoteVolume * 100}
        value={percent}
        valueText={`${percent}%`}
        onChange={(value) => updateAudioSettings({ outputVolume: value / 100 })}
      />
      {allowGameMode && (
        <CheckField checked={gameMode} onChange={(checked) => controller.setGameMode(checked)}>
          <b>Игровой режим</b>
          <small>Ослабляет низкие частоты и делает речь заметнее на фоне игры.</small>
        </CheckField>
      )}
    </div>
  );
}
