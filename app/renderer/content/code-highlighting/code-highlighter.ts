/*
 * Queues code blocks for one worker and gives the caller a promise of markup for each. A block
 * goes into `waiting`, becomes `current` once the worker has reported ready, and ends in `settle`,
 * after which `next` takes the following one. A worker that overruns the limit or fails is thrown
 * away, and `next` creates another if blocks are left.
 */
import { RecentTexts } from '../recent-texts';

/** Some code takes minutes to highlight. After this time it stays plain. */
export const HIGHLIGHT_LIMIT_MS = 1_000;
const CACHED_LENGTH = 1_000_000;

type HighlightWorker = Pick<Worker, 'postMessage' | 'terminate' | 'onmessage' | 'onerror'>;

interface Task {
  code: string;
  language: string;
  finish(markup: string | null): void;
}

/** Highlights code in a worker, one block after another. */
export class CodeHighlighter {
  private readonly results = new RecentTexts<Promise<string | null>>(CACHED_LENGTH);
  private readonly waiting: Task[] = [];
  private current: Task | undefined;
  private worker: HighlightWorker | undefined;
  private ready = false;
  private limit: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly createWorker: () => HighlightWorker) {}

  /** Escaped markup, or null for code that stays plain. */
  highlight(code: string, language: string): Promise<string | null> {
    return this.results.get(
      `${language}\n${code}`,
      () =>
        new Promise((finish) => {
          this.waiting.push({ code, language, finish });
          this.next();
        }),
    );
  }

  private next(): void {
    if (this.current || this.waiting.length === 0) return;
    try {
      // If no worker can be created, the waiting blocks are answered with null one by one, so no
      // promise stays open.
      this.worker ??= this.startWorker();
    } catch {
      this.waiting.shift()?.finish(null);
      this.next();
      return;
    }
    // The first call only starts the worker; its 'ready' message comes back here and sends the
    // block.
    if (!this.ready) return;
    this.current = this.waiting.shift()!;
    this.limit = setTimeout(() => this.giveUp(), HIGHLIGHT_LIMIT_MS);
    this.worker.postMessage({ code: this.current.code, language: this.current.language });
  }

  private startWorker(): HighlightWorker {
    const worker = this.createWorker();
    // Loading the grammars doesn't count towards the first block's time.
    worker.onmessage = ({ data }: MessageEvent<{ markup: string | null } | 'ready'>) => {
      if (data === 'ready') this.ready = true;
      else this.settle(data.markup);
      this.next();
    };
    worker.onerror = () => {
      // A worker that fails while loading has no current block. Taking the first waiting one
      // shortens the queue with each failure, so restarting comes to an end.
      this.current ??= this.waiting.shift();
      this.giveUp();
    };
    return worker;
  }

  private giveUp(): void {
    this.worker?.terminate();
    this.worker = undefined;
    this.ready = false;
    this.settle(null);
    this.next();
  }

  private settle(markup: string | null): void {
    clearTimeout(this.limit);
    this.current?.finish(markup);
    this.current = undefined;
  }
}

export const codeHighlighter = new CodeHighlighter(
  () => new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' }),
);
