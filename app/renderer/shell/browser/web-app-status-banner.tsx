/*
 * Shows a banner for a lost connection, a waiting update or an error of the web app, and renders
 * nothing when there is none of them.
 */
import { CloudOff, Info, RefreshCw } from 'lucide-react';
import { useStore } from 'zustand';
import type { WebAppController } from '../../platform/browser/web-app-controller';
import { Button } from '../../ui/button';
import styles from './web-app-status-banner.module.css';

interface WebAppStatusBannerProps {
  webApp: WebAppController;
  offline: boolean;
}

export function WebAppStatusBanner({ webApp, offline }: WebAppStatusBannerProps) {
  const { updateAvailable, updating, error } = useStore(webApp.state);
  if (!offline && !updateAvailable && !error) return null;
  // For icon and title, being offline goes before an update, and an update before an error.
  // Offline with an update waiting, the title tells of the connection, while the restart button is
  // shown but disabled; an error's text appears in every case.
  const [Icon, title] = offline
    ? [CloudOff, 'Нет подключения']
    : updateAvailable
      ? [RefreshCw, 'Доступна новая версия Nadri']
      : [Info, 'Nadri'];
  return (
    <section role="status" className={styles.banner} data-update={(updateAvailable && !offline) || undefined}>
      <Icon size={18} aria-hidden="true" />
      <div>
        <b>{title}</b>
        {offline && <p>Показанные данные могут быть неактуальны. Ожидаем восстановления связи.</p>}
        {error && <p data-error="">{error}</p>}
      </div>
      {updateAvailable && (
        <Button small disabled={offline} busy={updating} busyLabel="Перезапускаем…" onClick={webApp.update}>
          Перезапустить
        </Button>
      )}
    </section>
  );
}
