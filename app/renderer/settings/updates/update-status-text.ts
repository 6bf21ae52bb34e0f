/*
 * Words an updater state as one line of status text, or null while no state is known, preferring
 * the updater's own message for failures, downloads and disabled updates.
 */
import type { DesktopUpdateState } from '../../../src/bridge/types';

/** The outcome of a check that the user asked for. */
export function updateStatusText(state: DesktopUpdateState | null): string | null {
  if (!state) return null;
  const { stage, currentVersion, availableVersion, message } = state;
  switch (stage) {
    case 'checking':
      return 'Проверяем доступные обновления…';
    case 'available':
      return `Доступна версия ${availableVersion || 'новее текущей'}.`;
    case 'error':
      return message || 'Не удалось проверить обновления.';
    case 'downloading':
      return message || 'Обновление загружается.';
    case 'downloaded':
      return message || 'Обновление загружено и будет установлено.';
    case 'disabled':
      return message || 'Обновления отключены.';
    // A state in which nothing has been found yet reads as up to date.
    case 'idle':
    case 'not-available':
      return `Установлена актуальная версия ${currentVersion}.`;
  }
}
