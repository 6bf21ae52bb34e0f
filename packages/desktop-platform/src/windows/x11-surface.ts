import { setTimeout as sleep } from 'node:timers/promises';
import type { Rectangle, Unsubscribe } from '../platform';
import { moveInto } from './rectangles';
import type { WindowManagerLink } from './window-manager-link';
import type { SurfaceParts, WindowSurface } from './window-surface';

/** How long the window manager may take to follow a request. */
const SETTLE_MS = 2000;
/** A new window that is given up closes, so a busy machine gets more time to show it. */
const APPEAR_MS = 15_000;

/** After this time the engine knows its window's new place. */
const SETTLED_MS = 150;

const ADD = 1;
const REMOVE = 0;
/** The request comes from an application, not from a pager. */
const FROM_APPLICATION = 1;
const STATE_NORMAL = 1;
const STATE_ICONIC = 3;
const MIN_SIZE_FLAG = 16;

/** A window under an X11 window manager. Places and sizes go through the engine, which knows the screen's scale. */
export class X11Surface implements WindowSurface {
  #unwatch: Unsubscribe = () => {};
  #hidden = false;
  /** The window is back from the task list, where it may have been too briefly to be seen there. */
  #isBack = false;
  #reading = false;
  #readAgain = false;
  #late: NodeJS.Timeout | undefined;
  /** Settles when the engine knows that a full screen is back from the task list. */
  #back: Promise<void> = Promise.resolve();

  private constructor(
    private readonly manager: WindowManagerLink,
    private readonly window: number,
    private readonly parts: SurfaceParts,
    /** Without a window manager nobody writes down what state a window is in. */
    private readonly isManaged: boolean,
  ) {}

  static async create(manager: WindowManagerLink, parts: SurfaceParts): Promise<X11Surface> {
    const window = await waitFor(() => manager.findByInstance(parts.instance), APPEAR_MS);
    const surface = new X11Surface(manager, window, parts, await manager.isRunning());
    surface.#unwatch = await manager.watch(window, (change) => {
      if (change === 'MapNotify' && !surface.#hidden) surface.#isBack = true;
      void surface.#read();
    });
    await surface.#prepare();
    return surface;
  }

  async show(): Promise<void> {
    if (this.#hidden) {
      // The engine takes its page for visible only when no state is left.
      await this.#setStates([]);
      await this.manager.map(this.window);
      await this.#waitForState(STATE_NORMAL);
      this.#hidden = false;
      const { fullScreen, maximized } = this.parts.state;
      if (maximized) await this.setMaximized(true);
      if (fullScreen) await this.setFullScreen(true);
    }
    await this.focus();
  }

  async hide(): Promise<void> {
    if (this.#hidden) return;
    await this.#back;
    // What was read last may be from before a full screen, and nothing is read while the window is hidden.
    const [states, fullScreen, maximized] = await this.#readStates();
    this.#hidden = true;
    this.parts.state.fullScreen = states.includes(fullScreen);
    this.parts.state.maximized = states.includes(maximized);
    await this.manager.withdraw(this.window);
    await this.#waitForState(0);
    await this.#tellEngineHidden();
  }

  /** The engine takes a page for hidden when its window's state becomes so. */
  async #tellEngineHidden(): Promise<void> {
    await this.#setStates([]);
    await this.#setStates(['_NET_WM_STATE_HIDDEN']);
  }

  async focus(): Promise<void> {
    if (this.#hidden) return;
    const bringToFront = () => this.parts.devTools.send('Page.bringToFront', {}, this.parts.sessionId);
    const timeLimit = this.isManaged ? SETTLE_MS : 0;
    // The engine passes it on only later, which would bring back a window that is minimised next.
    await this.manager.untilTold(this.window, '_NET_ACTIVE_WINDOW', bringToFront, timeLimit);
    await this.manager.tell(this.window, '_NET_ACTIVE_WINDOW', [FROM_APPLICATION]);
  }

  async minimize(): Promise<void> {
    await this.manager.tell(this.window, 'WM_CHANGE_STATE', [STATE_ICONIC]);
  }

  async restore(): Promise<void> {
    if (!this.parts.state.minimized || this.#hidden) return;
    await this.manager.map(this.window);
    await this.#waitForState(STATE_NORMAL);
  }

  async setMaximized(on: boolean): Promise<void> {
    await this.#ask(on, '_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MAXIMIZED_HORZ');
    // A place that is set any sooner is overwritten by the window manager's own.
    if (!this.#hidden) await this.#waitUntilListed('_NET_WM_STATE_MAXIMIZED_VERT', on);
    await sleep(SETTLED_MS);
    await this.#readOnce();
  }

  /** Not through the engine, which would show its hint about leaving with Escape. */
  async setFullScreen(on: boolean): Promise<void> {
    await this.#back;
    this.parts.state.fullScreen = on;
    if (this.#hidden) return;
    await this.#ask(on, '_NET_WM_STATE_FULLSCREEN');
    // Hidden any sooner, the window would come back as it was before.
    await this.#waitUntilListed('_NET_WM_STATE_FULLSCREEN', on);
    this.parts.state.fullScreen = on;
  }

  async setBounds({ x, y, width, height }: Rectangle): Promise<void> {
    await this.#setWindowBounds({ left: x, top: y, width, height });
  }

  dispose(): void {
    clearTimeout(this.#late);
    this.#unwatch();
  }

  async #prepare(): Promise<void> {
    const { options, state, parent } = this.parts;
    // Hidden any sooner, the window would appear after all.
    await this.#waitForState(STATE_NORMAL, APPEAR_MS);
    if (!options.show) await this.hide();
    if (options.titleBar !== 'system') {
      // Later than the window's first appearance: the engine writes its own wish until then.
      await this.manager.setNumbers(this.window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [2, 0, 0, 0, 0]);
    }
    if (parent instanceof X11Surface) {
      await this.manager.setNumbers(this.window, 'WM_TRANSIENT_FOR', 'WINDOW', [parent.window]);
    }
    await this.#setSmallestSize();
    const bounds = await this.#firstBounds();
    await this.setBounds(bounds);
    if (options.fullScreen) await this.setFullScreen(true);
    state.bounds = bounds;
    await this.#read();
  }

  /** Where nobody chose a place, the whole window lies on the screen, smaller than wanted if need be. */
  async #firstBounds(): Promise<Rectangle> {
    const { options, devTools, windowId } = this.parts;
    const { bounds } = await devTools.send('Browser.getWindowBounds', { windowId });
    const { x = bounds.left, y = bounds.top, width, height } = options;
    const wanted = { x, y, width, height };
    if (options.x !== undefined || options.y !== undefined) return wanted;
    const [left, top, availableWidth, availableHeight] = JSON.parse(
      await this.#evaluate(
        'JSON.stringify([screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight])',
      ),
    );
    return moveInto(wanted, { x: left, y: top, width: availableWidth, height: availableHeight });
  }

  async #setSmallestSize(): Promise<void> {
    const { minWidth, minHeight } = this.parts.options;
    if (minWidth === undefined && minHeight === undefined) return;
    const scale = await this.#evaluate('devicePixelRatio');
    const hints = await this.manager.getNumbers(this.window, 'WM_NORMAL_HINTS');
    const fields = Array.from({ length: 18 }, (_, index) => hints[index] ?? 0);
    fields[0] = fields[0]! | MIN_SIZE_FLAG;
    fields[5] = Math.round((minWidth ?? 1) * scale);
    fields[6] = Math.round((minHeight ?? 1) * scale);
    await this.manager.setNumbers(this.window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', fields);
  }

  async #ask(on: boolean, first: string, second?: string): Promise<void> {
    const states = [await this.manager.atom(first), second ? await this.manager.atom(second) : 0];
    await this.manager.tell(this.window, '_NET_WM_STATE', [on ? ADD : REMOVE, ...states, FROM_APPLICATION]);
  }

  async #setStates(names: string[]): Promise<void> {
    const atoms = await Promise.all(names.map((name) => this.manager.atom(name)));
    await this.manager.setNumbers(this.window, '_NET_WM_STATE', 'ATOM', atoms);
  }

  async #waitForState(wanted: number, timeLimit = SETTLE_MS): Promise<void> {
    if (!this.isManaged) return;
    await waitFor(async () => {
      const [state = 0] = await this.manager.getNumbers(this.window, 'WM_STATE');
      return state === wanted ? true : null;
    }, timeLimit);
  }

  async #waitUntilListed(name: string, wanted: boolean): Promise<void> {
    if (!this.isManaged) return;
    const atom = await this.manager.atom(name);
    await waitFor(async () => {
      const states = await this.manager.getNumbers(this.window, '_NET_WM_STATE');
      return states.includes(atom) === wanted ? true : null;
    }, SETTLE_MS);
  }

  async #setWindowBounds(bounds: Record<string, number>): Promise<void> {
    await this.parts.devTools.send('Browser.setWindowBounds', { windowId: this.parts.windowId, bounds });
    if (this.#hidden) await this.#keepEngineHidden();
  }

  /** Placing a window makes the engine take it for visible again, sooner or later. */
  async #keepEngineHidden(): Promise<void> {
    const deadline = Date.now() + SETTLE_MS;
    do {
      await this.#tellEngineHidden();
      await sleep(SETTLED_MS);
    } while ((await this.#isPageVisible()) && Date.now() < deadline);
  }

  async #isPageVisible(): Promise<boolean> {
    return (await this.#evaluate('document.visibilityState')) === 'visible';
  }

  async #evaluate(expression: string) {
    const { devTools, sessionId } = this.parts;
    const { result } = await devTools.send('Runtime.evaluate', { expression }, sessionId);
    return result.value;
  }

  /** Follows what the user and the window manager did; one reading at a time, and one more after a change. */
  async #read(): Promise<void> {
    this.#readAgain = true;
    if (this.#reading) return;
    this.#reading = true;
    while (this.#readAgain) {
      this.#readAgain = false;
      // A closing window answers no more.
      await this.#readOnce().catch(() => {});
    }
    this.#reading = false;
    // The engine may hear of the change later than we do.
    clearTimeout(this.#late);
    this.#late = setTimeout(() => void this.#readOnce().catch(() => {}), SETTLED_MS);
  }

  /** With the numbers of the two states that the window comes back with. */
  #readStates(): Promise<[states: number[], fullScreen: number, maximized: number]> {
    return Promise.all([
      this.manager.getNumbers(this.window, '_NET_WM_STATE'),
      this.manager.atom('_NET_WM_STATE_FULLSCREEN'),
      this.manager.atom('_NET_WM_STATE_MAXIMIZED_VERT'),
    ]);
  }

  async #readOnce(): Promise<void> {
    if (this.#hidden) return;
    const { state, devTools, windowId } = this.parts;
    const [[wmState], [states, fullScreen, maximized]] = await Promise.all([
      this.manager.getNumbers(this.window, 'WM_STATE'),
      this.#readStates(),
    ]);
    const { bounds } = await devTools.send('Browser.getWindowBounds', { windowId });
    if (this.#hidden) return;
    const isBack = (state.minimized || this.#isBack) && wmState === STATE_NORMAL;
    if (isBack) this.#isBack = false;
    state.minimized = wmState === STATE_ICONIC;
    state.fullScreen = states.includes(fullScreen);
    state.maximized = states.includes(maximized);
    state.bounds = { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height };
    this.parts.onChange();
    if (!isBack || !state.fullScreen) return;
    this.#back = this.#tellEngineShown().catch(() => {});
    await this.#back;
  }

  /** In a full screen the engine would go on taking the page for hidden, and never draw it again. */
  async #tellEngineShown(): Promise<void> {
    // The window manager may still be about to take this one off the list.
    await this.#waitUntilListed('_NET_WM_STATE_HIDDEN', false);
    const states = await this.manager.getNumbers(this.window, '_NET_WM_STATE');
    if (this.#hidden) return;
    await this.#setStates([]);
    const isDrawn = async () => ((await this.#isPageVisible()) ? true : null);
    await waitFor(isDrawn, SETTLE_MS).catch(() => {});
    // Unless the window manager has written a newer list.
    const isOurs = (await this.manager.getNumbers(this.window, '_NET_WM_STATE')).length === 0;
    if (isOurs && !this.#hidden) await this.manager.setNumbers(this.window, '_NET_WM_STATE', 'ATOM', states);
  }
}

async function waitFor<T>(read: () => Promise<T | null>, timeLimit: number): Promise<T> {
  const deadline = Date.now() + timeLimit;
  for (;;) {
    const value = await read();
    if (value !== null) return value;
    if (Date.now() > deadline) throw new Error('The window manager did not follow.');
    await sleep(10);
  }
}
