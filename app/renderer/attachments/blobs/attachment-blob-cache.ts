import { RequestTimeoutError } from '@nadri/api-client';
import { isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import { LimitedRequests } from '../../content/limited-requests';

const MIB = 1024 * 1024;
const MINUTE_MS = 60_000;
/**
 * There are six connections to the service. With a slow line files keep theirs for minutes, so some have to stay free
 * for messages, also while others are being uploaded.
 */
const DOWNLOADS_AT_ONCE = 2;
/** A download of which nothing comes for so long makes room for others, and begins again after them. */
const FIRST_SILENCE_MS = 15_000;
/** A picture on the screen is tried again by itself: the connection for messages may not have noticed anything. */
const TRY_AGAIN_MS = [5_000, 20_000, MINUTE_MS] as const;
/** Another try would bring the same. */
const FINAL_FAILURE = /^(?:SECURITY_|Attachment download 4(?!01|08|29))/;

export interface AttachmentBlobCacheOptions {
  /** Fails with a `RequestTimeoutError` when nothing comes for so long, or for the usual time. */
  load(url: string, signal: AbortSignal, silenceMs?: number): Promise<Blob>;
  maxEntries?: number;
  maxBytes?: number;
  /** How long something is kept after it was last shown. */
  ttlMs?: number;
  /** How long a download goes on after its picture was scrolled away. */
  abandonMs?: number;
}

/** The state of a source; each change is a new object. */
export interface BlobView {
  readonly blobUrl: string | null;
  readonly error: boolean;
}

interface Entry {
  download: AbortController;
  view: BlobView;
  bytes: number;
  /** Subscribers of components that show it. */
  readonly holders: Set<() => void>;
  expiry: ReturnType<typeof setTimeout> | undefined;
}

const LOADING: BlobView = { blobUrl: null, error: false };

/** Downloads and decrypts each picture once, for all components that show it, and keeps those shown last. */
export class AttachmentBlobCache {
  /** Those released longest ago first. */
  private readonly entries = new Map<string, Entry>();
  private readonly options: Required<AttachmentBlobCacheOptions>;
  private readonly downloads = new LimitedRequests(DOWNLOADS_AT_ONCE);
  /** Those that begin again never take all places. */
  private readonly repetitions = new LimitedRequests(1);

  constructor(options: AttachmentBlobCacheOptions) {
    this.options = {
      maxEntries: 256,
      maxBytes: 128 * MIB,
      ttlMs: 5 * MINUTE_MS,
      abandonMs: 2000,
      ...options,
    };
  }

  get size(): number {
    return this.entries.size;
  }

  /** Loads the source and keeps it until the returned function is called. */
  hold(url: string, changed: () => void): () => void {
    let entry = this.entries.get(url);
    if (!entry) {
      entry = {
        download: new AbortController(),
        view: LOADING,
        bytes: 0,
        holders: new Set(),
        expiry: undefined,
      };
      this.entries.set(url, entry);
      void this.load(url, entry);
    } else if (entry.view.error) {
      this.loadAgain(url, entry);
    }
    clearTimeout(entry.expiry);
    const held = entry;
    // Each holder counts, also when two pass the same function.
    const holder = () => changed();
    held.holders.add(holder);
    return () => {
      if (!held.holders.delete(holder) || held.holders.size > 0 || this.entries.get(url) !== held) return;
      this.entries.delete(url);
      this.entries.set(url, held);
      const { ttlMs, abandonMs } = this.options;
      held.expiry = setTimeout(() => this.evict(url), held.view === LOADING ? abandonMs : ttlMs);
      this.enforceLimits();
    };
  }

  /** A picture that this device has itself: its sender needn't download it again. */
  keep(url: string, blob: Blob): void {
    if (this.entries.has(url)) return;
    this.entries.set(url, {
      download: new AbortController(),
      view: { blobUrl: URL.createObjectURL(blob), error: false },
      bytes: blob.size,
      holders: new Set(),
      expiry: setTimeout(() => this.evict(url), this.options.ttlMs),
    });
    this.enforceLimits();
  }

  /** Returns the current state without loading anything. */
  peek(url: string): BlobView | undefined {
    return this.entries.get(url)?.view;
  }

  /** Retries what failed and is still shown, when the connection is back. */
  retryFailed(): void {
    for (const [url, entry] of this.entries) {
      if (entry.view.error && entry.holders.size > 0) this.loadAgain(url, entry);
    }
  }

  /** True for an encrypted source, and for the object URL made of one. */
  isEncryptedSource(url: string): boolean {
    if (isCryptoAttachmentUrl(url)) return true;
    return [...this.entries].some(([key, { view }]) => view.blobUrl === url && isCryptoAttachmentUrl(key));
  }

  clear(): void {
    for (const url of [...this.entries.keys()]) this.evict(url);
  }

  /** Drops everything of plain chats. */
  clearLegacy(): void {
    for (const url of [...this.entries.keys()]) if (!isCryptoAttachmentUrl(url)) this.evict(url);
  }

  private loadAgain(url: string, entry: Entry, pauses?: readonly number[]): void {
    entry.download = new AbortController();
    this.change(entry, LOADING);
    void this.load(url, entry, pauses);
  }

  private async load(url: string, entry: Entry, pauses: readonly number[] = TRY_AGAIN_MS): Promise<void> {
    const { signal } = entry.download;
    try {
      const blob = await this.download(url, signal);
      if (signal.aborted) return;
      entry.bytes = blob.size;
      this.change(entry, { blobUrl: URL.createObjectURL(blob), error: false });
      this.enforceLimits();
    } catch (error) {
      if (signal.aborted) return;
      const failed: BlobView = { blobUrl: null, error: true };
      this.change(entry, failed);
      const [pause, ...laterPauses] = pauses;
      if (pause === undefined || FINAL_FAILURE.test(String((error as Error)?.message))) return;
      setTimeout(() => {
        if (entry.view === failed && entry.holders.size > 0) this.loadAgain(url, entry, laterPauses);
      }, pause);
    }
  }

  private async download(url: string, signal: AbortSignal): Promise<Blob> {
    const attempt = (silenceMs?: number) =>
      this.downloads.run(async () => {
        signal.throwIfAborted();
        return this.options.load(url, signal, silenceMs);
      });
    try {
      return await attempt(FIRST_SILENCE_MS);
    } catch (error) {
      if (!(error instanceof RequestTimeoutError)) throw error;
      return this.repetitions.run(() => attempt());
    }
  }

  private change(entry: Entry, view: BlobView): void {
    entry.view = view;
    for (const changed of [...entry.holders]) changed();
  }

  /** What is shown stays, even above the limit. */
  private enforceLimits(): void {
    const { maxEntries, maxBytes } = this.options;
    let bytes = 0;
    for (const entry of this.entries.values()) bytes += entry.bytes;
    for (const [url, entry] of [...this.entries]) {
      if (this.entries.size <= maxEntries && bytes <= maxBytes) return;
      if (entry.holders.size > 0) continue;
      bytes -= entry.bytes;
      this.evict(url);
    }
  }

  private evict(url: string): void {
    const entry = this.entries.get(url);
    if (!entry) return;
    this.entries.delete(url);
    clearTimeout(entry.expiry);
    entry.download.abort();
    const { blobUrl } = entry.view;
    if (blobUrl) URL.revokeObjectURL(blobUrl);
    this.change(entry, LOADING);
  }
}
