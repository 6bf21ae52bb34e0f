/*
 * Lets the user choose the microphone and, where the browser can route sound, the output. The
 * chosen ids live in the shared audio settings and the known devices come from the device list;
 * the two are merged into options, so a saved choice is shown even when its device is missing.
 * Some browsers have an output chooser of their own, whose result is added to the list and saved
 * to the settings.
 */
import { useState } from 'react';
import { DEFAULT_DEVICE, updateAudioSettings } from '../../audio/audio-settings';
import { type DeviceInfo, deviceOptions } from '../../audio/devices';
import { useAudioSettings } from '../../audio/use-audio-settings';
import { useDeviceList } from '../../audio/use-device-list';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/notice';
import { Select } from '../../ui/select';
import styles from './device-picker.module.css';

/**
 * Replaces the id of the output while that output is unavailable. Choosing the same device again
 * then counts as a change, which is passed on as a retry instead of a new setting.
 */
const UNCONFIRMED = 'unconfirmed';

/** The chooser that some browsers have for audio outputs. */
type OutputChooser = MediaDevices & { selectAudioOutput?: () => Promise<DeviceInfo> };

interface MeetingDevicePickerProps {
  disabled: boolean;
  /** Devices have no names before the microphone was open. */
  access: unknown;
  /**
   * Shows the output as unconfirmed. The button for retrying appears only if onRetryOutput is
   * given as well.
   */
  outputUnavailable?: boolean;
  onRetryOutput?: () => void;
}

export function MeetingDevicePicker(props: MeetingDevicePickerProps) {
  const { disabled, outputUnavailable = false, onRetryOutput } = props;
  const { inputDeviceId, outputDeviceId } = useAudioSettings();
  const { devices: listed, hasFailed } = useDeviceList(props.access);
  const [chosen, setChosen] = useState<DeviceInfo | null>(null);
  const [chooserFailed, setChooserFailed] = useState(false);
  // A device from the browser's chooser may not be in the list yet. It replaces an entry with the
  // same id instead of standing beside it: a and b listed with b chosen give a and the chosen b,
  // not three entries.
  const devices = chosen
    ? [...listed.filter(({ deviceId }) => deviceId !== chosen.deviceId), chosen]
    : listed;
  const inputs = optionsOf(devices, 'audioinput', inputDeviceId);
  const outputs = optionsOf(devices, 'audiooutput', outputDeviceId);
  // Browsers leave mediaDevices out on pages without a secure context, hence the undefined.
  const mediaDevices = navigator.mediaDevices as OutputChooser | undefined;
  // Without setSinkId a page can not direct its sound to a device, so the output chooser gives way
  // to a hint about the system settings.
  const canChooseOutput = 'setSinkId' in HTMLMediaElement.prototype;

  // Called only by the button that is drawn when selectAudioOutput exists, which the two
  // assertions rely on. Browsers open this chooser only in response to a user's action. Dismissing
  // it rejects the promise too, so that ends in the same notice as a failure, and the saved output
  // stays unchanged.
  const openChooser = async () => {
    setChooserFailed(false);
    try {
      const device = await mediaDevices!.selectAudioOutput!();
      setChosen({ kind: 'audiooutput', deviceId: device.deviceId, label: device.label });
      updateAudioSettings({ outputDeviceId: device.deviceId });
    } catch {
      setChooserFailed(true);
    }
  };

  return (
    <div className={styles.picker}>
      <div className={styles.choices}>
        <Select
          label="Микрофон"
          value={inputDeviceId}
          options={inputs}
          disabled={disabled}
          onChange={(deviceId) => updateAudioSettings({ inputDeviceId: deviceId })}
        />
        {canChooseOutput && (
          <Select
            label="Динамики или наушники"
            // So that the device which failed can be chosen again.
            value={outputUnavailable ? UNCONFIRMED : outputDeviceId}
            valueText={outputUnavailable ? 'Вывод не подтверждён' : undefined}
            options={outputs}
            disabled={disabled}
            onChange={(deviceId) =>
              outputUnavailable && deviceId === outputDeviceId
                ? onRetryOutput?.()
                : updateAudioSettings({ outputDeviceId: deviceId })
            }
          />
        )}
      </div>
      {!hasNamed(inputs) && (
        <p className={styles.hint}>
          Если названия скрыты, нажмите «Проверить микрофон» перед входом. Выбор сохраняется для звонков и
          голоса Nadri.
        </p>
      )}
      {canChooseOutput && hasNamed(inputs) && !hasNamed(outputs) && (
        <p className={styles.hint}>
          Сейчас доступен системный выход. Если браузер не показывает другие устройства, выберите их в
          настройках звука системы.
        </p>
      )}
      {!canChooseOutput && (
        <p className={styles.hint}>
          Сейчас используется системный выход. Этот браузер управляет им через систему: выберите динамики или
          наушники в настройках звука устройства.
        </p>
      )}
      {(onRetryOutput && outputUnavailable) || mediaDevices?.selectAudioOutput ? (
        <div className={styles.actions}>
          {onRetryOutput && outputUnavailable && (
            <Button small disabled={disabled} onClick={onRetryOutput}>
              Повторить выбор выхода
            </Button>
          )}
          {mediaDevices?.selectAudioOutput && (
            <Button small disabled={disabled} onClick={openChooser}>
              Разрешить другой аудиовыход
            </Button>
          )}
        </div>
      ) : null}
      {(chooserFailed || hasFailed) && (
        <Notice
          tone="error"
          title={
            chooserFailed
              ? 'Выбор выхода отменён или недоступен. Можно использовать системный выход.'
              : 'Не удалось получить список устройств. Проверьте разрешение браузера.'
          }
        />
      )}
    </div>
  );
}

/**
 * The system device is in each list that optionsOf builds, so only a further entry counts. A saved
 * device that is missing counts too, as it has an option of its own.
 */
const hasNamed = (options: readonly { value: string }[]) =>
  options.some(({ value }) => value !== DEFAULT_DEVICE);

/**
 * Puts the system device first, then the listed devices of the kind, and last the chosen id if
 * none of them has it. With nothing listed and "x" chosen, the result is the system device and "x"
 * marked as unavailable for now.
 */
function optionsOf(devices: readonly DeviceInfo[], kind: MediaDeviceKind, chosenId: string) {
  const standard = devices.find((device) => device.kind === kind && device.deviceId === DEFAULT_DEVICE);
  // Browsers report empty labels until access is granted, so an empty label has to fall back to
  // the general name as well.
  const options = [
    { value: DEFAULT_DEVICE, label: standard?.label || 'Системное устройство' },
    ...deviceOptions(devices, kind).map(({ deviceId, label }) => ({ value: deviceId, label })),
  ];
  if (options.some(({ value }) => value === chosenId)) return options;
  return [...options, { value: chosenId, label: 'Сохранённое устройство (пока недоступно)' }];
}
