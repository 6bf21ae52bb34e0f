/*
 * Stands in for a desktop with plain variables, so a run can be driven and watched without a
 * screen, a tray or a bus. Both halves of the result close over the same state: the application
 * calls the services, while the other side uses `control` to read what was recorded, set what is
 * available and cause events such as a click or a suspend. The instance lock and the secret store
 * are the exceptions, as they work as on a desktop and touch the disk.
 */
import { Emitter } from '../emitter';
import type { CaptureSource, GlobalInputEvent, PlatformTray } from '../platform';
import { externalUrl } from './desktop-programs';
import { developmentStore, KeySecretStore } from './secret-store';
import { SocketInstanceLock } from './single-instance';
import type { HeadlessControl, SystemOptions, SystemServices } from './system-services';

type TrayOptions = Parameters<PlatformTray['create']>[0];

/** A machine that exists in memory only and does what `control` says. */
export function createHeadlessServices({ userDataPath, devSecretKeyFile }: SystemOptions): SystemServices {
  const events = new Emitter<{ suspend: () => void }>();
  const singleInstance = new SocketInstanceLock(userDataPath);
  // A key in memory would lose at the next start what was encrypted with it.
  const secretStore = devSecretKeyFile
    ? developmentStore(devSecretKeyFile)
    : new KeySecretStore(() => Promise.reject(new Error('a headless run needs a key file')));
  let trayIcon: TrayOptions | null = null;
  let hook: { onEvent: (event: GlobalInputEvent) => void; onExit: (error: Error) => void } | null = null;

  const control: HeadlessControl = {
    available: { tray: true, notifications: true, input: true },
    get tray() {
      if (!trayIcon) return null;
      // Keeps the handle bound to the icon it was asked for, even after another has been created.
      const icon = trayIcon;
      return {
        tooltip: icon.tooltip,
        menu: icon.menu,
        click: () => icon.onClick(),
        choose: (id: string) => icon.onMenu(id),
        lose: () => {
          // An icon that was already replaced must not take its successor away; its own onLost
          // still runs.
          if (trayIcon === icon) trayIcon = null;
          icon.onLost();
        },
      };
    },
    notifications: [],
    saveDialogAnswers: [],
    saveDialogs: [],
    clipboard: '',
    openedUrls: [],
    urlSchemes: new Map(),
    captureSources: [],
    input(event) {
      hook?.onEvent(event);
      // Tells whether a hook is still running after the event, so it is false also when the
      // listener stopped the hook.
      return hook !== null;
    },
    endInputHook(error) {
      const ended = hook;
      // Cleared before onExit runs: a listener that starts a new hook at once would otherwise have
      // it wiped out.
      hook = null;
      ended?.onExit(error);
    },
    suspend: () => void events.emit('suspend'),
  };

  return {
    control,
    secretStore,
    singleInstance,
    tray: {
      async create(options) {
        if (!control.available.tray) throw new Error('Nothing shows tray icons');
        trayIcon = options;
        return {
          destroy: () => {
            // Options are compared by identity, so a late destroy of an old icon leaves a newer
            // one in place.
            if (trayIcon === options) trayIcon = null;
          },
        };
      },
    },
    notifications: {
      isSupported: async () => control.available.notifications,
      async show({ title, body, silent, actions = [], onClick, onAction }) {
        if (!control.available.notifications) return false;
        const action = (id: string) => onAction?.(id);
        control.notifications.push({ title, body, silent, actions, click: onClick, action });
        return true;
      },
      async closeAll() {
        // Empties the array in place, so whoever holds a reference to it sees the change too.
        control.notifications.length = 0;
      },
    },
    input: {
      async startHook(onEvent, onExit) {
        if (!control.available.input) throw new Error('The input hook did not start');
        const started = { onEvent, onExit };
        hook = started;
        return {
          stop: () => {
            // As with the tray, stopping an earlier hook does not stop the one that took its
            // place.
            if (hook === started) hook = null;
          },
        };
      },
    },
    capture: {
      listSources: async ({ thumbnail }) =>
        control.captureSources.map(
          (source): CaptureSource => (thumbnail ? source : { ...source, thumbnail: '' }),
        ),
      async prepare(sourceId) {
        const exists = control.captureSources.some((source) => source.id === sourceId);
        // Whatever is chosen, the engine's synthetic screen is what there is to see.
        return exists ? { kind: 'screen', release: async () => undefined } : null;
      },
    },
    async showSaveDialog(options) {
      control.saveDialogs.push(options);
      // Answers are used up in order, one for each dialog. With none left the result is null, and
      // an Error in the queue makes the call reject.
      const answer = control.saveDialogAnswers.shift() ?? null;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    async writeClipboard(text) {
      control.clipboard = text;
    },
    async openExternal(url) {
      control.openedUrls.push(externalUrl(url));
    },
    async registerUrlScheme(scheme, command) {
      control.urlSchemes.set(scheme, command);
      return true;
    },
    onSuspend: (listener) => events.on('suspend', listener),
    close: () => singleInstance.close(),
  };
}
