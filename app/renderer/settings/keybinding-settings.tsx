/*
 * Lets the user record or clear a global shortcut for each action. The host does the recording: a
 * change asks it to start, and the outcome arrives later through a subscription, not through the
 * promise. Until then `captured` names the waiting action, which disables the other change buttons
 * and keeps keys from the page. The shown bindings come from useInputSettings, which follows the
 * host's changes, so a recorded combination is not stored here.
 */
import { formatKeybinding, KEYBINDING_ACTIONS, type KeybindingAction } from '@nadri/shared/input/keybindings';
import { useEffect, useState } from 'react';
import { Button } from '../ui/button';
import { Notice } from '../ui/notice';
import { useInputSettings } from './input-settings';
import styles from './keybinding-settings.module.css';
import { Hint, SettingsCard, SettingsSectionHeader } from './section-parts';
import { useSettingsServices } from './settings-services';

const keybindingActionLabels: Record<KeybindingAction, string> = {
  'push-to-talk': 'Нажать, чтобы говорить',
  'microphone-toggle': 'Выключить/включить микрофон',
};

export function KeybindingSettings() {
  const { platform } = useSettingsServices();
  const [{ bindings }, takeSettings] = useInputSettings(platform);
  const [captured, setCaptured] = useState<KeybindingAction | null>(null);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    // Whatever the status, the waiting is over. A conflict is explained only if the host names the
    // other action, and other outcomes leave the error as it is.
    const unsubscribe = platform.onKeybindingCaptureResult(({ status, conflictAction }) => {
      setCaptured(null);
      if (status === 'captured') setError(null);
      if (status === 'conflict' && conflictAction) {
        setError(`Эта комбинация уже назначена действию «${keybindingActionLabels[conflictAction]}».`);
      }
    });
    return () => {
      unsubscribe();
      // Leaving the section must not leave the host recording. This is called even when nothing is
      // being recorded.
      platform.cancelKeybindingCapture();
    };
  }, [platform]);

  useEffect(() => {
    if (!captured) return;
    // The host records the keys; in the page they would press the focused button or close the dialog.
    const swallow = (event: KeyboardEvent) => {
      // Stops the key's own effect, such as pressing the focused button; the next line keeps it
      // from all other listeners.
      event.preventDefault();
      event.stopImmediatePropagation();
      // Only a request: `captured` stays set until the host reports a result.
      if (event.type === 'keydown' && event.key === 'Escape') platform.cancelKeybindingCapture();
    };
    const options = { capture: true };
    // Capturing on the window comes before any listener in the document. Keyup is needed too,
    // since the space bar presses a button when it is released.
    for (const type of ['keydown', 'keyup'] as const) window.addEventListener(type, swallow, options);
    return () => {
      for (const type of ['keydown', 'keyup'] as const) window.removeEventListener(type, swallow, options);
    };
  }, [captured, platform]);

  const change = async (action: KeybindingAction) => {
    setError(null);
    // Set before the host is asked, so that a result which arrives early is not overwritten by a
    // late start of the waiting.
    setCaptured(action);
    // A refusal and a failure count the same: there is no result to wait for, and without the
    // reset the row would go on waiting with the other change buttons disabled.
    const isCapturing = await platform.startKeybindingCapture(action).catch(() => false);
    if (!isCapturing) setCaptured(null);
  };
  const clear = async (action: KeybindingAction) => {
    setError(null);
    // A failure leaves no settings to take, and takeSettings ignores undefined, so the old binding
    // stays visible.
    const result = await platform.setKeybinding(action, null).catch(() => null);
    takeSettings(result?.settings);
  };

  return (
    <>
      <SettingsSectionHeader title="Настройка клавиш">
        Глобальные сочетания работают, когда Nadri находится в фоне. Нажатия не блокируются для других
        приложений.
      </SettingsSectionHeader>
      {error && (
        <Notice tone="error" title="Не удалось назначить комбинацию">
          {error}
        </Notice>
      )}
      <SettingsCard
        title="Глобальные действия"
        description="Поддерживаются клавиши, сочетания с модификаторами, F1–F24 и боковые кнопки Mouse 4/Mouse 5."
      >
        <ul className={styles.actions}>
          {KEYBINDING_ACTIONS.map((action) => {
            const label = keybindingActionLabels[action];
            const isCaptured = captured === action;
            return (
              <li key={action}>
                <span className={styles.label}>{label}</span>
                <kbd data-waiting={isCaptured || undefined} aria-live="polite">
                  {isCaptured ? 'Нажмите клавишу…' : formatKeybinding(bindings[action])}
                </kbd>
                {/* One button for both, so that the focus stays. */}
                <Button
                  small
                  disabled={captured !== null && !isCaptured}
                  aria-label={isCaptured ? undefined : `Изменить назначение «${label}»`}
                  onClick={() => (isCaptured ? platform.cancelKeybindingCapture() : void change(action))}
                >
                  {isCaptured ? 'Отмена' : 'Изменить'}
                </Button>
                <Button
                  small
                  look="quiet"
                  disabled={!bindings[action] || isCaptured}
                  aria-label={`Очистить назначение «${label}»`}
                  onClick={() => void clear(action)}
                >
                  Очистить
                </Button>
              </li>
            );
          })}
        </ul>
      </SettingsCard>
      <Hint>
        Escape отменяет запись. Левые, правые и средние кнопки мыши не назначаются, чтобы не мешать обычной
        работе.
      </Hint>
    </>
  );
}
