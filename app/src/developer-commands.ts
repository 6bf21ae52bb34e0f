import type { CreatedPlatform } from '@nadri/desktop-platform';
import type { GlobalInputEvent } from '@nadri/desktop-platform/platform';

/** What the process that started a development run may ask of it. */
export type DeveloperCommand =
  | 'reload-pages'
  /** The rest plays the user of a run without a screen. */
  | 'click-tray'
  | { chooseFromTray: string }
  | { answerSaveDialog: string | null }
  | { clickNotification: number }
  /** A key or mouse button, anywhere on the desktop. */
  | { input: GlobalInputEvent }
  /** Its response is a `HeadlessReport`. */
  | 'report';

export interface HeadlessReport {
  /** Whether each window is visible, in the order of their opening. */
  windows: boolean[];
  tray: { tooltip: string; menu: string[] } | null;
  notifications: { title: string; body: string }[];
  clipboard: string;
  openedUrls: string[];
}

export function obeyDeveloper({ windows, control }: CreatedPlatform): void {
  // The start that ran it was killed. Its service is gone, and a new start would only show this window and end.
  process.on('disconnect', () => process.kill(process.pid, 'SIGTERM'));
  process.on('message', (command: DeveloperCommand) => {
    if (command === 'reload-pages') {
      for (const window of windows.all()) window.reload().catch(() => {});
      return;
    }
    if (!control) return;
    if (command === 'click-tray') control.tray?.click();
    else if (command === 'report') process.send?.(report(windows, control));
    else if ('chooseFromTray' in command) control.tray?.choose(command.chooseFromTray);
    else if ('answerSaveDialog' in command) control.saveDialogAnswers.push(command.answerSaveDialog);
    else if ('input' in command) control.input(command.input);
    else if ('clickNotification' in command) control.notifications[command.clickNotification]?.click();
  });
}

function report(
  windows: CreatedPlatform['windows'],
  { tray, notifications, clipboard, openedUrls }: NonNullable<CreatedPlatform['control']>,
): HeadlessReport {
  return {
    windows: windows.all().map(({ isVisible }) => isVisible),
    tray: tray && {
      tooltip: tray.tooltip,
      menu: tray.menu.map((item) => (item === 'separator' ? '' : item.label)),
    },
    notifications: notifications.map(({ title, body }) => ({ title, body })),
    clipboard,
    openedUrls,
  };
}
