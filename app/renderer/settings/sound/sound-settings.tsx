/*
 * Renders the sound page of the settings: the choice of devices, the microphone's activation and
 * processing, and tests for microphone, speakers and camera. Stored audio settings come from
 * useAudioSettings, and the controls write through updateAudioSettings with a patch of the one
 * field they own, so there is no form state and no save step. The device lists take a separate
 * path: useDevices asks the browser for them and feeds the three DeviceSelect fields. The
 * activation mode is the exception, as it lives in the input settings and is changed through the
 * platform, which can refuse.
 */
import type { MicrophoneActivationMode } from '@nadri/shared/input/keybindings';
import { ChevronDown } from 'lucide-react';
import { useEffect, useId, useRef, useState } from 'react';
import {
  type AudioSettings,
  DEFAULT_DEVICE,
  type NoiseSuppressionMode,
  sensitivityMaxDbfs,
  sensitivityMinDbfs,
  updateAudioSettings,
} from '../../audio/audio-settings';
import { type DeviceInfo, deviceOptions, reconcileAudioDevices } from '../../audio/devices';
import { openMicrophoneStream } from '../../audio/microphone';
import { useAudioSettings } from '../../audio/use-audio-settings';
import { stopTracks } from '../../core/stop-tracks';
import { Button } from '../../ui/button';
import { CheckField } from '../../ui/check-field';
import { Select } from '../../ui/select';
import { Slider } from '../../ui/slider';
import { useInputSettings } from '../input-settings';
import { FieldGrid, Hint, OptionText, SettingsCard, SettingsSectionHeader } from '../section-parts';
import parts from '../section-parts.module.css';
import { useSettingsServices } from '../settings-services';
import { CameraPreview } from './camera-preview';
import { MicrophoneTest } from './microphone-test';
import styles from './sound-settings.module.css';
import { SpeakerTest } from './speaker-test';

/**
 * The value type makes a misspelt mode fail to compile, but a mode newly added to
 * NoiseSuppressionMode is not reported as absent here and has to be added by hand.
 */
const noiseSuppressionOptions: readonly { value: NoiseSuppressionMode; label: string }[] = [
  { value: 'off', label: 'Выключено' },
  { value: 'standard', label: 'Стандартное' },
];
const activationModes: readonly { value: MicrophoneActivationMode; label: string }[] = [
  { value: 'automatic', label: 'Автоматически' },
  { value: 'push-to-talk', label: 'Нажать, чтобы говорить' },
];

/** Every change takes effect at once, also in a running call. */
export function SoundSettings({ onOpenKeybindings }: { onOpenKeybindings?: (() => void) | undefined }) {
  // This one reading of the settings serves the whole page: Processing and the tests get what they
  // need as props, so all cards show the same values.
  const settings = useAudioSettings();
  const { outputDeviceId, inputDeviceId, cameraDeviceId } = settings;
  const { devices, notice } = useDevices();
  const deviceFields = useRef<HTMLDivElement>(null);
  // CameraCheck gets this as onCheckDevices and can lead the user back to the camera field. The
  // field is found by the data-device attribute on its wrapper and the first button inside it, so
  // both must survive a change of the markup; if either is gone, the optional chaining makes the
  // call do nothing.
  const focusCamera = () =>
    deviceFields.current?.querySelector<HTMLElement>('[data-device="camera"] button')?.focus();
  return (
    <>
      <SettingsSectionHeader title="Звук">
        Выбранные устройства и обработка применяются к звонкам и голосовым сообщениям сразу и сохраняются
        после перезапуска.
      </SettingsSectionHeader>
      {onOpenKeybindings && <MicrophoneActivation onOpenKeybindings={onOpenKeybindings} />}
      <SettingsCard
        title="Устройства"
        description="Если выбранное устройство отключится, Nadri автоматически вернётся к системному устройству."
      >
        <div ref={deviceFields}>
          <FieldGrid>
            <DeviceSelect
              label="Устройство вывода"
              kind="audiooutput"
              devices={devices}
              value={outputDeviceId}
              onChange={(deviceId) => updateAudioSettings({ outputDeviceId: deviceId })}
            />
            <DeviceSelect
              label="Микрофон"
              kind="audioinput"
              devices={devices}
              value={inputDeviceId}
              onChange={(deviceId) => updateAudioSettings({ inputDeviceId: deviceId })}
            />
            <div data-device="camera">
              <DeviceSelect
                label="Камера"
                kind="videoinput"
                devices={devices}
                value={cameraDeviceId}
                onChange={(deviceId) => updateAudioSettings({ cameraDeviceId: deviceId })}
              />
            </div>
          </FieldGrid>
        </div>
        {notice && <output className={parts.hint}>{notice}</output>}
      </SettingsCard>
      <Processing settings={settings} />
      <SettingsCard
        title="Голос собеседника"
        description="Игровой режим делает речь заметнее на фоне музыки, выстрелов и других громких звуков."
      >
        <CheckField
          checked={settings.allowGameMode}
          onChange={(allowGameMode) => updateAudioSettings({ allowGameMode })}
        >
          <OptionText title="Разрешить игровой режим">
            В звонке появится отдельный переключатель. Режим ослабляет низкие частоты и подчёркивает
            разборчивость голоса перед усилением. По умолчанию он выключен.
          </OptionText>
        </CheckField>
      </SettingsCard>
      <SettingsCard
        title="Проверка устройств"
        description="Тесты используют выбранные выше устройства и не загружают звук из сети."
      >
        <MicrophoneTest outputDeviceId={outputDeviceId} />
        <hr className={styles.line} />
        <SpeakerTest />
      </SettingsCard>
      <CameraCheck cameraDeviceId={cameraDeviceId} onCheckDevices={focusCamera} />
    </>
  );
}

/**
 * Lists the media devices when the page opens and again whenever the browser reports a change. It
 * has a single notice, so a later failure replaces the text of an earlier one, and a refused
 * microphone does not stop the listing.
 */
function useDevices(): { devices: readonly DeviceInfo[]; notice: string | null } {
  const [devices, setDevices] = useState<readonly DeviceInfo[]>([]);
  const [notice, setNotice] = useState<string | null>(null);
  useEffect(() => {
    const { mediaDevices } = navigator;
    // Browsers leave mediaDevices undefined outside a secure context. The list then stays empty,
    // and the selects offer just their default entry.
    if (!mediaDevices?.enumerateDevices) return;
    // Neither the microphone request nor the enumeration can be cancelled, so what they bring
    // after unmounting is dropped by checking this flag after each wait.
    let isOver = false;
    const list = async () => {
      try {
        // One call returns cameras, microphones and outputs together; each DeviceSelect picks its
        // own kind later. The same fresh list also goes to reconcileAudioDevices, so stored
        // choices are compared with what is really connected at every listing.
        const found = await mediaDevices.enumerateDevices();
        if (isOver) return;
        setDevices(found);
        reconcileAudioDevices(found);
      } catch {
        if (!isOver) setNotice('Не удалось получить список аудиоустройств.');
      }
    };
    const begin = async () => {
      // Devices have names only once the user has granted access.
      try {
        // The stream is opened just for the permission and its tracks are stopped at once, or the
        // microphone would stay in use while the page is open. There is deliberately no check of
        // isOver in between: a stream that arrives after unmounting must be stopped too.
        stopTracks(await openMicrophoneStream());
      } catch {
        if (!isOver) setNotice('Разрешите Nadri доступ к микрофону, чтобы увидеть названия устройств.');
      }
      // This runs after a refusal as well, because devices can be enumerated without access,
      // though their labels may be empty.
      if (!isOver) await list();
    };
    void begin();
    // The listener is added without waiting for the permission, so a device plugged in while the
    // prompt is open is noticed. Removal needs the very same function, which is why list is a
    // constant of this effect.
    mediaDevices.addEventListener('devicechange', list);
    return () => {
      isOver = true;
      mediaDevices.removeEventListener('devicechange', list);
    };
  }, []);
  return { devices, notice };
}

interface DeviceSelectProps {
  label: string;
  kind: MediaDeviceKind;
  devices: readonly DeviceInfo[];
  /**
   * The stored device id, which may belong to a device that is not in the list at the moment.
   */
  value: string;
  onChange: (deviceId: string) => void;
}

/**
 * Offers the devices of one kind, with the default entry put first so that it can be chosen even
 * when the list is empty. A stored id that is not listed is merely displayed as the default. With
 * the value "abc" and no devices yet, the field shows the default text and the setting stays
 * "abc"; once a device with that id is listed, its label appears. Nothing is written until the
 * user picks an entry.
 */
function DeviceSelect({ label, kind, devices, value, onChange }: DeviceSelectProps) {
  const options = deviceOptions(devices, kind).map((option) => ({
    value: option.deviceId,
    label: option.label,
  }));
  const standard = kind === 'videoinput' ? 'Камера по умолчанию' : 'Устройство по умолчанию';
  // Until the devices are listed a chosen one has no name.
  const isListed = options.some((option) => option.value === value);
  return (
    <Select
      label={label}
      value={isListed ? value : DEFAULT_DEVICE}
      valueText={isListed ? undefined : 'Устройство по умолчанию'}
      options={[{ value: DEFAULT_DEVICE, label: standard }, ...options]}
      onChange={onChange}
    />
  );
}

/**
 * Lets the user switch between automatic activation and push-to-talk. The select shows the mode
 * held by useInputSettings and not the one just picked, so a refused change does not appear as if
 * it had been accepted.
 */
function MicrophoneActivation({ onOpenKeybindings }: { onOpenKeybindings: () => void }) {
  const { platform } = useSettingsServices();
  const [{ microphoneActivationMode }, takeSettings] = useInputSettings(platform);
  const [error, setError] = useState(false);
  const change = async (mode: MicrophoneActivationMode) => {
    // A rejected call becomes null and is then treated like an answer without ok, so the handler
    // itself does not reject and both cases lead to the same message.
    const result = await platform.setMicrophoneActivationMode(mode).catch(() => null);
    // Set on every attempt, so a successful change also removes the message left by an earlier
    // refusal.
    setError(!result?.ok);
    // An answer can carry settings even when ok is false, and they are passed on in either case;
    // after a rejected call this passes undefined.
    takeSettings(result?.settings);
  };
  return (
    <SettingsCard
      title="Активация микрофона"
      description="Автоматический режим сохраняет текущее управление чувствительностью. В режиме «Нажать, чтобы говорить» голос передаётся только при удержании назначенной клавиши."
    >
      <Select label="Режим" value={microphoneActivationMode} options={activationModes} onChange={change} />
      {error && (
        <div role="alert" className={styles.refusal}>
          <span className={parts.failure}>
            Сначала назначьте клавишу для действия «Нажать, чтобы говорить».
          </span>
          <Button look="link" onClick={onOpenKeybindings}>
            Настроить клавиши
          </Button>
        </div>
      )}
    </SettingsCard>
  );
}

/**
 * Edits how the microphone signal is treated before it is sent. It keeps no state of its own: a
 * change goes to the stored settings and comes back through the settings prop. The slider takes
 * its limits from the audio settings module and moves in whole steps, so the displayed dBFS value
 * needs no rounding.
 */
function Processing({ settings }: { settings: AudioSettings }) {
  const { noiseSuppression, microphoneSensitivityDbfs, echoCancellation, autoGainControl } = settings;
  return (
    <SettingsCard
      title="Шумоподавление"
      description="Режим применяется при следующем захвате микрофона и без разрыва обновляет активный звонок."
    >
      <div className={styles.withHint}>
        <Select
          label="Режим обработки"
          value={noiseSuppression}
          options={noiseSuppressionOptions}
          onChange={(mode) => updateAudioSettings({ noiseSuppression: mode })}
        />
        <Hint>
          Стандартное обрабатывает микрофон локально и применяется одинаково в звонках и голосовых каналах.
        </Hint>
      </div>
      <div className={styles.withHint}>
        <Slider
          label="Чувствительность микрофона"
          value={microphoneSensitivityDbfs}
          valueText={`${microphoneSensitivityDbfs} dBFS`}
          min={sensitivityMinDbfs}
          max={sensitivityMaxDbfs}
          step={1}
          onChange={(value) => updateAudioSettings({ microphoneSensitivityDbfs: value })}
        />
        <Hint>Выше порог — меньше фоновых звуков, но ниже чувствительность микрофона.</Hint>
        <Hint>
          Определяет, насколько тихие звуки передаются с микрофона. Значение по умолчанию подходит большинству
          пользователей. Увеличьте порог, если собеседники слышат постоянный фон или шум в паузах. Уменьшите
          его, если тихая речь или окончания слов перестают передаваться.
        </Hint>
      </div>
      <CheckField
        checked={echoCancellation}
        onChange={(checked) => updateAudioSettings({ echoCancellation: checked })}
      >
        <OptionText title="Эхоподавление" />
      </CheckField>
      <CheckField
        checked={autoGainControl}
        onChange={(checked) => updateAudioSettings({ autoGainControl: checked })}
      >
        <OptionText title="Автоматическое усиление" />
      </CheckField>
    </SettingsCard>
  );
}

interface CameraCheckProps {
  cameraDeviceId: string;
  onCheckDevices: () => void;
}

/**
 * The preview is mounted only while the card is expanded. Collapsing unmounts it instead of hiding
 * it, so its state is lost and the next expansion begins anew. Both props are handed on unchanged.
 */
function CameraCheck(props: CameraCheckProps) {
  const [expanded, setExpanded] = useState(false);
  // Links the button's aria-controls to the panel, with an id that stays unique if the card is
  // rendered more than once.
  const id = useId();
  return (
    <SettingsCard
      title="Проверка камеры"
      description="Проверьте выбранную камеру локально. Включение камеры в сообществе остаётся отдельным действием."
      action={
        <Button
          look="icon"
          small
          aria-label={expanded ? 'Свернуть проверку камеры' : 'Развернуть проверку камеры'}
          aria-expanded={expanded}
          aria-controls={id}
          className={styles.expand}
          onClick={() => setExpanded(!expanded)}
        >
          <ChevronDown aria-hidden="true" />
        </Button>
      }
    >
      {expanded && (
        <div id={id}>
          <CameraPreview {...props} />
        </div>
      )}
    </SettingsCard>
  );
}
