import x11, { type XClient, type XDisplay, type XRequests } from 'x11';
import type { Unsubscribe } from '../platform';

export interface WindowProperty {
  type: number;
  format: number;
  data: Buffer;
}

export interface Geometry {
  xPos: number;
  yPos: number;
  width: number;
  height: number;
}

const longestProperty = 1 << 20;
const anyType = 0;
const replace = 0;
const wholePixels = 2;
const allPlanes = 0xffffffff;

/** Requests to the X server as promises. Windows may vanish at any time, which rejects. */
export class X11Connection {
  private constructor(
    private readonly client: XClient,
    readonly root: number,
  ) {}

  static open(): Promise<X11Connection> {
    return new Promise((resolve, reject) => {
      if (!process.env.DISPLAY) throw new Error('There is no X11 display');
      const client = x11.createClient({}, (error: Error | null, display: XDisplay) => {
        if (error) reject(error);
        else resolve(new X11Connection(display.client, display.screen[0]!.root));
      });
      // Requests without an answer fail here: nobody waits for them.
      client.on('error', () => undefined);
    });
  }

  request<T>(name: string, ...args: unknown[]): Promise<T> {
    return call(this.client, name, args);
  }

  /** Rejects where the server lacks the extension. */
  extension(name: string): Promise<XRequests> {
    return new Promise((resolve, reject) => {
      this.client.require(name, (error, extension) => (error ? reject(error) : resolve(extension)));
    });
  }

  newId(): number {
    return this.client.AllocID();
  }

  atom(name: string): Promise<number> {
    return this.request('InternAtom', false, name);
  }

  /** null when the window has no such property. */
  async property(window: number, name: string): Promise<WindowProperty | null> {
    const atom = await this.atom(name);
    const args = [0, window, atom, anyType, 0, longestProperty];
    const property = await this.request<WindowProperty>('GetProperty', ...args);
    return property.type === 0 ? null : property;
  }

  async setProperty(window: number, name: string, { type, format, data }: WindowProperty): Promise<void> {
    await this.request('ChangeProperty', replace, window, await this.atom(name), type, format, data);
  }

  geometry(drawable: number): Promise<Geometry> {
    return this.request('GetGeometry', drawable);
  }

  /** Rows of 4 bytes a pixel, blue first. */
  async image(drawable: number, { xPos, yPos, width, height }: Geometry): Promise<Buffer> {
    const args = [wholePixels, drawable, xPos, yPos, width, height, allPlanes];
    const { data } = await this.request<{ data: Buffer }>('GetImage', ...args);
    if (data.length !== width * height * 4) throw new Error('The display has an unknown pixel format');
    return data;
  }

  /** Events that were selected with ChangeWindowAttributes; `wid` is the window. Messages have a `message_type`. */
  onEvent(listener: (event: { name: string; wid: number; message_type?: number }) => void): Unsubscribe {
    this.client.on('event', listener);
    return () => void this.client.off('event', listener);
  }

  close(): void {
    this.client.terminate();
  }
}

export function call<T>(target: XRequests, name: string, args: unknown[]): Promise<T> {
  return new Promise((resolve, reject) => {
    target[name](...args, (error: Error | null | undefined, answer: T) => {
      if (error) reject(error);
      else resolve(answer);
      return true;
    });
  });
}
