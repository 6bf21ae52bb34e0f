import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Message, MessageType, Variant } from '@jellybrick/dbus-next';
import { PNG } from 'pngjs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { GlobalInputEvent } from '../platform';
import { createSystemServices } from './index';
import { BusConnection } from './message-bus';
import type { SystemServices } from './system-services';
import { TestDesktop } from './test-desktop';

let desktop: TestDesktop;
let services: SystemServices;

beforeAll(async () => {
  desktop = await TestDesktop.start();
  desktop.run('openbox', []);
  services = newServices();
});
afterAll(async () => {
  await services.close();
  await desktop.stop();
});

function newServices(appName = 'Nadri test'): SystemServices {
  return createSystemServices({
    headless: false,
    appName,
    userDataPath: () => join(desktop.home, 'user-data'),
  });
}

const xdotool = (...args: string[]) => execFileSync('xdotool', args, { encoding: 'utf8' }).trim();

async function showWindow(title: string): Promise<string> {
  desktop.run('zenity', ['--info', `--title=${title}`, '--text=Окно', '--no-wrap']);
  return vi.waitFor(() => xdotool('search', '--onlyvisible', '--name', `^${title}$`));
}

test('without a keyring encryption is unavailable; with one the key outlives the process, and there is one only', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  await services.secretStore.ready();
  expect(services.secretStore.isEncryptionAvailable()).toBe(false);

  const keyring = desktop.run('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets']);
  keyring.stdin!.end('password');
  const store = await vi.waitFor(
    async () => {
      const { secretStore } = newServices();
      await secretStore.ready();
      expect(secretStore.isEncryptionAvailable()).toBe(true);
      return secretStore;
    },
    { interval: 200 },
  );
  const encrypted = store.encryptString('ключ');
  const next = newServices().secretStore;
  await next.ready();
  expect(next.decryptString(encrypted)).toBe('ключ');

  const starters = Array.from({ length: 4 }, () => newServices('Nadri twins').secretStore);
  await Promise.all(starters.map((starter) => starter.ready()));
  const texts = starters.map((starter) => starter.encryptString('ключ'));
  const later = newServices('Nadri twins').secretStore;
  await later.ready();
  expect(texts.map((text) => later.decryptString(text))).toEqual(texts.map(() => 'ключ'));
});

test('a notification is shown as typed, and its click and its action come back', async () => {
  const onClick = vi.fn();
  const onAction = vi.fn();
  const options = {
    title: 'Анна <b>',
    body: '1 < 2 & <i>текст</i>',
    silent: true,
    iconRgba: new Uint8Array(64 * 64 * 4).fill(200),
    actions: [{ id: 'answer', label: 'Ответить' }],
    onClick,
    onAction,
  };
  expect(await services.notifications.show(options)).toBe(false);

  const config = join(desktop.home, 'dunstrc');
  const chooseAnswer = join(desktop.home, 'choose-answer');
  writeFileSync(chooseAnswer, '#!/bin/sh\ngrep Ответить\n');
  chmodSync(chooseAnswer, 0o755);
  writeFileSync(config, `[global]\nmarkup = full\ndmenu = ${chooseAnswer}\n`);
  desktop.run('dunst', ['-config', config]);
  await vi.waitFor(async () => expect(await services.notifications.isSupported()).toBe(true));
  expect(await services.notifications.show(options)).toBe(true);
  execFileSync('dunstctl', ['action', '0']);
  await vi.waitFor(() => expect(onClick).toHaveBeenCalledOnce());
  execFileSync('dunstctl', ['close-all']);
  const history = JSON.parse(execFileSync('dunstctl', ['history'], { encoding: 'utf8' }));
  const [shown] = history.data[0];
  expect(shown.summary.data).toBe(options.title);
  expect(shown.body.data).toBe('1 &lt; 2 &amp; &lt;i&gt;текст&lt;/i&gt;');
  expect(shown.icon_path.data).toBe('');

  expect(await services.notifications.show(options)).toBe(true);
  execFileSync('dunstctl', ['action', '0']);
  await vi.waitFor(() => expect(onClick).toHaveBeenCalledTimes(2));
  expect(await services.notifications.show(options)).toBe(true);
  execFileSync('dunstctl', ['context']);
  await vi.waitFor(() => expect(onAction).toHaveBeenCalledExactlyOnceWith('answer'));

  const countShown = () => Number(execFileSync('dunstctl', ['count', 'displayed'], { encoding: 'utf8' }));
  await services.notifications.show({ ...options, body: 'первое' });
  await services.notifications.show({ ...options, body: 'второе' });
  await vi.waitFor(() => expect(countShown()).toBeGreaterThan(1));
  await services.notifications.closeAll();
  await vi.waitFor(() => expect(countShown()).toBe(0));
});

test('the tray shows icon and menu, reports clicks, and comes back with the desktop’s status area', async () => {
  const iconPath = join(desktop.home, 'icon.png');
  const icon = new PNG({ width: 2, height: 1 });
  icon.data.set([1, 2, 3, 4, 5, 6, 7, 8]);
  writeFileSync(iconPath, PNG.sync.write(icon));
  const events: string[] = [];
  const options = {
    iconPath,
    tooltip: 'Nadri',
    menu: [{ id: 'open', label: 'Открыть' }, 'separator' as const, { id: 'quit', label: 'Выйти' }],
    onClick: () => void events.push('click'),
    onMenu: (id: string) => void events.push(id),
    onLost: () => void events.push('lost'),
    onBack: () => void events.push('back'),
  };
  await expect(services.tray.create(options)).rejects.toThrow();

  const registered: string[] = [];
  const showPanel = async () => {
    const shown = await BusConnection.open('session');
    shown.bus.addMethodHandler((call) => {
      const isRegistration = call.member === 'RegisterStatusNotifierItem';
      if (isRegistration) registered.push(call.body[0] as string);
      else if (call.member !== 'Get') return false;
      shown.bus.send(
        isRegistration
          ? new Message({
              type: MessageType.METHOD_RETURN,
              replySerial: call.serial!,
              destination: call.sender,
            })
          : Message.newMethodReturn(call, 'v', [new Variant('b', true)]),
      );
      return true;
    });
    await shown.bus.requestName('org.kde.StatusNotifierWatcher');
    return shown;
  };
  const panel = await showPanel();
  await services.tray.create(options);

  const item = { destination: registered[0]!, path: '/StatusNotifierItem' };
  const itemInterface = 'org.kde.StatusNotifierItem';
  const [properties] = (await panel.call(
    { ...item, interface: 'org.freedesktop.DBus.Properties' },
    'GetAll',
    's',
    [itemInterface],
  )) as [Record<string, Variant>];
  expect(properties.IconPixmap!.value).toEqual([[2, 1, Buffer.from([4, 1, 2, 3, 8, 5, 6, 7])]]);
  await panel.call({ ...item, interface: itemInterface }, 'Activate', 'ii', [0, 0]);

  const menu = { ...item, path: properties.Menu!.value as string, interface: 'com.canonical.dbusmenu' };
  const [, layout] = (await panel.call(menu, 'GetLayout', 'iias', [0, -1, []])) as [
    number,
    [number, unknown, Variant<[number, Record<string, Variant>]>[]],
  ];
  const entries = layout[2].map(({ value: [id, { label, type }] }) => [id, (label ?? type)?.value]);
  expect(entries).toEqual([
    [1, 'Открыть'],
    [2, 'separator'],
    [3, 'Выйти'],
  ]);
  await panel.call(menu, 'EventGroup', 'a(isvu)', [[[3, 'clicked', new Variant('s', ''), 0]]]);
  panel.close();
  await vi.waitFor(() => expect(events).toEqual(['click', 'quit', 'lost']));
  const next = await showPanel();
  await vi.waitFor(() => expect(events).toEqual(['click', 'quit', 'lost', 'back']));
  expect(registered).toEqual([registered[0], registered[0]]);
  next.close();
});

test('keys and buttons pressed in another window arrive, the keypad alike with and without Num Lock', async () => {
  const events: GlobalInputEvent[] = [];
  const hook = await services.input.startHook(
    (event) => events.push(event),
    () => undefined,
  );
  const pressed = () => events.filter(({ type }) => type.endsWith('down'));
  xdotool('key', 'ctrl+F5');
  xdotool('key', 'KP_Home');
  xdotool('key', 'Num_Lock');
  xdotool('key', 'KP_7');
  xdotool('click', '8');
  await vi.waitFor(() => expect(pressed().at(-1)?.type).toBe('mousedown'));
  expect(pressed().find(({ keycode }) => keycode === 63)).toMatchObject({ type: 'keydown', ctrlKey: true });
  expect(pressed().filter(({ keycode }) => keycode === 71)).toHaveLength(2);
  expect(pressed().at(-1)).toMatchObject({ keycode: 0, button: 4 });
  hook.stop();
  const before = events.length;
  xdotool('key', 'a');
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(events).toHaveLength(before);
});

test('without a display the input hook fails and the application goes on', async () => {
  const display = process.env.DISPLAY;
  process.env.DISPLAY = ':987';
  try {
    const failure = await new Promise((resolve) => {
      services.input.startHook(() => undefined, resolve).catch(resolve);
    });
    expect(failure).toBeInstanceOf(Error);
  } finally {
    process.env.DISPLAY = display;
  }
});

test('windows and screens are listed, and the chosen window carries the marker until released', async () => {
  const id = await showWindow('Снимок экрана');
  const sources = await services.capture.listSources({ thumbnail: { width: 320, height: 180 } });
  const screen = sources.find((source) => source.id.startsWith('screen:'))!;
  const decode = (url: string) => PNG.sync.read(Buffer.from(url.split(',')[1]!, 'base64'));
  expect(decode(screen.thumbnail)).toMatchObject({ width: 288, height: 180 });
  const window = sources.find((source) => source.name === 'Снимок экрана')!;
  expect(window.id).toBe(`window:${id}`);
  const colours = new Set(decode(window.thumbnail).data);
  expect(colours.size).toBeGreaterThan(10);

  const prepared = await services.capture.prepare(window.id, 'marker-1');
  expect(prepared?.kind).toBe('window');
  expect(xdotool('getwindowname', id)).toBe('marker-1');
  await prepared!.release();
  expect(xdotool('getwindowname', id)).toBe('Снимок экрана');

  xdotool('windowkill', id);
  await vi.waitFor(async () => expect(await services.capture.prepare(window.id, 'marker-2')).toBeNull());
  expect(await services.capture.prepare('screen:5', 'marker')).toBeNull();
});

test('the save dialog answers the chosen path, or nothing when cancelled', async () => {
  const defaultPath = join(desktop.home, 'Отчёт «1».txt');
  const title = 'Сохранить файл';
  const press = async (key: string) => {
    const id = await vi.waitFor(() => xdotool('search', '--onlyvisible', '--name', `^${title}$`));
    xdotool('windowactivate', '--sync', id, 'key', '--delay', '200', key);
  };
  const saved = services.showSaveDialog({ title, defaultPath });
  await press('Return');
  expect(await saved).toBe(defaultPath);
  const cancelled = services.showSaveDialog({ title, defaultPath });
  await press('Escape');
  expect(await cancelled).toBeNull();

  const display = process.env.DISPLAY;
  process.env.DISPLAY = ':987';
  try {
    await expect(services.showSaveDialog({ title, defaultPath })).rejects.toThrow('could not be shown');
  } finally {
    process.env.DISPLAY = display;
  }
});

test('copied text reaches other programs', async () => {
  await services.writeClipboard('Скопировано');
  expect(execFileSync('xclip', ['-selection', 'clipboard', '-out'], { encoding: 'utf8' })).toBe(
    'Скопировано',
  );
});

test('links of the registered scheme start the given command; only web and mail addresses are opened', async () => {
  const log = join(desktop.home, 'opened');
  const lines = () => readFileSync(log, 'utf8').trim().split('\n');
  const writeHandler = (name: string) => {
    const path = join(desktop.home, name);
    writeFileSync(path, `#!/bin/sh\nprintf '%s\\n' "$@" > '${log}'\n`);
    chmodSync(path, 0o755);
    return path;
  };
  const link = 'nadri://invite/1?a=b&c=d';
  mkdirSync(join(desktop.home, 'config'), { recursive: true });
  const plain = { executable: writeHandler('handler'), args: ['--url'] };
  expect(await services.registerUrlScheme('nadri', plain)).toBe(true);
  execFileSync('xdg-open', [link]);
  await vi.waitFor(() => expect(lines()).toEqual(['--url', link]));

  const odd = { executable: writeHandler('hand "ler" $1'), args: ['100%', '`id` \\ $HOME'] };
  expect(await services.registerUrlScheme('nadri', odd)).toBe(true);
  execFileSync('gio', ['launch', join(desktop.home, 'data/applications/nadri-url-handler.desktop'), link]);
  await vi.waitFor(() => expect(lines()).toEqual([...odd.args, link]));

  await services.registerUrlScheme('https', { executable: plain.executable, args: [] });
  await services.openExternal('https://example.org/a b');
  await vi.waitFor(() => expect(lines()).toEqual(['https://example.org/a%20b']));
  await expect(services.openExternal('file:///etc/passwd')).rejects.toThrow();
  await expect(services.openExternal('--help')).rejects.toThrow();
});

test('the notice of a coming suspend arrives, that of waking does not', async () => {
  const systemAddress = process.env.DBUS_SYSTEM_BUS_ADDRESS;
  process.env.DBUS_SYSTEM_BUS_ADDRESS = process.env.DBUS_SESSION_BUS_ADDRESS;
  const loginManager = await BusConnection.open('system');
  try {
    await loginManager.bus.requestName('org.freedesktop.login1');
    const notices: string[] = [];
    services.onSuspend(() => notices.push('suspend'));
    const announce = (isStarting: boolean) => {
      const [path, name] = ['/org/freedesktop/login1', 'org.freedesktop.login1.Manager'];
      loginManager.bus.send(Message.newSignal(path, name, 'PrepareForSleep', 'b', [isStarting]));
    };
    // The subscription takes a moment. Signals keep their order, so a wrong notice would come before the last.
    await vi.waitFor(() => {
      announce(true);
      expect(notices).not.toEqual([]);
    });
    await new Promise((resolve) => setTimeout(resolve, 100));
    notices.length = 0;
    announce(false);
    announce(true);
    await vi.waitFor(() => expect(notices).toHaveLength(1));
  } finally {
    loginManager.close();
    if (systemAddress === undefined) delete process.env.DBUS_SYSTEM_BUS_ADDRESS;
    else process.env.DBUS_SYSTEM_BUS_ADDRESS = systemAddress;
  }
});
