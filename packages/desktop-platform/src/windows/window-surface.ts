import type { DevTools, ProtocolFields } from '../engine/devtools';
import type { Rectangle } from '../platform';

/** What the window looks like on the screen, as far as it is known. */
export interface SurfaceState {
  minimized: boolean;
  maximized: boolean;
  fullScreen: boolean;
  bounds: Rectangle;
}

/** One window on the screen, or what stands for it without one. */
export interface WindowSurface {
  show(): Promise<void>;
  hide(): Promise<void>;
  /** Brings the window to the front and gives it the keyboard. */
  focus(): Promise<void>;
  minimize(): Promise<void>;
  /** Ends a minimised state. */
  restore(): Promise<void>;
  setMaximized(on: boolean): Promise<void>;
  setFullScreen(on: boolean): Promise<void>;
  setBounds(bounds: Rectangle): Promise<void>;
  dispose(): void;
}

/** The window as the engine itself manages it; all there is without a screen. */
export class HeadlessSurface implements WindowSurface {
  constructor(
    private readonly devTools: DevTools,
    private readonly session: string,
    private readonly windowId: number,
    private readonly state: SurfaceState,
  ) {}

  async show(): Promise<void> {
    await this.#setState(this.state.fullScreen ? 'fullscreen' : 'normal');
    await this.focus();
  }

  hide(): Promise<void> {
    return this.#setState('minimized');
  }

  async focus(): Promise<void> {
    await this.devTools.send('Page.bringToFront', {}, this.session);
  }

  async minimize(): Promise<void> {
    await this.#setState('minimized');
    this.state.minimized = true;
  }

  async restore(): Promise<void> {
    this.state.minimized = false;
    await this.show();
  }

  async setMaximized(on: boolean): Promise<void> {
    await this.#setState(on ? 'maximized' : 'normal');
    this.state.maximized = on;
  }

  async setFullScreen(on: boolean): Promise<void> {
    await this.#setState(on ? 'fullscreen' : 'normal');
    this.state.fullScreen = on;
  }

  async setBounds(bounds: Rectangle): Promise<void> {
    const { width, height, x, y } = bounds;
    this.state.bounds = bounds;
    await this.#setWindow({ left: x, top: y });
    // The engine's window has a browser's bars, which nobody sees; the page gets the size that was asked for.
    await this.devTools.send('Browser.setContentsSize', { windowId: this.windowId, width, height });
  }

  dispose(): void {}

  #setState(windowState: string): Promise<void> {
    return this.#setWindow({ windowState });
  }

  async #setWindow(bounds: ProtocolFields): Promise<void> {
    await this.devTools.send('Browser.setWindowBounds', { windowId: this.windowId, bounds });
  }
}
