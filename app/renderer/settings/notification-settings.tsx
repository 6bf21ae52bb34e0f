/*
 * Chooses the notification settings that fit the platform: web push where the platform offers it,
 * otherwise a card of switches for the desktop. The desktop switches for previews and sounds start
 * from the stored settings and write each change straight back, so there is no save step. React
 * state here is just a copy that makes the switches redraw.
 */
import { Info } from 'lucide-react';
import { useState } from 'react';
import {
  areMessagePreviewsShown,
  messageSoundsEnabled,
  setMessagePreviewsShown,
  setMessageSoundsEnabled,
} from '../core/notification-settings';
import { SwitchField } from '../ui/switch-field';
import { OptionText, SettingsCard, SettingsSectionHeader } from './section-parts';
import styles from './section-parts.module.css';
import { useSettingsServices } from './settings-services';
import { WebPushSettings } from './web-push-settings';

/**
 * For the switches that are always on: they are shown checked and disabled, so there is no change
 * to handle.
 */
const ignore = () => {};

/**
 * The presence of platform.webPush decides, not a platform name. The web push client is handed on
 * only in that case.
 */
export function SystemNotificationSettings() {
  const { platform, webPushApi } = useSettingsServices();
  return platform.webPush ? (
    <WebPushSettings webPush={platform.webPush} client={webPushApi} />
  ) : (
    <DesktopNotificationSettings />
  );
}

function DesktopNotificationSettings() {
  // Both initialisers are functions, so React reads the stored settings on mount and not on each
  // render. A change made elsewhere while this is open does not move the switches.
  const [previews, setPreviews] = useState(() => areMessagePreviewsShown());
  const [sounds, setSounds] = useState(messageSoundsEnabled);
  return (
    <>
      <SettingsSectionHeader title="Уведомления">
        Глобальные параметры применяются ко всем чатам. Сообщества и каналы настраиваются отдельно в их
        контекстном меню.
      </SettingsSectionHeader>
      <SettingsCard
        title="События"
        description="Уведомления помогают не пропустить сообщения и звонки. В приложении для Windows ими управляет система: если уведомления не появляются, проверьте разрешение для Nadri в настройках уведомлений. Это можно сделать позже."
      >
        <SwitchField checked disabled onChange={ignore}>
          <OptionText title="Системные уведомления">Новые сообщения и входящие звонки.</OptionText>
        </SwitchField>
        <SwitchField
          checked={previews}
          onChange={(shown) => {
            // Stored before the state changes: if storing throws, the switch keeps its old
            // position.
            setMessagePreviewsShown(shown);
            setPreviews(shown);
          }}
        >
          <OptionText title="Показывать текст сообщения">
            Если отключено, текст сообщения не появится в системном уведомлении.
          </OptionText>
        </SwitchField>
        <SwitchField
          checked={sounds}
          onChange={(enabled) => {
            // Same order as for the previews, for the same reason.
            setMessageSoundsEnabled(enabled);
            setSounds(enabled);
          }}
        >
          <OptionText title="Звуки сообщений">Звуковой сигнал для новых сообщений.</OptionText>
        </SwitchField>
        <SwitchField checked disabled onChange={ignore}>
          <OptionText title="Звуки звонков">Мелодии входящего и исходящего вызова.</OptionText>
        </SwitchField>
      </SettingsCard>
      <div role="note" className={styles.note}>
        <Info size={18} aria-hidden="true" />
        <OptionText title="Настройки сообществ независимы">
          Режимы, упоминания и временное отключение уведомлений не изменяют эти глобальные параметры.
        </OptionText>
      </div>
    </>
  );
}
