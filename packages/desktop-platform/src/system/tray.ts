import { readFileSync } from 'node:fs';
import { type Interface as ExportedObject, interface as service, Variant } from '@jellybrick/dbus-next';
import { PNG } from 'pngjs';
import type { PlatformTray, TrayMenuItem } from '../platform';
import { BusConnection, listenForOwner } from './message-bus';

type TrayOptions = Parameters<PlatformTray['create']>[0];
type Pixmap = [width: number, height: number, argb: Buffer];

const watcher = {
  destination: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};
const itemPath = '/StatusNotifierItem';
const menuPath = '/MenuBar';
let iconCount = 0;
const { ACCESS_READ, Interface } = service;

const readable = (signature: string) => ({ signature, access: ACCESS_READ });

/** The package's fields hide the members that were configured on the class. */
function revealMembers(exported: ExportedObject): void {
  for (const field of ['$properties', '$methods', '$signals'] as const) delete exported[field];
}

class TrayItem extends Interface {
  readonly Category = 'Communications';
  readonly Status = 'Active';
  readonly WindowId = 0;
  readonly IconName = '';
  readonly IconThemePath = '';
  readonly OverlayIconName = '';
  readonly OverlayIconPixmap: Pixmap[] = [];
  readonly AttentionIconName = '';
  readonly AttentionIconPixmap: Pixmap[] = [];
  readonly AttentionMovieName = '';
  readonly ItemIsMenu = false;
  readonly Menu = menuPath;
  readonly Title: string;
  readonly ToolTip: [string, Pixmap[], string, string];

  constructor(
    readonly Id: string,
    tooltip: string,
    readonly IconPixmap: Pixmap[],
    private readonly onClick: () => void,
  ) {
    super('org.kde.StatusNotifierItem');
    revealMembers(this);
    this.Title = tooltip;
    this.ToolTip = ['', [], tooltip, ''];
  }

  Activate(): void {
    this.onClick();
  }

  SecondaryActivate(): void {
    this.onClick();
  }

  ContextMenu(): void {}

  Scroll(): void {}
}
TrayItem.configureMembers({
  properties: {
    Category: readable('s'),
    Id: readable('s'),
    Title: readable('s'),
    Status: readable('s'),
    WindowId: readable('i'),
    IconName: readable('s'),
    IconThemePath: readable('s'),
    IconPixmap: readable('a(iiay)'),
    OverlayIconName: readable('s'),
    OverlayIconPixmap: readable('a(iiay)'),
    AttentionIconName: readable('s'),
    AttentionIconPixmap: readable('a(iiay)'),
    AttentionMovieName: readable('s'),
    ToolTip: readable('(sa(iiay)ss)'),
    ItemIsMenu: readable('b'),
    Menu: readable('o'),
  },
  methods: {
    Activate: { inSignature: 'ii' },
    SecondaryActivate: { inSignature: 'ii' },
    ContextMenu: { inSignature: 'ii' },
    Scroll: { inSignature: 'is' },
  },
});

type MenuNode = [id: number, properties: Record<string, Variant>, children: Variant[]];

/** A flat menu: entry n has the number n + 1, the menu itself is 0. */
class TrayMenu extends Interface {
  readonly Version = 3;
  readonly TextDirection = 'ltr';
  readonly Status = 'normal';
  readonly IconThemePath: string[] = [];

  constructor(
    private readonly items: readonly (TrayMenuItem | 'separator')[],
    private readonly onChoose: (id: string) => void,
  ) {
    super('com.canonical.dbusmenu');
    revealMembers(this);
  }

  GetLayout(parent: number, depth: number): [revision: number, layout: MenuNode] {
    const children = parent === 0 && depth !== 0 ? this.items.map((_, index) => this.#node(index + 1)) : [];
    const [id, properties] = this.#node(parent);
    return [1, [id, properties, children.map((node) => new Variant('(ia{sv}av)', node))]];
  }

  GetGroupProperties(ids: number[]): [number, Record<string, Variant>][] {
    const all = ids.length > 0 ? ids : [0, ...this.items.keys()].map((_, index) => index);
    return all.map((id) => [id, this.#node(id)[1]]);
  }

  GetProperty(id: number, name: string): Variant {
    return this.#node(id)[1][name] ?? new Variant('s', '');
  }

  Event(id: number, event: string): void {
    const item = this.items[id - 1];
    if (event === 'clicked' && item && item !== 'separator') this.onChoose(item.id);
  }

  EventGroup(events: [number, string, Variant, number][]): number[] {
    for (const [id, event] of events) this.Event(id, event);
    return [];
  }

  AboutToShow(): boolean {
    return false;
  }

  AboutToShowGroup(): [number[], number[]] {
    return [[], []];
  }

  #node(id: number): MenuNode {
    const item = this.items[id - 1];
    if (!item) return [id, { 'children-display': new Variant('s', 'submenu') }, []];
    if (item === 'separator') return [id, { type: new Variant('s', item) }, []];
    // An underscore would mark the next letter as the entry's key.
    return [id, { label: new Variant('s', item.label.replaceAll('_', '__')) }, []];
  }
}
TrayMenu.configureMembers({
  properties: {
    Version: readable('u'),
    TextDirection: readable('s'),
    Status: readable('s'),
    IconThemePath: readable('as'),
  },
  methods: {
    GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
    GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
    GetProperty: { inSignature: 'is', outSignature: 'v' },
    Event: { inSignature: 'isvu' },
    EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
    AboutToShow: { inSignature: 'i', outSignature: 'b' },
    AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
  },
});

/** The desktop's status area, for those that follow the StatusNotifierItem protocol. */
export class BusTray implements PlatformTray {
  #icons = new Set<{ destroy(): void }>();

  constructor(private readonly appName: string) {}

  async create(options: TrayOptions): Promise<{ destroy(): void }> {
    const pixmap = readPixmap(options.iconPath);
    // A connection of its own: closing it is what takes the icon away.
    const connection = await BusConnection.open('session');
    const icon = {
      destroy: () => {
        this.#icons.delete(icon);
        connection.close();
      },
    };
    const lose = () => {
      if (!this.#icons.has(icon)) return;
      icon.destroy();
      options.onLost();
    };
    const name = `org.kde.StatusNotifierItem-${process.pid}-${++iconCount}`;
    const register = () => connection.call(watcher, 'RegisterStatusNotifierItem', 's', [name]);
    try {
      connection.bus.export(itemPath, new TrayItem(this.appName, options.tooltip, [pixmap], options.onClick));
      connection.bus.export(menuPath, new TrayMenu(options.menu, options.onMenu));
      // Some desktops take their status area away whenever the screen is locked.
      await listenForOwner(connection, watcher.destination, (present) => {
        if (!this.#icons.has(icon)) return;
        if (present) register().then(options.onBack, () => undefined);
        else options.onLost();
      });
      await connection.bus.requestName(name);
      await register();
      if (!(await isShown(connection))) throw new Error('Nothing shows tray icons');
    } catch (error) {
      connection.close();
      throw error;
    }
    this.#icons.add(icon);
    connection.onClosed(lose);
    return icon;
  }

  close(): void {
    for (const icon of [...this.#icons]) icon.destroy();
  }
}

/** A watcher may run without anything that draws the icons. */
async function isShown(connection: BusConnection): Promise<boolean> {
  const properties = { ...watcher, interface: 'org.freedesktop.DBus.Properties' };
  const name = 'IsStatusNotifierHostRegistered';
  const [value] = await connection.call(properties, 'Get', 'ss', [watcher.interface, name]);
  return (value as Variant<boolean>).value;
}

function readPixmap(path: string): Pixmap {
  const { width, height, data } = PNG.sync.read(readFileSync(path));
  const argb = Buffer.alloc(data.length);
  for (let pixel = 0; pixel < data.length; pixel += 4) {
    argb[pixel] = data[pixel + 3]!;
    data.copy(argb, pixel + 1, pixel, pixel + 3);
  }
  return [width, height, argb];
}
