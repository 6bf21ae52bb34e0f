/*
 * Offers to turn on notifications in the installed application, or tells what stands in the way.
 * After a first refresh the controller's state picks the text and the button's action; the action
 * calls the controller, whose store then redraws the offer until pushes can be delivered. Putting
 * it off is kept in local storage and hides it for this installation and account.
 */
import type { WebPushClient } from '@nadri/api-client';
import { Bell, BellOff, BellRing } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { isStandaloneDisplay } from '../../platform/browser/install-help';
import { readLocalText, writeLocalText } from '../../platform/browser/local-text';
import {
  isPushDeliverable,
  type WebPushController,
  type WebPushState,
} from '../../platform/browser/push/web-push-controller';
import { Button } from '../../ui/button';
import { Offer } from './offer';
import styles from './push-notification-offer.module.css';

interface PushNotificationOfferProps {
  webPush: WebPushController;
  client: WebPushClient;
  accountId: string;
}

/** In the installed application: its users want to know of messages while it is closed. */
export function PushNotificationOffer(props: PushNotificationOfferProps) {
  // Passed as an initializer, so the display mode is read once and stays for the life of the
  // component.
  const [isInstalled] = useState(isStandaloneDisplay);
  return isInstalled ? <InstalledOffer {...props} /> : null;
}

function InstalledOffer({ webPush, client, accountId }: PushNotificationOfferProps) {
  // Both ids are in the key, so one account's "later" does not hide the offer from another on the
  // same installation.
  const key = `nadri:push-offer:${webPush.installationId}:${accountId}`;
  const state = useStore(webPush.state);
  // Until the first refresh has resolved nothing is shown, or the offer could flash up for someone
  // who needs none.
  const [isChecked, setChecked] = useState(false);
  const [isPutOff, setPutOff] = useState(() => readLocalText(key) === 'later');
  useEffect(() => {
    void webPush.refresh(client).then(() => setChecked(true));
    // Permission can change in the system settings while the window is away; a running operation
    // is left alone.
    const refresh = () => {
      if (!webPush.state.getState().pending) void webPush.refresh(client);
    };
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, [webPush, client]);

  if (!isChecked || isPutOff || isPushDeliverable(state)) return null;
  // action names a controller method; without it the only button is the one that puts the offer
  // off.
  const { action, ...texts } = contentOf(state);
  const putOff = () => {
    setPutOff(true);
    writeLocalText(key, 'later');
  };
  return (
    <Offer aria-label="Настройка уведомлений" {...texts}>
      {state.error && (
        <p role="alert" className={styles.error}>
          {state.error}
        </p>
      )}
      {action && (
        <Button
          look="primary"
          small
          busy={state.pending}
          busyLabel="Проверяем…"
          onClick={() => void webPush[action](client)}
        >
          {action === 'enable' ? 'Включить уведомления' : 'Проверить снова'}
        </Button>
      )}
      <Button look="quiet" small onClick={putOff}>
        Позже
      </Button>
    </Offer>
  );
}

/**
 * The order matters: an unsupported browser comes before a denied permission, and both come
 * without an action. Only when none of the three hindrances applies does the offer ask to enable.
 */
function contentOf({ supported, permission, verification }: WebPushState) {
  if (!supported) {
    return {
      icon: BellOff,
      tone: 'off',
      title: 'Уведомления недоступны',
      text: 'Этот браузер или режим запуска не поддерживает Push. На iPhone и iPad откройте установленный Nadri с экрана «Домой». Если он уже открыт так, проверьте версию системы и поддержку уведомлений.',
    } as const;
  }
  if (permission === 'denied') {
    return {
      icon: BellOff,
      tone: 'off',
      title: 'Уведомления заблокированы',
      text: 'Разрешите уведомления для Nadri в настройках системы или браузера, затем вернитесь в приложение. Повторный запрос здесь не откроется.',
    } as const;
  }
  if (verification === 'unavailable') {
    return {
      icon: Bell,
      tone: 'off',
      title: 'Не удалось проверить уведомления',
      text: 'Проверьте соединение и повторите проверку. Текущая подписка не изменена.',
      action: 'refresh',
    } as const;
  }
  return {
    icon: BellRing,
    tone: 'soft',
    title: 'Не пропускайте сообщения и звонки',
    text: 'Включите системные уведомления для этой установки Nadri. Можно будет запросить позже в настройках → Уведомления.',
    action: 'enable',
  } as const;
}
