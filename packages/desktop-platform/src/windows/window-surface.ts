import type { DevTools, ProtocolFields } from '../engine/devtools';
import type { Rectangle, WindowOptions } from '../platform';

/** What the window looks like on the screen, as far as it is known. */
export interface SurfaceState {
  minimized: boolean;
  maximized: boolean;
  fullScreen: boolean;
  bounds: Rectangle;
}

export interface SurfaceParts {
  devTools: DevTools;
  sessionId: string;
  /** The engine's number of the window. */
  windowId: number;
  /** First part of the window's class, which the engine makes of the first page's address. */
  instance: string;
  options: WindowOptions;
  /** Kept up to date by the surface. */
  state: SurfaceState;
  /** The window that this one, a dialog, stays in front of. */
  parent: WindowSurface | null;
  onChange(): void;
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

/** The window as the engine itself manages it: all there is without a screen, or on systems without X11. */
export class EngineSurface implements WindowSurface {
  private constructor(private readonly parts: SurfaceParts) {}

  static async create(parts: SurfaceParts): Promise<EngineSurface> {
    const surface = new EngineSurface(parts);
    await surface.setBounds(parts.state.bounds);
    if (parts.options.fullScreen) await surface.setFullScreen(true);
    if (!parts.options.show) await surface.hide();
    return surface;
  }

  async show(): Promise<void> {
    await this.#setState('normal');
    if (this.parts.state.fullScreen) await this.#setState('fullscreen');
    await this.focus();
  }

  async hide(): Promise<void> {
    // The engine changes between two states only by way of the normal one.
    if (this.parts.state.fullScreen) await this.#setState('normal');
    await this.#setState('minimized');
  }

  async focus(): Promise<void> {
    await this.parts.devTools.send('Page.bringToFront', {}, this.parts.sessionId);
  }

  async minimize(): Promise<void> {
    await this.hide();
    this.parts.state.minimized = true;
  }

  async restore(): Promise<void> {
    this.parts.state.minimized = false;
    await this.show();
  }

  async setMaximized(on: boolean): Promise<void> {
    await this.#setState(on ? 'maximized' : 'normal');
    this.parts.state.maximized = on;
  }

  async setFullScreen(on: boolean): Promise<void> {
    await this.#setState(on ? 'fullscreen' : 'normal');
    this.parts.state.fullScreen = on;
  }

  async setBounds(bounds: Rectangle): Promise<void> {
    const { width, height, x, y } = bounds;
    this.parts.state.bounds = bounds;
    await this.#setWindow({ left: x, top: y });
    // The engine's window has a browser's bars, which nobody sees; the page gets the size that was asked for.
    await this.parts.devTools.send('Browser.setContentsSize', {
      windowId: this.parts.windowId,
      width,
      height,
    });
  }

  dispose(): void {}

  #setState(windowState: string): Promise<void> {
    return this.#setWindow({ windowState });
  }

  async #setWindow(bounds: ProtocolFields): Promise<void> {
    await this.parts.devTools.send('Browser.setWindowBounds', { windowId: this.parts.windowId, bounds });
  }
}
