/*
 * Shows and changes the push notifications of this browser installation. The state lives in the
 * WebPushController's store; the components read it and call the controller, and its results come
 * back through the store. Until the connection is verified, Connection offers the next step. The
 * preferences and the test appear as soon as the state counts as deliverable, so both parts can be
 * visible at once.
 */
import type { WebPushClient, WebPushPreferences } from '@nadri/api-client';
import { CircleCheck } from 'lucide-react';
import { useEffect } from 'react';
import { useStore } from 'zustand';
import {
  isPushDeliverable,
  isPushVerified,
  type WebPushController,
  type WebPushState,
} from '../platform/browser/push/web-push-controller';
import { Button } from '../ui/button';
import { CheckField } from '../ui/check-field';
import { Notice } from '../ui/notice';
import { OptionText, SettingsCard, SettingsSectionHeader } from './section-parts';
import styles from './web-push-settings.module.css';

interface WebPushSettingsProps {
  webPush: WebPushController;
  client: WebPushClient;
}

/** The notifications of a browser. The service keeps their preferences for each installation. */
export function WebPushSettings({ webPush, client }: WebPushSettingsProps) {
  const state = useStore(webPush.state);
  // Runs again if the controller or the client changes. The void keeps the promise from being
  // returned, since React accepts only a cleanup function or undefined from an effect.
  useEffect(() => void webPush.refresh(client), [webPush, client]);
  const { subscription, pending, error } = state;
  // Builds a checkbox for one preference and sends just that key, leaving the others out of the
  // request. The box shows the stored subscription and not the click, and without a subscription
  // the comparison with true gives false, so it stays a controlled, unchecked box. Disabling it
  // while pending keeps a second change from starting before the first is done.
  const preference = (name: keyof WebPushPreferences, title: string, note: string) => (
    <CheckField
      checked={subscription?.[name] === true}
      disabled={pending}
      onChange={(isOn) => void webPush.updatePreferences(client, { [name]: isOn })}
    >
      <OptionText title={title}>{note}</OptionText>
    </CheckField>
  );
  return (
    <>
      <SettingsSectionHeader title="Уведомления">
        Управляйте системными уведомлениями отдельно для этой установки Nadri. Настройки других устройств не
        изменятся.
      </SettingsSectionHeader>
      <SettingsCard
        title={titleOf(state)}
        description={descriptionOf(state)}
        action={isPushVerified(state) && <CircleCheck size={18} aria-hidden="true" className={styles.on} />}
      >
        {!isPushVerified(state) && <Connection state={state} webPush={webPush} client={client} />}
        {error && (
          <Notice tone="error" title="Не удалось изменить уведомления">
            {error}
          </Notice>
        )}
      </SettingsCard>
      {isPushDeliverable(state) && (
        <>
          <SettingsCard
            title="События"
            description="Выберите, какие события должны появляться как системные уведомления на этой установке."
          >
            {preference(
              'messagesEnabled',
              'Сообщения',
              'Личные, групповые, каналы и существующие упоминания по текущим правилам.',
            )}
            {preference('callsEnabled', 'Звонки', 'Входящие и пропущенные личные звонки.')}
            {preference(
              'systemEventsEnabled',
              'Системные события',
              'Только существующие важные события Nadri; новые типы не добавляются автоматически.',
            )}
          </SettingsCard>
          <SettingsCard
            title="Содержимое"
            description="По умолчанию текст сообщений скрыт для защиты данных на экране блокировки."
          >
            {preference(
              'messagePreviewEnabled',
              'Показывать текст сообщений в уведомлениях',
              'Если отключено, уведомление покажет только «Nadri — Новое сообщение».',
            )}
          </SettingsCard>
          <div className={styles.actions}>
            <Button disabled={pending} onClick={() => void webPush.test(client)}>
              Проверить уведомления
            </Button>
            <Button look="danger" disabled={pending} onClick={() => void webPush.disable(client)}>
              Отключить уведомления
            </Button>
          </div>
        </>
      )}
    </>
  );
}

/** What the user can do for getting notifications here. */
function Connection({ state, webPush, client }: WebPushSettingsProps & { state: WebPushState }) {
  // The order of the checks matters. A denied permission comes first because the page cannot lift
  // it, then missing support, for which no button would help. A state that could not be determined
  // offers another refresh, and only what remains leads to enable. There, "unverified" changes the
  // button's label and not the action.
  const { permission, supported, verification, pending } = state;
  if (permission === 'denied') {
    return (
      <Notice title="Разрешите уведомления в настройках системы">
        Откройте настройки уведомлений для Nadri в системе или браузере, затем вернитесь сюда.
      </Notice>
    );
  }
  if (!supported) {
    return (
      <Notice title="Уведомления недоступны">
        Этот браузер или режим запуска не поддерживает Web Push. На iPhone и iPad откройте установленный Nadri
        с экрана «Домой».
      </Notice>
    );
  }
  if (verification === 'unavailable') {
    return (
      <div className={styles.actions}>
        <Button busy={pending} onClick={() => void webPush.refresh(client)}>
          Проверить снова
        </Button>
      </div>
    );
  }
  return (
    <div className={styles.actions}>
      <Button
        look="primary"
        busy={pending}
        busyLabel="Подключаем…"
        onClick={() => void webPush.enable(client)}
      >
        {verification === 'unverified' ? 'Подтвердить подключение' : 'Включить уведомления'}
      </Button>
    </div>
  );
}

/**
 * The verified state is tested first and the permission last, so a denied permission shows in the
 * title only if verification is neither "unavailable" nor "unverified".
 */
function titleOf(state: WebPushState): string {
  if (isPushVerified(state)) return 'Уведомления включены';
  if (state.verification === 'unavailable') return 'Не удалось проверить уведомления';
  if (state.verification === 'unverified') return 'Проверьте подключение уведомлений';
  return state.permission === 'denied'
    ? 'Уведомления запрещены в настройках системы'
    : 'Уведомления не включены';
}

/**
 * Separates three cases: verified, deliverable but not verified, and neither. The middle text
 * tells the user that confirming is optional, which matches the page showing the preferences below
 * in that case.
 */
function descriptionOf(state: WebPushState): string {
  if (isPushVerified(state))
    return 'Nadri может уведомлять вас, когда эта установка находится в фоне или закрыта.';
  return isPushDeliverable(state)
    ? 'Для этой установки сохранены настройки уведомлений. Подтверждение подключения необязательно; остальные действия доступны ниже.'
    : 'Получайте уведомления о новых сообщениях, звонках и важных событиях Nadri, даже когда приложение закрыто.';
}
