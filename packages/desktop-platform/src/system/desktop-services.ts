/*
 * Wires the parts of a Linux desktop into one SystemServices object. Nothing is awaited while it
 * is built; the notifications get the session bus and the suspend notice the system bus, and each
 * bus connects at its first use. The object also owns what it made, so its close is what ends the
 * tray, the input hook, both buses and the instance lock.
 */
import { X11Capture } from './capture';
import { openExternal, registerUrlScheme, showSaveDialog, writeClipboard } from './desktop-programs';
import { ChildInputHook } from './input-hook';
import { SharedBus } from './message-bus';
import { BusNotifications } from './notifications';
import { developmentStore, KeySecretStore, keyringKey } from './secret-store';
import { SocketInstanceLock } from './single-instance';
import { SuspendNotice } from './suspend';
import type { SystemOptions, SystemServices } from './system-services';
import { BusTray } from './tray';

/** A Linux desktop: X11, the message buses and the usual programs. */
export function createDesktopServices({
  appName,
  userDataPath,
  devSecretKeyFile,
}: SystemOptions): SystemServices {
  const sessionBus = new SharedBus('session');
  const systemBus = new SharedBus('system');
  const tray = new BusTray(appName);
  const input = new ChildInputHook();
  const singleInstance = new SocketInstanceLock(userDataPath);
  const suspend = new SuspendNotice(systemBus);
  // Shared by the save dialogs, so that one abort in close reaches those that are still open.
  const closing = new AbortController();
  return {
    secretStore: devSecretKeyFile
      ? developmentStore(devSecretKeyFile)
      : new KeySecretStore(keyringKey(appName)),
    tray,
    notifications: new BusNotifications(appName, sessionBus),
    input,
    singleInstance,
    capture: new X11Capture(),
    showSaveDialog: (options) => showSaveDialog(options, closing.signal),
    writeClipboard,
    openExternal,
    registerUrlScheme: (scheme, command) => registerUrlScheme(appName, scheme, command),
    onSuspend: (listener) => suspend.on(listener),
    close: async () => {
      // The synchronous ends come first, so dialogs, tray and hook are told to stop before
      // anything is awaited.
      closing.abort();
      tray.close();
      input.close();
      await Promise.all([sessionBus.close(), systemBus.close(), singleInstance.close()]);
    },
    control: null,
  };
}
