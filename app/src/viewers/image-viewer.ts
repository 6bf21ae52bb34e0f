import type { PlatformWindow, Rectangle } from '@nadri/desktop-platform/platform';
import { downloadAttachment } from '../attachments/attachment-download';
import { askWhereToSave } from '../attachments/save-dialog';
import type { DesktopImageViewerState } from '../bridge/types';
import type { HostContext, ImageViewerService } from '../host-services';
import { normalizeImageViewerPayload, shownItem, type ViewerItem } from './image-viewer-items';

const UNNAMED_ITEM = 'media';

interface OpenViewer {
  window: PlatformWindow;
  display: Rectangle;
  /** Until then the window stays hidden, and shows the latest items when it comes. */
  isLoaded: boolean;
  /** False when the window is gone before its page has loaded. */
  readonly loaded: Promise<boolean>;
}

/** The window that shows images and videos over the whole display on which the main window lies. */
export class ImageViewer implements ImageViewerService {
  private viewer: OpenViewer | null = null;
  private items: ViewerItem[] = [];
  private activeIndex = 0;
  private revision = 0;

  constructor(private readonly context: HostContext) {}

  get window(): PlatformWindow | null {
    return this.viewer && !this.viewer.window.isDestroyed ? this.viewer.window : null;
  }

  /** Resolves with whether the window shows something. */
  async open(payload: unknown): Promise<boolean> {
    const { platform, apiOrigin, mainWindow } = this.context;
    const main = mainWindow();
    const content = normalizeImageViewerPayload(payload, apiOrigin);
    if (!main || !content) return false;
    this.setContent(content.items, content.activeIndex);

    const display = await platform.windows.displayBounds(main.bounds);
    // Closed meanwhile, or opened with other items, which then are shown.
    if (this.items !== content.items) return this.items.length > 0;
    if (!this.viewer || !this.window) this.viewer = this.createWindow(display);
    else if (this.viewer.isLoaded) this.present(this.viewer, display);
    return this.viewer.loaded;
  }

  state(): DesktopImageViewerState | null {
    if (this.items.length === 0) return null;
    return {
      images: this.items.map(shownItem),
      activeIndex: this.activeIndex,
      revision: this.revision,
    };
  }

  imageSource(id: string): string | null {
    const item = this.find(id);
    return item?.playbackUrl ?? item?.url ?? null;
  }

  async saveOriginal(id: string): Promise<boolean> {
    const item = this.find(id);
    const { window } = this;
    if (!item || !window) return false;
    const path = await askWhereToSave(this.context.platform.dialogs, item.alt, window, UNNAMED_ITEM);
    if (!path) return false;
    await downloadAttachment(item.url, path, this.context.accessToken);
    return true;
  }

  setActiveIndex(index: number): boolean {
    if (index < 0 || index >= this.items.length) return false;
    this.setContent(this.items, index);
    this.pushState();
    return true;
  }

  hide(): void {
    this.window?.hide();
    this.context.showMainWindow();
  }

  close({ restoreFocus }: { restoreFocus: boolean }): void {
    const { window } = this;
    // Closing takes time, in which the window may neither be reused nor touch the next one's items.
    this.viewer = null;
    this.setContent([], 0);
    if (!window) return;
    // While it is hidden, the user may be writing in another program.
    const wasVisible = window.isVisible;
    window.close();
    if (restoreFocus && wasVisible) this.context.showMainWindow();
  }

  private find(id: string): ViewerItem | undefined {
    return this.items.find((item) => item.id === id);
  }

  private setContent(items: ViewerItem[], activeIndex: number): void {
    this.items = items;
    this.activeIndex = activeIndex;
    this.revision++;
  }

  private createWindow(display: Rectangle): OpenViewer {
    const window = this.context.platform.windows.create({
      ...display,
      backgroundColor: '#000000',
      show: false,
      fullScreen: true,
      titleBar: 'none',
      refuseFileDrops: true,
      bridgeScript: this.context.bridgeScript('image-viewer'),
    });
    const loaded = new Promise<boolean>((resolve) => {
      window.on('load-finish', () => resolve(true));
      window.on('closed', () => resolve(false));
    });
    const viewer = { window, display, isLoaded: false, loaded };
    // Its only close button is drawn by the page, so a window without one must not stay.
    window.on('load-fail', () => window.destroy());
    window.on('crashed', () => {
      // A hidden one that has been shown must not bring the main window forward.
      if (this.viewer === viewer && viewer.isLoaded) this.close({ restoreFocus: true });
      else window.destroy();
    });
    window.on('load-finish', () => {
      if (viewer.isLoaded) return;
      viewer.isLoaded = true;
      if (this.viewer === viewer) this.present(viewer, viewer.display);
    });
    window.on('closed', () => {
      if (this.viewer !== viewer) return;
      this.viewer = null;
      this.setContent([], 0);
      this.context.showMainWindow();
    });
    // A failed load is reported by its event.
    window.loadPage('image-viewer.html').catch(() => {});
    return viewer;
  }

  private present(viewer: OpenViewer, display: Rectangle): void {
    const { window } = viewer;
    if (!isSame(viewer.display, display)) {
      viewer.display = display;
      window.setFullScreen(false);
      window.setBounds(display);
      window.setFullScreen(true);
    }
    this.pushState();
    window.show();
    window.focus();
  }

  private pushState(): void {
    const state = this.state();
    if (state) this.window?.send('image-viewer:state', state);
  }
}

function isSame(a: Rectangle, b: Rectangle): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}
