import x11, { type XClient, type XRequests } from 'x11';

/** Any type of property. */
const ANY_TYPE = 0;
const REPLACE = 0;

interface XEvent {
  name: string;
  wid: number;
  atom?: number;
}

/** A connection to the X server with promises, and the names that window managers speak in. */
export class XConnection {
  #atoms = new Map<string, Promise<number>>();

  private constructor(
    readonly client: XClient,
    readonly root: number,
  ) {
    // Windows may vanish between two requests; whoever waits for an answer is told, nobody else needs to be.
    client.on('error', () => {});
  }

  static open(): Promise<XConnection> {
    return new Promise((resolve, reject) => {
      x11.createClient({}, (error, display) => {
        if (error) reject(error);
        else resolve(new XConnection(display.client, display.screen[0]!.root));
      });
    });
  }

  request<T>(name: string, ...args: unknown[]): Promise<T> {
    return new Promise((resolve, reject) => {
      this.client[name](...args, (error: unknown, answer: T) => (error ? reject(error) : resolve(answer)));
    });
  }

  atom(name: string): Promise<number> {
    const known = this.#atoms.get(name) ?? this.request<number>('InternAtom', false, name);
    this.#atoms.set(name, known);
    return known;
  }

  async getProperty(window: number, name: string): Promise<Buffer> {
    const atom = await this.atom(name);
    const { data } = await this.request<{ data: Buffer }>(
      'GetProperty',
      0,
      window,
      atom,
      ANY_TYPE,
      0,
      1_000_000,
    );
    return data;
  }

  /** Numbers of 32 bits each, as nearly all properties of window managers are. */
  async getNumbers(window: number, name: string): Promise<number[]> {
    const data = await this.getProperty(window, name);
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
  }

  async setNumbers(window: number, name: string, type: string, values: number[]): Promise<void> {
    const [property, kind] = await Promise.all([this.atom(name), this.atom(type)]);
    this.client.ChangeProperty(REPLACE, window, property, kind, 32, values);
  }

  /** Asks the window manager, which listens at the root window. */
  async tellManager(window: number, message: string, values: number[]): Promise<void> {
    const type = await this.atom(message);
    this.client.SendClientMessage(this.root, window, type, 32, [...values, 0, 0, 0, 0, 0].slice(0, 5));
  }

  /** The window whose class has this instance part. */
  async findByInstance(instance: string): Promise<number | null> {
    const wanted = `${instance}\0`;
    const search = async (window: number): Promise<number | null> => {
      const name = await this.getProperty(window, 'WM_CLASS').catch(() => null);
      if (name?.toString('latin1').startsWith(wanted)) return window;
      const tree = await this.request<{ children: number[] }>('QueryTree', window).catch(() => null);
      const found = await Promise.all((tree?.children ?? []).map(search));
      return found.find((each) => each !== null) ?? null;
    };
    return search(this.root);
  }

  async hasWindowManager(): Promise<boolean> {
    return (await this.getNumbers(this.root, '_NET_SUPPORTING_WM_CHECK')).length > 0;
  }

  /** All monitors, the first one first, in the server's own pixels. */
  async screens(): Promise<{ x: number; y: number; width: number; height: number }[]> {
    const xinerama = await this.request<XRequests>('require', 'xinerama');
    return new Promise((resolve, reject) => {
      xinerama.QueryScreens((error: Error | null, screens: []) => (error ? reject(error) : resolve(screens)));
    });
  }

  /** Changes of the window's place, visibility and properties, until the answer is called. */
  watch(window: number, onEvent: () => void): () => void {
    const { StructureNotify, PropertyChange } = x11.eventMask;
    this.client.ChangeWindowAttributes(window, { eventMask: StructureNotify! | PropertyChange! });
    const listener = (event: XEvent) => {
      if (event.wid === window) onEvent();
    };
    this.client.on('event', listener);
    return () => void this.client.off('event', listener);
  }

  close(): void {
    this.client.terminate();
  }
}
