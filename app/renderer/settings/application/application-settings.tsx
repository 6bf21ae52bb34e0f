/*
 * Renders the settings that belong to the application and not to an account: code recognition, the
 * close button and the start at login. The last two appear only where the platform reports
 * windowLifecycle. Code recognition is saved synchronously and can throw, while the other two ask
 * the host and take its answer as the truth. Each of those cards sends its readings and its
 * changes through one LatestRunner, so that they supersede each other.
 */
import { useEffect, useState } from 'react';
import type { CloseBehavior, LaunchAtLoginResult } from '../../../src/bridge/types';
import { setCodeRecognitionEnabled, useCodeRecognitionSetting } from '../../core/code-recognition-setting';
import { userErrorMessage } from '../../core/user-error-message';
import type { PlatformAdapter } from '../../platform/platform';
import { CheckField } from '../../ui/check-field';
import { Select } from '../../ui/select';
import { LatestRunner } from '../latest-runner';
import { Hint, OptionText, SettingsCard, SettingsSectionHeader } from '../section-parts';
import styles from '../section-parts.module.css';
import { useSettingsServices } from '../settings-services';

const closeBehaviorOptions: readonly { value: CloseBehavior; label: string }[] = [
  { value: 'ask', label: 'Спрашивать каждый раз' },
  { value: 'quit', label: 'Закрывать приложение' },
  { value: 'minimize_to_tray', label: 'Сворачивать в трей' },
];

export function ApplicationSettings() {
  const { platform } = useSettingsServices();
  return (
    <>
      <SettingsSectionHeader title="Настройки приложения">
        Параметры Nadri, которые применяются ко всему приложению и не зависят от аккаунта.
      </SettingsSectionHeader>
      <CodeRecognition />
      {platform.capabilities.windowLifecycle && (
        <>
          <ClosingWindow platform={platform} />
          <LaunchAtLogin platform={platform} />
        </>
      )}
    </>
  );
}

function CodeRecognition() {
  // The box follows the stored setting and has no copy here, so a failed save needs no rollback.
  const enabled = useCodeRecognitionSetting();
  const [message, setMessage] = useState('');
  const change = (chosen: boolean) => {
    try {
      setCodeRecognitionEnabled(chosen);
      // Reached only when saving did not throw, so an older failure message goes away with the
      // first success.
      setMessage('');
    } catch {
      setMessage('Не удалось сохранить настройку.');
    }
  };
  return (
    <SettingsCard title="Сообщения">
      <CheckField checked={enabled} onChange={change}>
        <OptionText title="Автоматически распознавать код">
          Оформлять распознанный код отдельным блоком при отправке
        </OptionText>
      </CheckField>
      {message && <output className={styles.failure}>{message}</output>}
    </SettingsCard>
  );
}

function ClosingWindow({ platform }: { platform: PlatformAdapter }) {
  // Shown until the host has answered. The select is usable meanwhile, so a choice can come before
  // the first reading.
  const [behavior, setBehavior] = useState<CloseBehavior>('ask');
  // An earlier response must not replace what the user has chosen since.
  const [requests] = useState(() => new LatestRunner());
  // Reading and changing share this path: what the host returns becomes the shown value. On a
  // failure the select keeps what it shows, and only the console tells.
  const show = (task: () => Promise<CloseBehavior>) =>
    void requests.run(task, setBehavior, (error) =>
      console.warn('[settings] the close behaviour is unknown', error),
    );
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once when the section is shown
  useEffect(() => {
    // Subscribed before the first reading, so that a change in between is not missed.
    const unsubscribe = platform.onCloseBehaviorChanged((changed) => {
      // What the host announces is newer than any answer still on its way. Without this, a pending
      // reading of 'ask' could overwrite an announced 'quit'.
      requests.cancel();
      setBehavior(changed);
    });
    show(() => platform.getCloseBehavior());
    return () => {
      requests.cancel();
      unsubscribe();
    };
  }, []);
  return (
    <SettingsCard
      title="Поведение при закрытии приложения"
      description="Выберите, что должна делать кнопка закрытия главного окна Nadri."
    >
      <Select
        label="Действие при закрытии окна"
        value={behavior}
        options={closeBehaviorOptions}
        onChange={(chosen) => {
          // Shown at once; the host's answer then confirms or replaces it.
          setBehavior(chosen);
          show(() => platform.setCloseBehavior(chosen));
        }}
      />
      <Hint>Настройка применяется сразу и сохраняется после перезапуска Nadri.</Hint>
    </SettingsCard>
  );
}

function LaunchAtLogin({ platform }: { platform: PlatformAdapter }) {
  // What the box shows, which during a change is only the user's wish.
  const [enabled, setEnabled] = useState(false);
  // The last state the host has reported. A change that ends without any report goes back to it.
  const [confirmed, setConfirmed] = useState(false);
  // Starts as true, so that the box can't be changed before the first reading ends.
  const [busy, setBusy] = useState(true);
  const [message, setMessage] = useState<string | null>(null);
  const [requests] = useState(() => new LatestRunner());

  // Handles the first reading and each change alike; `before` is the value to show if the task
  // rejects, since a rejection carries no state.
  const run = (task: () => Promise<LaunchAtLoginResult>, failureText: string, before: boolean) =>
    void requests.run(
      task,
      (result) => {
        // Taken even when ok is false: the host reports the actual state along with the error. For
        // example, enabled false with ok false unticks the box and shows the message.
        setEnabled(result.enabled);
        setConfirmed(result.enabled);
        setMessage(result.ok ? null : result.error || failureText);
        setBusy(false);
      },
      (error) => {
        setEnabled(before);
        setMessage(userErrorMessage(error));
        setBusy(false);
      },
    );
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once when the section is shown
  useEffect(() => {
    run(() => platform.getLaunchAtLogin(), 'Не удалось проверить автозапуск Nadri.', false);
    return () => requests.cancel();
  }, []);

  const change = (chosen: boolean) => {
    setEnabled(chosen);
    setMessage(null);
    setBusy(true);
    // Turns a rejected change into an ordinary result wherever the state can still be read. If the
    // user ticks the box, the change rejects and the new reading says true, then the box stays
    // ticked and the error is shown as well. If the reading fails too, the first failure is passed
    // on and the box returns to the confirmed value.
    const request = async () => {
      try {
        return await platform.setLaunchAtLogin(chosen);
      } catch (failure) {
        // The actual state, rather than the last known one.
        const current = await platform.getLaunchAtLogin().catch(() => Promise.reject(failure));
        return { ...current, ok: false, error: current.error || userErrorMessage(failure) };
      }
    };
    // Not `enabled`, which already holds the new choice from the next render on.
    run(request, 'Не удалось изменить автозапуск Nadri.', confirmed);
  };
  return (
    <SettingsCard
      title="Запуск приложения"
      description="Управление запуском Nadri вместе с пользовательской сессией Windows."
    >
      <CheckField checked={enabled} disabled={busy} onChange={change}>
        <OptionText title="Запускать Nadri при входе в Windows">
          Nadri запустится в системном трее после входа в Windows.
        </OptionText>
      </CheckField>
      {message && <output className={styles.failure}>{message}</output>}
    </SettingsCard>
  );
}
