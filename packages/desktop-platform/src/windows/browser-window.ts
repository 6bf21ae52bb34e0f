import { randomBytes } from 'node:crypto';
import { bridgeSource, windowFrameSource } from '../bridge/page-scripts';
import { BLANK_PATH, type BridgePeer, PAGE_HOST, PAGE_ORIGIN, PageLine } from '../bridge/page-server';
import { cancellableEvent, Emitter } from '../emitter';
import type { DevTools, ProtocolFields } from '../engine/devtools';
import type {
  EditCommand,
  PlatformWindow,
  Rectangle,
  Unsubscribe,
  WindowEvents,
  WindowOptions,
} from '../platform';
import type { FrameMessage } from './frame-messages';
import { PagePulse } from './page-pulse';
import { moveByEdge } from './rectangles';
import type { SurfaceParts, SurfaceState, WindowSurface } from './window-surface';

const FRAME_WORLD = 'nadri-window-frame';
const FRAME_BINDING = 'nadriWindowFrame';

const MEMORY_KEPT_MS = 60_000;

/** The engine's names of failed loads, and the numbers that other programs know them by. */
const LOAD_ERRORS: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
};

/** The engine's end of an opened window. */
export interface EngineTarget {
  targetId: string;
  sessionId: string;
}

/** What a window needs of the rest of the platform. */
export interface WindowHost {
  readonly devTools: DevTools;
  hasPage(file: string): Promise<boolean>;
  /** Opens the blank page in a new window. It may have loaded already. */
  openTarget(path: string): Promise<EngineTarget>;
  createSurface(parts: SurfaceParts): Promise<WindowSurface>;
  /** The window is gone permanently. */
  forget(window: BrowserWindow): void;
}

export class BrowserWindow implements PlatformWindow {
  readonly line: PageLine;
  /**
   * Name of the blank page. The engine makes the window's class of it, by which the window is found on a screen that
   * it may share with other installations.
   */
  readonly blankName = randomBytes(8).toString('hex');
  readonly audio = {
    // The engine neither mutes a single page nor tells of it.
    isMuted: async () => false,
    setMuted: async (muted: boolean) => {
      if (muted) throw new Error('Muting a window is not supported on this system.');
    },
  };
  #events = new Emitter<WindowEvents>();
  #destroyed = false;
  #visible: boolean;
  #focused = false;
  #state: SurfaceState;
  #grabbed: { edge: string | null; bounds: Rectangle } | null = null;
  #target: EngineTarget | null = null;
  #surface: WindowSurface | null = null;
  /** Steps on the window, one after another, the first of which opens it. */
  #steps: Promise<void>;
  #title: string | undefined;
  #shownState = 'normal';
  #loadsOwnPage = false;
  #pagePath = '';
  /** The next question before unloading is about a load that the host asked for. */
  #reloading = false;
  #loadEnded: (() => void)[] = [];
  /** A debugger may hold the page for as long as it likes. */
  #isInspected = false;
  #hiddenSince: number | undefined;
  readonly #pulse = new PagePulse(
    () => this.#command('Runtime.evaluate', { expression: '0' }),
    () => {
      console.error('A page does not answer any more; its process is ended.');
      // Reaches the process past the page's own thread; "crashed" follows.
      this.#command('Page.crash').catch(() => {});
    },
  );
  #declareGone = () => {};
  #gone = new Promise<void>((resolve) => {
    this.#declareGone = resolve;
  });

  constructor(
    readonly id: number,
    private readonly options: WindowOptions,
    private readonly host: WindowHost,
    /** Set for dialogs: the window that they belong to, if any. */
    readonly dialog: { parent: BrowserWindow | undefined } | null,
    peerOf: (window: PlatformWindow) => BridgePeer,
  ) {
    this.line = new PageLine(peerOf(this));
    this.#visible = options.show;
    this.#title = options.title;
    const { width, height, x = 0, y = 0 } = options;
    this.#state = { minimized: false, maximized: false, fullScreen: false, bounds: { x, y, width, height } };
    this.#steps = this.#open();
    this.#steps.catch((error) => {
      console.error('The window did not open:', error);
      this.#end();
      this.#closeTarget().catch(() => {});
    });
  }

  get isDestroyed(): boolean {
    return this.#destroyed;
  }
  get isVisible(): boolean {
    return this.#visible && !this.#destroyed;
  }
  get isFocused(): boolean {
    return this.#focused && this.isVisible;
  }
  get isMinimized(): boolean {
    return this.#state.minimized;
  }
  get isFullScreen(): boolean {
    return this.#state.fullScreen;
  }
  get bounds(): Rectangle {
    return { ...this.#state.bounds };
  }
  get backgroundColor(): string {
    return this.options.backgroundColor;
  }
  get surface(): WindowSurface | null {
    return this.#surface;
  }
  get sessionId(): string | undefined {
    return this.#target?.sessionId;
  }
  get targetId(): string | undefined {
    return this.#target?.targetId;
  }

  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe {
    return this.#events.on(event, listener);
  }

  /** Settles when the page has loaded or failed to; "load-fail" tells which. */
  async loadPage(file: string, query: Record<string, string> = {}): Promise<void> {
    const url = new URL(file, `${PAGE_ORIGIN}/`);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    if (!(await this.host.hasPage(file))) return this.#failLoad('ERR_FILE_NOT_FOUND');
    await this.#load('Page.navigate', { url: url.href }, url.pathname);
  }

  reload(): Promise<void> {
    return this.#load('Page.reload');
  }

  show(): void {
    const wasVisible = this.#visible;
    this.#visible = true;
    this.#do(async (surface) => {
      await surface.show();
      if (!wasVisible) this.#events.emit('show');
    });
  }

  hide(): void {
    this.#visible = false;
    this.#do((surface) => surface.hide());
  }

  focus(): void {
    this.#do((surface) => surface.focus());
  }

  raise(): void {
    this.focus();
  }

  minimize(): void {
    this.#do((surface) => surface.minimize());
  }

  restore(): void {
    this.#do((surface) => surface.restore());
  }

  setBounds(bounds: Partial<Rectangle>): void {
    this.#do((surface) => surface.setBounds(this.#limit({ ...this.#state.bounds, ...bounds })));
  }

  setFullScreen(on: boolean): void {
    this.#do((surface) => surface.setFullScreen(on));
  }

  setTitle(title: string): void {
    this.#title = title;
    this.#do(() => this.#applyTitle());
  }

  close(): void {
    if (this.#destroyed) return;
    const wasOpen = this.#steps;
    this.#end();
    wasOpen.then(() => this.#closeTarget()).catch(() => {});
  }

  destroy(): void {
    this.close();
  }

  send(channel: string, ...args: unknown[]): void {
    if (!this.#destroyed) this.line.sendEvent(channel, args);
  }

  async editCommand(command: EditCommand): Promise<void> {
    await this.#command('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
    await this.#command('Input.dispatchKeyEvent', { type: 'keyUp' });
  }

  openDeveloperTools(): void {
    this.#isInspected = true;
    this.#do(async () => {
      await this.host.devTools.send('Target.openDevTools', { targetId: this.#target?.targetId });
    });
  }

  async clearHttpCache(): Promise<void> {
    await this.#command('Network.clearBrowserCache');
  }

  /** Runs a script in the page with the rights of a user's click. */
  async evaluate(expression: string): Promise<unknown> {
    const answer = await this.#command('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      userGesture: true,
      returnByValue: true,
    });
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
    return answer.result?.value;
  }

  /**
   * To be called at regular intervals. A stuck page has neither a title bar nor an answer to the window manager, so
   * its user could not even close the window.
   */
  checkPulse(): void {
    if (this.isVisible && this.#loadsOwnPage && !this.#isInspected) this.#pulse.beat();
    else this.#pulse.reset();
    this.#relieveMemory();
  }

  /** Decoded pictures of a page that nobody sees can hold hundreds of megabytes. */
  #relieveMemory(): void {
    if (this.isVisible && !this.isMinimized) {
      this.#hiddenSince = undefined;
      return;
    }
    this.#hiddenSince ??= performance.now();
    if (performance.now() - this.#hiddenSince < MEMORY_KEPT_MS) return;
    // Once for each time it is hidden.
    this.#hiddenSince = Number.POSITIVE_INFINITY;
    this.#command('Memory.simulatePressureNotification', { level: 'critical' }).catch(() => {});
  }

  // What the engine reports.

  /** The window never leaves its own page: false refuses another. */
  onPageRequested(url: URL): boolean {
    if (!this.#loadsOwnPage) return true;
    if (url.pathname !== this.#pagePath) return false;
    this.line.expectPage();
    this.#pulse.reset();
    this.#events.emit('load-start');
    return true;
  }

  onCrashed(): void {
    this.#events.emit('crashed');
    this.#settleLoad();
  }

  onTargetGone(): void {
    this.#target = null;
    this.#end();
  }

  onEngineEvent(method: string, fields: ProtocolFields): void {
    if (method === 'Page.loadEventFired') this.#onLoaded();
    else if (method === 'Page.javascriptDialogOpening') this.#onDialog(fields.type);
    else if (method === 'Runtime.bindingCalled' && fields.name === FRAME_BINDING) {
      this.#onFrameMessage(JSON.parse(fields.payload));
    }
  }

  async #open(): Promise<void> {
    const target = await this.host.openTarget(`${BLANK_PATH}${this.blankName}`);
    this.#target = target;
    const { titleBar, refuseFileDrops = false, bridgeScript } = this.options;
    const send = (method: string, params?: ProtocolFields) =>
      this.host.devTools.send(method, params, target.sessionId);
    const blankLoaded = new Promise<void>((resolve) => this.#loadEnded.push(resolve));
    await Promise.all([
      send('Page.enable'),
      send('Runtime.enable'),
      send('Runtime.addBinding', { name: FRAME_BINDING, executionContextName: FRAME_WORLD }),
      send('Page.addScriptToEvaluateOnNewDocument', {
        source: windowFrameSource({
          bindingName: FRAME_BINDING,
          captionButtons: titleBar === 'overlay',
          resizable: titleBar !== 'system',
          refuseFileDrops,
        }),
        worldName: FRAME_WORLD,
      }),
      send('Page.addScriptToEvaluateOnNewDocument', { source: bridgeSource(this.line.token, bridgeScript) }),
      send('Runtime.runIfWaitingForDebugger'),
    ]);
    // The engine does not hold the blank page back: it may have loaded before anybody could hear of it.
    const expression = `document.readyState === 'complete' && location.href !== 'about:blank'`;
    // Fails when the page begins to load at this very moment; the engine tells its end then.
    const state = await send('Runtime.evaluate', { expression }).catch(() => null);
    if (state?.result.value) this.#settleLoad();
    const { windowId } = await this.host.devTools.send('Browser.getWindowForTarget', {
      targetId: target.targetId,
    });
    this.#surface = await this.host.createSurface({
      devTools: this.host.devTools,
      sessionId: target.sessionId,
      windowId,
      instance: `${PAGE_HOST}__${BLANK_PATH.slice(1).replaceAll('/', '_')}${this.blankName}`,
      options: this.options,
      state: this.#state,
      parent: this.dialog?.parent?.surface ?? null,
      onChange: () => this.#onSurface(),
    });
    await blankLoaded;
    if (this.options.show) this.#events.emit('show');
  }

  /** Runs a step when all earlier ones are done; a closed window does nothing. */
  #do(step: (surface: WindowSurface) => Promise<void>): void {
    this.#steps = this.#steps
      .then(() => (this.#destroyed || !this.#surface ? undefined : step(this.#surface)))
      .catch((error) => {
        if (!this.#destroyed) console.error('The window did not follow:', error);
      });
  }

  async #load(method: string, params: ProtocolFields = {}, pagePath?: string): Promise<void> {
    const loaded = new Promise<void>((resolve) => {
      this.#do(async () => {
        this.#loadsOwnPage = true;
        if (pagePath) this.#pagePath = pagePath;
        this.#reloading = true;
        this.#loadEnded.push(resolve);
        const { errorText } = await this.#command(method, params);
        if (errorText) this.#failLoad(errorText.replace('net::', ''));
      });
    });
    await Promise.race([loaded, this.#gone]);
  }

  #failLoad(description: string): void {
    this.#reloading = false;
    this.#events.emit('load-fail', LOAD_ERRORS[description] ?? -2, description);
    this.#settleLoad();
  }

  #settleLoad(): void {
    for (const settle of this.#loadEnded.splice(0)) settle();
  }

  #onLoaded(): void {
    if (!this.#loadsOwnPage) {
      this.#settleLoad();
      return;
    }
    this.#reloading = false;
    // Without a user's action the engine would close the window without asking.
    this.#command('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    // Going back would leave the page for the blank one.
    this.#command('Page.resetNavigationHistory').catch(() => {});
    this.#applyTitle().catch(() => {});
    this.#shownState = 'normal';
    this.#showStateInPage().catch(() => {});
    this.#events.emit('load-finish');
    this.#settleLoad();
  }

  #onDialog(type: string): void {
    const answer = (accept: boolean) =>
      this.#command('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    if (type !== 'beforeunload') return void answer(false);
    if (this.#reloading) return void answer(true);
    answer(this.#mayClose());
  }

  #mayClose(): boolean {
    const event = cancellableEvent();
    this.#events.emit('close', event);
    return !event.defaultPrevented;
  }

  #onFrameMessage(message: FrameMessage): void {
    const surface = this.#surface;
    if (!surface || this.#destroyed) return;
    if (message.type === 'focus') {
      const gained = message.focused && !this.#focused;
      this.#focused = message.focused;
      if (gained) this.#events.emit('focus');
    } else if (message.type === 'close') {
      if (this.#mayClose()) this.close();
    } else if (message.type === 'minimize') {
      this.minimize();
    } else if (message.type === 'toggle-maximize') {
      this.#do((own) => own.setMaximized(!this.#state.maximized));
    } else if (message.type === 'grab') {
      this.#grab(message.edge, message.x);
    } else {
      // The grab before it may still wait for its turn.
      this.#do(async () => this.#drag(surface, message.dx, message.dy));
    }
  }

  #drag(surface: WindowSurface, dx: number, dy: number): void {
    if (!this.#grabbed) return;
    const { edge, bounds } = this.#grabbed;
    const { minWidth = 1, minHeight = 1 } = this.options;
    const moved = moveByEdge(bounds, edge, dx, dy, { width: minWidth, height: minHeight });
    surface.setBounds(moved).catch(() => {});
  }

  #grab(edge: string | null, x: number): void {
    this.#grabbed = null;
    // After the steps before it: while the window grows to the whole screen, its state tells half of that.
    this.#do(async (surface) => {
      if (this.#state.fullScreen) return;
      if (!this.#state.maximized) {
        this.#grabbed = { edge, bounds: this.bounds };
        return;
      }
      // A maximised window comes off the screen's edges and stays at the pointer. The engine tells no more of that
      // pointer's way, so moving on takes another grab.
      const { y: top } = this.#state.bounds;
      await surface.setMaximized(false);
      const { width, height } = this.#state.bounds;
      await surface.setBounds({ x: Math.round(x - width / 2), y: top, width, height });
    });
  }

  #onSurface(): void {
    if (this.#state.minimized) this.#focused = false;
    this.#showStateInPage().catch(() => {});
  }

  /** The frame inside the page looks different in a full screen. */
  async #showStateInPage(): Promise<void> {
    const { fullScreen, maximized } = this.#state;
    const state = fullScreen ? 'full-screen' : maximized ? 'maximized' : 'normal';
    if (state === this.#shownState) return;
    this.#shownState = state;
    await this.#command('Runtime.evaluate', {
      expression: `document.documentElement.dataset.windowState = '${state}'`,
    });
  }

  #limit(bounds: Rectangle): Rectangle {
    const { minWidth = 1, minHeight = 1 } = this.options;
    return {
      ...bounds,
      width: Math.max(bounds.width, minWidth),
      height: Math.max(bounds.height, minHeight),
    };
  }

  async #applyTitle(): Promise<void> {
    if (this.#title === undefined) return;
    await this.#command('Runtime.evaluate', {
      expression: `document.title = ${JSON.stringify(this.#title)}`,
    });
  }

  #command(method: string, params: ProtocolFields = {}): Promise<ProtocolFields> {
    if (!this.#target) return Promise.reject(new Error('The window is closed.'));
    return this.host.devTools.send(method, params, this.#target.sessionId);
  }

  async #closeTarget(): Promise<void> {
    const target = this.#target;
    this.#target = null;
    if (target) await this.host.devTools.send('Target.closeTarget', { targetId: target.targetId });
  }

  #end(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#surface?.dispose();
    this.#declareGone();
    this.host.forget(this);
    queueMicrotask(() => this.#events.emit('closed'));
  }
}
