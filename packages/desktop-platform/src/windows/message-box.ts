/*
 * Shows a question in a small dialog window and turns what its page reports into a promise of the
 * chosen button. One listener on a shared channel serves every open box and finds the right one by
 * its window, so a box has to be in the map before its page speaks. Closing, a crash, an abort or
 * the parent's end settle that same promise as a cancel.
 */
import { installMessageBox } from '#page/message-box';
import type { MessageRouter } from '../bridge/message-router';
import { EMPTY_PAGE } from '../bridge/page-server';
import type { PlatformDialogs, PlatformWindow, Rectangle } from '../platform';
import type { MessageBoxPage } from './message-box-page';
import type { WindowManager } from './window-manager';

const WIDTH = 440;
/** Until the page has told its height. */
const FIRST_HEIGHT = 220;
const CHANNEL = 'platform:message-box';

type MessageBoxOptions = Parameters<PlatformDialogs['message']>[0];
type MessageBoxAnswer = Awaited<ReturnType<PlatformDialogs['message']>>;

/** Message boxes as small windows of our own: system dialogs have no check boxes everywhere. */
export class MessageBoxes {
  #open = new Map<PlatformWindow, (button: number, checkboxChecked: boolean) => void>();

  constructor(
    private readonly windows: WindowManager,
    messages: MessageRouter,
  ) {
    messages.on(CHANNEL, (window, what, number, checked) => {
      if (what === 'answer') this.#open.get(window)?.(Number(number), checked === true);
      if (what === 'size' && this.#open.has(window)) this.#fit(window, Number(number));
    });
  }

  async show({ parent, signal, ...options }: MessageBoxOptions): Promise<MessageBoxAnswer> {
    // Parent and signal are split off above, because this object goes into the page's script as
    // JSON.
    const page: MessageBoxPage = { ...options, channel: CHANNEL };
    const window = this.windows.createDialog(
      {
        ...(await this.#place(parent)),
        title: options.title,
        backgroundColor: '#201f52',
        show: true,
        titleBar: 'none',
        refuseFileDrops: true,
        bridgeScript: `(${installMessageBox})(bridge, ${JSON.stringify(page)});`,
      },
      parent,
    );
    const answer = new Promise<MessageBoxAnswer>((resolve) => {
      const finish = (button: number, checkboxChecked: boolean) => resolve({ button, checkboxChecked });
      this.#open.set(window, finish);
      // Only the first call settles the promise, so the "closed" that follows an answer changes
      // nothing.
      for (const event of ['closed', 'crashed'] as const) {
        window.on(event, () => finish(options.cancelId, false));
      }
    });
    const close = () => window.close();
    const undo = parent?.on('closed', close);
    signal?.addEventListener('abort', close);
    // A signal that was aborted earlier sends no event any more.
    if (signal?.aborted) close();
    try {
      await Promise.race([window.loadPage(EMPTY_PAGE), answer]);
      return await answer;
    } finally {
      undo?.();
      signal?.removeEventListener('abort', close);
      this.#open.delete(window);
      window.close();
    }
  }

  async #place(parent: PlatformWindow | undefined): Promise<Rectangle> {
    // Over a parent 800 wide at x 100, the box starts at 100 + (800 - 440) / 2 = 280.
    const around = parent?.isVisible && !parent.isMinimized ? parent.bounds : await this.#display();
    return {
      x: Math.round(around.x + (around.width - WIDTH) / 2),
      y: Math.round(around.y + (around.height - FIRST_HEIGHT) / 2),
      width: WIDTH,
      height: FIRST_HEIGHT,
    };
  }

  #display(): Promise<Rectangle> {
    return this.windows.displayBounds({ x: 0, y: 0, width: 1, height: 1 });
  }

  /**
   * Coming from the first height of 220, a told height of 300 moves the top up by 40, which keeps
   * the middle in place.
   */
  #fit(window: PlatformWindow, height: number): void {
    const { y } = window.bounds;
    window.setBounds({ height, y: Math.round(y + (FIRST_HEIGHT - height) / 2) });
  }
}
