/*
 * Asks through a system message box whether to quit, and turns the button's index into a close
 * action.
 */
import type { PlatformDialogs, PlatformWindow } from '@nadri/desktop-platform/platform';
import type { CloseDialogResult } from './app-close-types';

/** The system's own question, for when the page can't ask. */
export async function showFallbackCloseDialog(
  dialogs: PlatformDialogs,
  parent: PlatformWindow | null,
): Promise<CloseDialogResult> {
  // Without a window to attach to, nothing is asked and the application stays open.
  if (!parent) return { action: 'cancel', remember: false };
  const { button, checkboxChecked } = await dialogs.message({
    title: 'Закрыть приложение?',
    message: 'Закрыть приложение?',
    detail: 'Можно полностью закрыть Nadri или оставить приложение работать в системном трее.',
    buttons: ['Закрыть', 'Свернуть в трей', 'Отмена'],
    defaultId: 1,
    cancelId: 2,
    checkbox: { label: 'Запомнить мой выбор', checked: false },
    parent,
  });
  // The order follows `buttons`: 0 quits, 1 minimizes, and 2 finds no entry and becomes `cancel`.
  const action = (['quit', 'minimize_to_tray'] as const)[button] ?? 'cancel';
  return { action, remember: checkboxChecked };
}
