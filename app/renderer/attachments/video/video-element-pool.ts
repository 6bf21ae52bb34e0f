const MINUTE_MS = 60_000;

export interface VideoElementPoolOptions {
  maxEntries?: number;
  /** How long a video is kept after it was last shown. */
  ttlMs?: number;
  createElement?: () => HTMLVideoElement;
}

interface Entry {
  readonly source: string;
  readonly element: HTMLVideoElement;
  inUse: boolean;
  expiry: ReturnType<typeof setTimeout> | undefined;
}

export interface PooledVideo {
  readonly element: HTMLVideoElement;
  release(): void;
}

/** Keeps videos last shown with their data and position, so that they open again without loading. */
export class VideoElementPool {
  /** Those released longest ago first. */
  private entries: Entry[] = [];
  private readonly options: Required<VideoElementPoolOptions>;

  constructor(options: VideoElementPoolOptions = {}) {
    this.options = {
      maxEntries: 12,
      ttlMs: 5 * MINUTE_MS,
      createElement: () => document.createElement('video'),
      ...options,
    };
  }

  get size(): number {
    return this.entries.length;
  }

  acquire(source: string): PooledVideo {
    const free = this.entries.find(
      (entry) => !entry.inUse && entry.source === source && !entry.element.error,
    );
    const entry = free ?? this.create(source);
    entry.inUse = true;
    clearTimeout(entry.expiry);
    return { element: entry.element, release: () => this.release(entry) };
  }

  /** Evicts those in use, too; `keep` returns true for sources that stay. */
  clear(keep: (source: string) => boolean = () => false): void {
    for (const entry of [...this.entries]) if (!keep(entry.source)) this.evict(entry);
  }

  private create(source: string): Entry {
    const element = this.options.createElement();
    element.preload = 'metadata';
    element.controls = false;
    element.playsInline = true;
    element.src = source;
    const entry: Entry = { source, element, inUse: false, expiry: undefined };
    this.entries.push(entry);
    return entry;
  }

  private release(entry: Entry): void {
    if (!entry.inUse || !this.entries.includes(entry)) return;
    entry.inUse = false;
    entry.element.pause();
    // An element that failed never asks for its source again.
    if (entry.element.error) {
      this.evict(entry);
      return;
    }
    this.entries = [...this.entries.filter((other) => other !== entry), entry];
    entry.expiry = setTimeout(() => this.evict(entry), this.options.ttlMs);
    for (const oldest of this.entries.filter(({ inUse }) => !inUse)) {
      if (this.entries.length <= this.options.maxEntries) return;
      this.evict(oldest);
    }
  }

  private evict(entry: Entry): void {
    this.entries = this.entries.filter((other) => other !== entry);
    clearTimeout(entry.expiry);
    const { element } = entry;
    element.pause();
    element.removeAttribute('src');
    element.removeAttribute('poster');
    // Drops what was loaded.
    element.load();
    element.remove();
  }
}
