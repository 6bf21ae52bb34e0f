/** What a page's window frame tells the host, as JSON through a binding that page scripts cannot reach. */
export type FrameMessage =
  | { type: 'focus'; focused: boolean }
  | { type: 'minimize' }
  | { type: 'toggle-maximize' }
  | { type: 'close' }
  /** The pointer began to drag the window, or one of its edges, for example "se", this far from the screen's left edge. */
  | { type: 'grab'; edge: string | null; x: number }
  | { type: 'drag'; dx: number; dy: number };

export interface FrameSettings {
  bindingName: string;
  /** Caption buttons of our own over the top of the page. */
  captionButtons: boolean;
  /** The window manager draws no frame: the page's edges resize the window. */
  resizable: boolean;
  refuseFileDrops: boolean;
}
