import { setTimeout as delay } from 'node:timers/promises';
import { PNG } from 'pngjs';
import type { CaptureSource } from '../platform';
import type { PreparedCapture, SystemCapture } from './system-services';
import { call, type Geometry, type WindowProperty, X11Connection } from './x11-connection';

/** A covered window is drawn again once it is redirected; sooner its picture shows what covers it. */
const repaintTime = 100;
const iconSize = 32;
const viewable = 2;
const titleProperties = ['WM_NAME', '_NET_WM_NAME'];

interface Size {
  width: number;
  height: number;
}

interface Picture extends Size {
  /** Blue, green, red, alpha. */
  pixels: Buffer;
}

/** Screens and windows of an X11 display. */
export class X11Capture implements SystemCapture {
  async listSources({ thumbnail }: { thumbnail: Size | null }): Promise<CaptureSource[]> {
    // A connection of its own: closing it is what ends the redirection of the windows.
    const connection = await X11Connection.open();
    try {
      const screens = await listScreens(connection);
      const windows = await listWindows(connection);
      const pictures = thumbnail ? await windowPictures(connection, windows, thumbnail) : new Map();
      const sources: CaptureSource[] = [];
      for (const [index, screen] of screens.entries()) {
        const name = screens.length === 1 ? 'Весь экран' : `Экран ${index + 1}`;
        const picture = thumbnail ? await pictureOf(connection, connection.root, screen, thumbnail) : '';
        sources.push({ id: `screen:${index}`, name, thumbnail: picture, appIcon: null });
      }
      for (const window of windows) {
        const [name, appIcon] = await Promise.all([
          windowName(connection, window),
          windowIcon(connection, window),
        ]).catch(() => ['', null] as const);
        if (name)
          sources.push({ id: `window:${window}`, name, thumbnail: pictures.get(window) ?? '', appIcon });
      }
      return sources;
    } finally {
      connection.close();
    }
  }

  async prepare(sourceId: string, marker: string): Promise<PreparedCapture | null> {
    const [, kind, digits] = /^(screen|window):(\d+)$/.exec(sourceId) ?? [];
    if (!kind) return null;
    const connection = await X11Connection.open();
    const number = Number(digits);
    const prepared = await (kind === 'screen'
      ? prepareScreen(connection, number)
      : prepareWindow(connection, number, marker)
    ).catch(() => null);
    if (prepared?.kind !== 'window' && prepared?.kind !== 'frames') connection.close();
    return prepared;
  }
}

async function prepareScreen(connection: X11Connection, index: number): Promise<PreparedCapture | null> {
  const screen = (await listScreens(connection))[index];
  if (!screen) return null;
  // The page engine can only be led to the first one.
  if (index === 0) return { kind: 'screen', release: async () => undefined };
  return {
    kind: 'frames',
    grab: async () => ({
      width: screen.width,
      height: screen.height,
      pixels: await connection.image(connection.root, screen),
    }),
    release: async () => connection.close(),
  };
}

async function prepareWindow(
  connection: X11Connection,
  window: number,
  marker: string,
): Promise<PreparedCapture | null> {
  if (!(await listWindows(connection)).includes(window)) return null;
  const titles = new Map<string, WindowProperty>();
  const marked = Buffer.from(marker);
  const release = async () => {
    for (const [name, title] of titles) {
      // The window may have taken a new title meanwhile, or be gone.
      const current = await connection.property(window, name).catch(() => null);
      if (current?.data.equals(marked))
        await connection.setProperty(window, name, title).catch(() => undefined);
    }
    connection.close();
  };
  try {
    for (const name of titleProperties) {
      const title = await connection.property(window, name);
      if (!title && name !== 'WM_NAME') continue;
      const type = title?.type ?? (await connection.atom('STRING'));
      titles.set(name, title ?? { type, format: 8, data: Buffer.alloc(0) });
      await connection.setProperty(window, name, { type, format: 8, data: marked });
    }
  } catch {
    await release();
    return null;
  }
  return { kind: 'window', release };
}

async function listScreens(connection: X11Connection): Promise<Geometry[]> {
  const xinerama = await connection.extension('xinerama').catch(() => null);
  const screens = xinerama
    ? await call<{ x: number; y: number; width: number; height: number }[]>(xinerama, 'QueryScreens', [])
    : [];
  if (screens.length === 0) return [await connection.geometry(connection.root)];
  return screens.map(({ x, y, width, height }) => ({ xPos: x, yPos: y, width, height }));
}

/** The user's windows that are on the screen; minimised ones have no picture. */
async function listWindows(connection: X11Connection): Promise<number[]> {
  const list = await connection.property(connection.root, '_NET_CLIENT_LIST');
  const windows: number[] = [];
  for (const window of words(list?.data ?? Buffer.alloc(0))) {
    const attributes = await connection
      .request<{ mapState: number }>('GetWindowAttributes', window)
      .catch(() => null);
    if (attributes?.mapState === viewable) windows.push(window);
  }
  return windows;
}

async function windowPictures(
  connection: X11Connection,
  windows: readonly number[],
  size: Size,
): Promise<Map<number, string>> {
  const pictures = new Map<number, string>();
  const composite = await connection.extension('composite').catch(() => null);
  if (!composite) return pictures;
  for (const window of windows) composite.RedirectWindow(window, composite.Redirect.Automatic);
  await delay(repaintTime);
  for (const window of windows) {
    const pixmap = connection.newId();
    composite.NameWindowPixmap(window, pixmap);
    const geometry = await connection.geometry(pixmap).catch(() => null);
    if (!geometry) continue;
    pictures.set(window, await pictureOf(connection, pixmap, { ...geometry, xPos: 0, yPos: 0 }, size));
    connection.request('FreePixmap', pixmap).catch(() => undefined);
  }
  return pictures;
}

async function pictureOf(
  connection: X11Connection,
  drawable: number,
  area: Geometry,
  size: Size,
): Promise<string> {
  const pixels = await connection.image(drawable, area).catch(() => null);
  return pixels ? pngOf(shrink({ ...area, pixels }, size), false) : '';
}

async function windowName(connection: X11Connection, window: number): Promise<string> {
  for (const name of ['_NET_WM_NAME', 'WM_NAME']) {
    const property = await connection.property(window, name);
    if (!property) continue;
    const isLatin1 = property.type === (await connection.atom('STRING'));
    return property.data.toString(isLatin1 ? 'latin1' : 'utf8');
  }
  return '';
}

/** The property holds the icon in several sizes, each as width, height and its pixels. */
async function windowIcon(connection: X11Connection, window: number): Promise<string | null> {
  const data = (await connection.property(window, '_NET_WM_ICON'))?.data;
  if (!data) return null;
  let best: Picture | null = null;
  for (let offset = 0; offset + 8 <= data.length; ) {
    const width = data.readUInt32LE(offset);
    const height = data.readUInt32LE(offset + 4);
    const end = offset + 8 + width * height * 4;
    if (width === 0 || height === 0 || end > data.length) break;
    const isBetter =
      !best || (best.width < iconSize ? width > best.width : width >= iconSize && width < best.width);
    if (isBetter) best = { width, height, pixels: data.subarray(offset + 8, end) };
    offset = end;
  }
  return best && pngOf(shrink(best, { width: iconSize, height: iconSize }), true);
}

function words(data: Buffer): number[] {
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}

/** Fits the picture into the size, each new pixel being the mean of those it covers. */
export function shrink(picture: Picture, size: Size): Picture {
  const scale = Math.min(1, size.width / picture.width, size.height / picture.height);
  if (scale === 1) return picture;
  const width = Math.max(1, Math.round(picture.width * scale));
  const height = Math.max(1, Math.round(picture.height * scale));
  const pixels = Buffer.alloc(width * height * 4);
  for (let y = 0; y < height; y++) {
    const top = Math.floor((y * picture.height) / height);
    const bottom = Math.max(top + 1, Math.floor(((y + 1) * picture.height) / height));
    for (let x = 0; x < width; x++) {
      const left = Math.floor((x * picture.width) / width);
      const right = Math.max(left + 1, Math.floor(((x + 1) * picture.width) / width));
      const sums = [0, 0, 0, 0];
      for (let row = top; row < bottom; row++)
        for (let column = left; column < right; column++) {
          const from = (row * picture.width + column) * 4;
          for (let channel = 0; channel < 4; channel++) sums[channel]! += picture.pixels[from + channel]!;
        }
      const covered = (bottom - top) * (right - left);
      for (let channel = 0; channel < 4; channel++)
        pixels[(y * width + x) * 4 + channel] = Math.round(sums[channel]! / covered);
    }
  }
  return { width, height, pixels };
}

function pngOf({ width, height, pixels }: Picture, hasAlpha: boolean): string {
  const png = new PNG({ width, height });
  for (let offset = 0; offset < pixels.length; offset += 4) {
    png.data[offset] = pixels[offset + 2]!;
    png.data[offset + 1] = pixels[offset + 1]!;
    png.data[offset + 2] = pixels[offset]!;
    png.data[offset + 3] = hasAlpha ? pixels[offset + 3]! : 255;
  }
  return `data:image/png;base64,${PNG.sync.write(png).toString('base64')}`;
}
