import { setTimeout as sleep } from 'node:timers/promises';
import x11 from 'x11';
import type { Unsubscribe } from '../platform';
import { call, X11Connection } from '../system/x11-connection';

/** What window managers listen to at the root window. */
const MANAGER_EVENTS = x11.eventMask.SubstructureNotify! | x11.eventMask.SubstructureRedirect!;
const WINDOW_EVENTS = x11.eventMask.StructureNotify! | x11.eventMask.PropertyChange!;

/** Speaks with the X11 window manager about our windows: by properties, and by messages to the root window. */
export class WindowManagerLink {
  #atoms = new Map<string, Promise<number>>();

  private constructor(private readonly x: X11Connection) {}

  static async open(): Promise<WindowManagerLink> {
    const x = await X11Connection.open();
    // Messages to the window manager reach whoever selects these.
    await x.request('ChangeWindowAttributes', x.root, { eventMask: x11.eventMask.SubstructureNotify });
    return new WindowManagerLink(x);
  }

  async isRunning(): Promise<boolean> {
    return (await this.getNumbers(this.x.root, '_NET_SUPPORTING_WM_CHECK')).length > 0;
  }

  atom(name: string): Promise<number> {
    const known = this.#atoms.get(name) ?? this.x.atom(name);
    this.#atoms.set(name, known);
    return known;
  }

  /** Numbers of 32 bits each, as these properties are. */
  async getNumbers(window: number, name: string): Promise<number[]> {
    const data = (await this.x.property(window, name))?.data ?? Buffer.alloc(0);
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
  }

  async setNumbers(window: number, name: string, type: string, values: number[]): Promise<void> {
    const data = Buffer.alloc(values.length * 4);
    values.forEach((value, index) => {
      data.writeUInt32LE(value >>> 0, index * 4);
    });
    await this.x.setProperty(window, name, { type: await this.atom(type), format: 32, data });
  }

  async tell(window: number, message: string, values: number[]): Promise<void> {
    const event = {
      name: 'ClientMessage',
      format: 32,
      wid: window,
      message_type: await this.atom(message),
      data: [...values, 0, 0, 0, 0, 0].slice(0, 5),
    };
    await this.x.request('SendEvent', this.x.root, 0, MANAGER_EVENTS, event);
  }

  /** Has somebody else tell the window manager something about the window, and waits until that has happened. */
  async untilTold(
    window: number,
    message: string,
    ask: () => Promise<unknown>,
    timeLimit: number,
  ): Promise<void> {
    const type = await this.atom(message);
    let stopListening: Unsubscribe = () => {};
    const told = new Promise<void>((resolve) => {
      stopListening = this.x.onEvent((event) => {
        if (event.name === 'ClientMessage' && event.wid === window && event.message_type === type) resolve();
      });
    });
    try {
      await ask();
      await Promise.race([told, sleep(timeLimit, undefined, { ref: false })]);
    } finally {
      stopListening();
    }
  }

  async map(window: number): Promise<void> {
    await this.x.request('MapWindow', window);
  }

  /** Takes the window off the screen and out of the window manager's lists. */
  async withdraw(window: number): Promise<void> {
    await this.x.request('UnmapWindow', window);
    // A window manager forgets a window only when it is told so a second time.
    const event = { name: 'UnmapNotify', event: this.x.root, wid: window, fromConfigure: false };
    await this.x.request('SendEvent', this.x.root, 0, MANAGER_EVENTS, event);
  }

  /** The window whose class has this instance part. */
  async findByInstance(instance: string): Promise<number | null> {
    const search = async (window: number): Promise<number | null> => {
      // Windows vanish while we look.
      const name = await this.x.property(window, 'WM_CLASS').catch(() => null);
      if (name?.data.toString('latin1').startsWith(`${instance}\0`)) return window;
      const tree = await this.x.request<{ children: number[] }>('QueryTree', window).catch(() => null);
      const found = await Promise.all((tree?.children ?? []).map(search));
      return found.find((each) => each !== null) ?? null;
    };
    return search(this.x.root);
  }

  /** Calls back with the event's name when the window's place, visibility or properties change. */
  async watch(window: number, onChange: (event: string) => void): Promise<Unsubscribe> {
    await this.x.request('ChangeWindowAttributes', window, { eventMask: WINDOW_EVENTS });
    return this.x.onEvent((event) => {
      if (event.wid === window) onChange(event.name);
    });
  }

  /** All monitors in device pixels. */
  async screens(): Promise<{ x: number; y: number; width: number; height: number }[]> {
    const xinerama = await this.x.extension('xinerama');
    return call(xinerama, 'QueryScreens', []);
  }

  close(): void {
    this.x.close();
  }
}
