import type { PlatformApp, PlatformWindow } from '@nadri/desktop-platform/platform';
import { showMainWindow } from './app-lifecycle';

/**
 * True when this process is the application's only one. Otherwise the running one has received this process's
 * command line, and this one quits.
 */
export async function registerSingleInstance(
  application: Pick<PlatformApp, 'requestSingleInstance' | 'onSecondInstance' | 'quit'>,
  mainWindow: () => PlatformWindow | null,
  onSecondInstance: (argv: string[]) => void,
  isBackgroundLaunch: (argv: string[]) => boolean = () => false,
): Promise<boolean> {
  // Subscribed first: a later launch may hand over its command line as soon as the lock is taken.
  const unsubscribe = application.onSecondInstance((argv) => {
    onSecondInstance(argv);
    if (!isBackgroundLaunch(argv)) showMainWindow(mainWindow());
  });
  if (await application.requestSingleInstance()) return true;
  unsubscribe();
  application.quit();
  return false;
}
