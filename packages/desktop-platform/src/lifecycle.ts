import { cancellableEvent, Emitter } from './emitter';
import type { CancellableEvent } from './platform';

/** Listeners of the final quit may take this long together: an update writes a whole application to a slow disk. */
const WILL_QUIT_MS = 60_000;

interface LifecycleParts {
  closeWindows(): void;
  closeEngine(): Promise<void>;
  exit(code: number): void;
}

interface LifecycleEvents {
  'before-quit': (event: CancellableEvent) => void;
  'will-quit': () => void | Promise<void>;
  'all-windows-closed': () => void;
}

/** The end of the application, from the wish to quit to the end of the process. */
export class AppLifecycle {
  readonly events = new Emitter<LifecycleEvents>();
  #quitting = false;

  constructor(private readonly parts: LifecycleParts) {
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, this.#onSignal);
  }

  quit(): void {
    if (this.#quitting) return;
    const event = cancellableEvent();
    this.events.emit('before-quit', event);
    if (!event.defaultPrevented) void this.#end(0);
  }

  allWindowsClosed(): void {
    if (!this.#quitting) this.events.emit('all-windows-closed');
  }

  /** Without the page engine nothing can go on; unsaved work of the host is still put away. */
  engineEnded(): void {
    if (this.#quitting) return;
    console.error('The page engine has ended.');
    void this.#end(1);
  }

  #onSignal = () => this.quit();

  async #end(code: number): Promise<void> {
    if (this.#quitting) return;
    this.#quitting = true;
    this.parts.closeWindows();
    let timer: NodeJS.Timeout | undefined;
    const timeUp = new Promise((resolve) => {
      timer = setTimeout(resolve, WILL_QUIT_MS);
    });
    await Promise.race([Promise.allSettled(this.events.emit('will-quit')), timeUp]);
    clearTimeout(timer);
    await this.parts
      .closeEngine()
      .catch((error) => console.error('The application did not end cleanly:', error));
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.off(signal, this.#onSignal);
    this.parts.exit(code);
  }
}
