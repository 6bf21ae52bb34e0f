import type { PlatformApp, PlatformWindow } from '@nadri/desktop-platform/platform';
import { showMainWindow } from './app-lifecycle';

/**
 * True when this process is the application's only one. Otherwise the running one has received this process's
 * command line, and this one quits.
 */
export async function registerSingleInstance(
  application: Pick<PlatformApp, 'requestSingleInstance' | 'onSecondInstance' | 'quit'>,
  mainWindow: () => PlatformWindow | null,
  /** Returns false when the later launch is to wait for the end of this process, and then to take its place. */
  onSecondInstance: (argv: string[]) => boolean,
  isBackgroundLaunch: (argv: string[]) => boolean = () => false,
): Promise<boolean> {
  // Subscribed first: a later launch may hand over its command line as soon as the lock is taken.
  const unsubscribe = application.onSecondInstance((argv) => {
    if (!onSecondInstance(argv)) return false;
    if (!isBackgroundLaunch(argv)) showMainWindow(mainWindow());
    return true;
  });
  if (await application.requestSingleInstance()) return true;
  unsubscribe();
  application.quit();
  return false;
}
