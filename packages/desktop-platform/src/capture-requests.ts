import type { MessageRouter } from './bridge/message-router';
import { CAPTURE_CHANNEL } from './bridge/page-scripts';
import type { CaptureRequest, PlatformCapture, PlatformWindow, Unsubscribe } from './platform';
import type { PreparedCapture, SystemCapture } from './system/system-services';

type CaptureHandler = Parameters<PlatformCapture['setRequestHandler']>[0];

/** How a page goes on with a granted request. */
export interface GrantedCapture {
  id: number;
  /** "frames": the engine cannot show this source, the page asks the host for each picture. */
  surface: 'monitor' | 'window' | 'frames';
}

/**
 * The engine would let every page capture whatever its flags select, without asking anybody. So each page asks here
 * first, and only a source that the host's handler named becomes the one that the flags select.
 */
export class CaptureRequests {
  #handler: CaptureHandler = async () => null;
  #prepared = new Map<number, { window: PlatformWindow; capture: PreparedCapture; forget: Unsubscribe[] }>();
  #nextId = 1;

  constructor(
    private readonly system: SystemCapture,
    messages: MessageRouter,
    /** Text that the engine's flag looks for in window titles. */
    private readonly marker: string,
    /** Without a screen and without synthetic media the engine would never answer. */
    private readonly isPossible: boolean,
  ) {
    messages.handle(CAPTURE_CHANNEL, (window, step, detail) => {
      if (step === 'begin') return this.#begin(window, detail as Omit<CaptureRequest, 'window'>);
      const id = Number(detail);
      const prepared = this.#prepared.get(id);
      if (prepared?.window !== window) return null;
      if (step === 'end') return this.#release(id);
      return prepared.capture.kind === 'frames' ? prepared.capture.grab() : null;
    });
  }

  setHandler(handler: CaptureHandler): void {
    this.#handler = handler;
  }

  async #begin(
    window: PlatformWindow,
    request: Omit<CaptureRequest, 'window'>,
  ): Promise<GrantedCapture | null> {
    const choice = await this.#handler({ ...request, window });
    if (!choice || !this.isPossible) return null;
    // Two marked windows at a time would be one too many.
    for (const [id, { capture }] of this.#prepared) if (capture.kind !== 'frames') await this.#release(id);
    const capture = await this.system.prepare(choice.sourceId, this.marker);
    if (!capture) return null;
    const id = this.#nextId++;
    const forget = [
      window.on('load-start', () => void this.#release(id)),
      window.on('closed', () => void this.#release(id)),
    ];
    this.#prepared.set(id, { window, capture, forget });
    return { id, surface: capture.kind === 'screen' ? 'monitor' : capture.kind };
  }

  async #release(id: number): Promise<void> {
    const prepared = this.#prepared.get(id);
    this.#prepared.delete(id);
    for (const undo of prepared?.forget ?? []) undo();
    await prepared?.capture.release();
  }
}
