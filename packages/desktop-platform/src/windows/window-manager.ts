import type { MessageRouter } from '../bridge/message-router';
import { BLANK_PATH, PAGE_ORIGIN, type PageServer } from '../bridge/page-server';
import type { BrowserProcess } from '../engine/browser-process';
import type { DevTools, ProtocolFields } from '../engine/devtools';
import type { PlatformWindow, PlatformWindows, Rectangle, WindowOptions } from '../platform';
import { BrowserWindow, type EngineTarget, type WindowHost } from './browser-window';
import { PULSE_MS } from './page-pulse';
import { overlap } from './rectangles';
import { WindowManagerLink } from './window-manager-link';
import { EngineSurface, type SurfaceParts, type WindowSurface } from './window-surface';
import { X11Surface } from './x11-surface';

/** An engine that opens no window in this time never will. */
const OPEN_TIMEOUT_MS = 20_000;

const PAGE_EVENTS = ['Page.loadEventFired', 'Page.javascriptDialogOpening', 'Runtime.bindingCalled'];

const HEADLESS_DISPLAY: Rectangle = { x: 0, y: 0, width: 1920, height: 1080 };

/** Opens windows, tells them what the engine reports, and closes every page that nobody here asked for. */
export class WindowManager implements PlatformWindows {
  readonly pageOrigin = PAGE_ORIGIN;
  #windows = new Set<BrowserWindow>();
  #nextId = 1;
  #engine: { browser: BrowserProcess; server: PageServer } | null = null;
  #expected: { url: string; resolve: (target: EngineTarget) => void } | null = null;
  #openings: Promise<unknown> = Promise.resolve();
  #x: WindowManagerLink | null = null;
  #pulse: NodeJS.Timeout | undefined;

  constructor(
    private readonly router: MessageRouter,
    private readonly headless: boolean,
    private readonly onAllClosed: () => void,
  ) {}

  /** Must be called before the engine's first page exists. */
  async attach(browser: BrowserProcess, server: PageServer): Promise<void> {
    this.#engine = { browser, server };
    if (!this.headless && process.platform === 'linux') this.#x = await WindowManagerLink.open();
    const { devTools } = browser;
    devTools.on('Target.attachedToTarget', (fields) => this.#onAttached(devTools, fields));
    devTools.on('Target.targetDestroyed', ({ targetId }) => this.#byTarget(targetId)?.onTargetGone());
    devTools.on('Target.targetCrashed', ({ targetId }) => this.#byTarget(targetId)?.onCrashed());
    for (const method of PAGE_EVENTS) {
      devTools.on(method, (fields, session) => this.#bySession(session)?.onEngineEvent(method, fields));
    }
    this.#pulse = setInterval(() => {
      for (const window of this.#windows) window.checkPulse();
    }, PULSE_MS);
    await devTools.send('Target.setDiscoverTargets', { discover: true });
    await devTools.send('Target.setAutoAttach', {
      autoAttach: true,
      flatten: true,
      waitForDebuggerOnStart: true,
    });
  }

  create(options: WindowOptions): PlatformWindow {
    return this.#create(options, null);
  }

  /** A window that counts for nothing but itself: it is no window of the application to list or to wait for. */
  createDialog(options: WindowOptions, parent: PlatformWindow | undefined): PlatformWindow {
    return this.#create(options, { parent: parent as BrowserWindow | undefined });
  }

  #create(options: WindowOptions, dialog: BrowserWindow['dialog']): PlatformWindow {
    if (!this.#engine) throw new Error('Windows can be opened once the platform has started.');
    const { browser, server } = this.#engine;
    const host: WindowHost = {
      devTools: browser.devTools,
      hasPage: (file) => server.hasPage(file),
      openTarget: (path) => this.#openTarget(browser, `${PAGE_ORIGIN}${path}`),
      createSurface: (parts) => this.#createSurface(parts),
      forget: (window) => {
        server.removeLine(window.line);
        this.#windows.delete(window);
        if (!dialog) queueMicrotask(() => this.all().length === 0 && this.onAllClosed());
      },
    };
    const window = new BrowserWindow(this.#nextId++, options, host, dialog, (own) => this.router.peerOf(own));
    this.#windows.add(window);
    server.addLine(window.line);
    return window;
  }

  all(): PlatformWindow[] {
    return [...this.#windows].filter((window) => !window.dialog);
  }

  closeAll(): void {
    for (const window of this.#windows) window.close();
  }

  async displayBounds(near: Rectangle): Promise<Rectangle> {
    const screens = (await this.#x?.screens()) ?? [HEADLESS_DISPLAY];
    const scale = this.#x ? await this.#screenScale() : 1;
    const displays = screens.map(({ x, y, width, height }) => ({
      x: Math.round(x / scale),
      y: Math.round(y / scale),
      width: Math.round(width / scale),
      height: Math.round(height / scale),
    }));
    displays.sort((one, other) => overlap(other, near) - overlap(one, near));
    return displays[0]!;
  }

  /** The X server counts device pixels, everything else here counts those of pages. */
  async #screenScale(): Promise<number> {
    const [window] = this.#windows;
    return Number((await window?.evaluate('devicePixelRatio').catch(() => 1)) ?? 1);
  }

  detach(): void {
    clearInterval(this.#pulse);
    this.#x?.close();
    this.#x = null;
  }

  /** The cache is shared, but only a page can empty it. */
  async clearHttpCache(): Promise<void> {
    const [window] = this.#windows;
    await window?.clearHttpCache();
  }

  /** False when no page has the keyboard: the engine lets only such a page write. */
  async writeClipboard(text: string): Promise<boolean> {
    const focused = [...this.#windows].find((window) => window.isFocused);
    if (!focused) return false;
    const script = `navigator.clipboard.writeText(${JSON.stringify(text)})`;
    return focused.evaluate(script).then(
      () => true,
      () => false,
    );
  }

  /** Colour of a window's blank page; undefined for windows that do not exist. */
  backgroundOf(name: string): string | undefined {
    return [...this.#windows].find((window) => window.blankName === name)?.backgroundColor;
  }

  /** Whether the frame may load this page of ours. */
  onPageRequested(frameId: string, url: URL): boolean {
    return this.#byTarget(frameId)?.onPageRequested(url) ?? true;
  }

  /** One after another, so that the next new page is the one that was asked for. */
  #openTarget(browser: BrowserProcess, url: string): Promise<EngineTarget> {
    const opening = this.#openings.then(async () => {
      let timer: NodeJS.Timeout | undefined;
      const attached = new Promise<EngineTarget>((resolve, reject) => {
        this.#expected = { url, resolve };
        timer = setTimeout(() => reject(new Error('The page engine opened no window.')), OPEN_TIMEOUT_MS);
      });
      attached.catch(() => {});
      try {
        if (this.headless) await browser.devTools.send('Target.createTarget', { url, newWindow: true });
        else await browser.openWindow(url);
        return await attached;
      } finally {
        clearTimeout(timer);
        this.#expected = null;
      }
    });
    this.#openings = opening.catch(() => {});
    return opening;
  }

  #onAttached(devTools: DevTools, { sessionId, targetInfo }: ProtocolFields): void {
    const { targetId, type, openerId, url } = targetInfo;
    // The page of a window that was given up may come while the next one is awaited.
    const isLate = url !== this.#expected?.url && url.startsWith(`${PAGE_ORIGIN}${BLANK_PATH}`);
    if (type === 'page' && !openerId && this.#expected && !isLate) {
      this.#expected.resolve({ targetId, sessionId });
      this.#expected = null;
      return;
    }
    devTools.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => {});
    if (type === 'page' && !url.startsWith('devtools://')) {
      devTools.send('Target.closeTarget', { targetId }).catch(() => {});
    }
  }

  async #createSurface(parts: SurfaceParts): Promise<WindowSurface> {
    if (this.#x) return X11Surface.create(this.#x, parts);
    return EngineSurface.create(parts);
  }

  #byTarget(targetId: string): BrowserWindow | undefined {
    return [...this.#windows].find((window) => window.targetId === targetId);
  }

  #bySession(session: string | undefined): BrowserWindow | undefined {
    return [...this.#windows].find((window) => window.sessionId === session);
  }
}
