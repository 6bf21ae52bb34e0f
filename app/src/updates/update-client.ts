import { createHash } from 'node:crypto';
import { createReadStream, mkdirSync, renameSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import type { InstalledVersions } from './installed-versions';
import {
  networkError,
  readUpdateFeed,
  secureUrl,
  UpdateError,
  type UpdateFeedSettings,
  type UpdatePackage,
} from './update-feed';

const FEED_TIMEOUT_MS = 15_000;
/** A download may take hours, but not stand still. */
const STALL_TIMEOUT_MS = 30_000;
/** Each report reaches the page. */
const PROGRESS_INTERVAL_MS = 250;

export interface DownloadProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

export interface UpdateClientOptions {
  feed: UpdateFeedSettings;
  runningVersion: string;
  installation: Pick<
    InstalledVersions,
    'downloadFolder' | 'cleanUp' | 'unpack' | 'install' | 'startAfterEnd'
  >;
  feedTimeoutMs?: number;
  stallTimeoutMs?: number;
}

/** Finds, downloads and installs new versions. Nothing that the feed's key has not signed is kept or run. */
export class UpdateClient {
  private offered: UpdatePackage | null = null;
  private downloaded: { update: UpdatePackage; path: string } | null = null;

  constructor(private readonly options: UpdateClientOptions) {}

  get channel(): string {
    return this.options.feed.channel;
  }

  /** To be called once at start. */
  cleanUp(): void {
    try {
      this.options.installation.cleanUp();
    } catch (error) {
      console.warn('[updater] old versions could not be removed', error);
    }
  }

  /** The newer version that the feed offers, or null. */
  async checkForUpdates(): Promise<UpdatePackage | null> {
    const { feed, runningVersion, feedTimeoutMs = FEED_TIMEOUT_MS } = this.options;
    this.offered = await readUpdateFeed(feed, runningVersion, feedTimeoutMs);
    return this.offered;
  }

  /** Downloads the offered version, or keeps it: it is whole and verified then. Leaves nothing behind on failure. */
  async downloadUpdate(onProgress: (progress: DownloadProgress) => void): Promise<UpdatePackage> {
    const update = this.offered;
    if (!update) throw new UpdateError('feed offers no update');
    if (this.downloaded?.update.sha512 === update.sha512) return update;
    const folder = this.options.installation.downloadFolder;
    this.downloaded = null;
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { mode: 0o700 });
    const partial = join(folder, 'partial');
    const path = join(folder, 'package');
    try {
      await this.receive(update, partial, onProgress);
      renameSync(partial, path);
    } catch (error) {
      rmSync(folder, { recursive: true, force: true });
      throw error;
    }
    this.downloaded = { update, path };
    return update;
  }

  /** Does all of the installing that can fail. The package is given up then, with the room that it takes. */
  async prepareInstall(): Promise<void> {
    const { downloaded } = this;
    if (!downloaded) throw new UpdateError('no update is downloaded');
    const { update, path } = downloaded;
    const { installation } = this.options;
    try {
      await verify(update, path);
      await installation.unpack(update.version, path);
    } catch (error) {
      if (this.downloaded === downloaded) {
        this.downloaded = null;
        rmSync(installation.downloadFolder, { recursive: true, force: true });
      }
      throw error;
    }
  }

  /** The last step of the final quit: installs what is downloaded, if anything, and may start it afterwards. */
  async finish(options: { restart: boolean }): Promise<void> {
    const { installation } = this.options;
    // First, so that the application comes back even when installing fails or takes too long.
    if (options.restart) installation.startAfterEnd();
    if (!this.downloaded) return;
    const { update, path } = this.downloaded;
    await verify(update, path);
    await installation.install(update.version, path);
    rmSync(installation.downloadFolder, { recursive: true, force: true });
  }

  private async receive(
    update: UpdatePackage,
    path: string,
    onProgress: (progress: DownloadProgress) => void,
  ): Promise<void> {
    const stalled = new AbortController();
    const onStall = () => stalled.abort(new UpdateError('network: the download timed out', 'ETIMEDOUT'));
    const stallTimer = setTimeout(onStall, this.options.stallTimeoutMs ?? STALL_TIMEOUT_MS);
    const file = await open(path, 'wx', 0o600);
    try {
      const hash = createHash('sha512');
      const started = Date.now();
      let transferred = 0;
      let lastReport = 0;
      for await (const chunk of responseBody(update.url, stalled.signal)) {
        stallTimer.refresh();
        transferred += chunk.length;
        if (transferred > update.size) throw new UpdateError('integrity: the package is too long');
        hash.update(chunk);
        await file.writeFile(chunk);
        const now = Date.now();
        if (now - lastReport < PROGRESS_INTERVAL_MS) continue;
        lastReport = now;
        onProgress({
          percent: (transferred / update.size) * 100,
          transferred,
          total: update.size,
          bytesPerSecond: Math.round((transferred * 1000) / Math.max(1, now - started)),
        });
      }
      if (transferred < update.size) throw new UpdateError('integrity: the package is cut off');
      checkDigest(hash.digest(), update);
      await file.sync();
    } finally {
      clearTimeout(stallTimer);
      await file.close();
    }
  }
}

async function* responseBody(url: string, signal: AbortSignal): AsyncGenerator<Uint8Array> {
  let response: Response;
  try {
    // The size is that of the file itself, not of a compressed transfer.
    response = await fetch(url, { signal, headers: { 'accept-encoding': 'identity' } });
  } catch (error) {
    throw networkError(error);
  }
  if (!response.ok || !response.body)
    throw new UpdateError(`feed answered ${response.status} for the package`);
  secureUrl(response.url);
  const reader = response.body.getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read().catch((error) => {
        throw networkError(error);
      });
      if (done) return;
      yield value;
    }
  } finally {
    reader.cancel().catch(() => undefined);
  }
}

/** Rejects when the package is not what the feed signed. */
async function verify(update: UpdatePackage, path: string): Promise<void> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  checkDigest(hash.digest(), update);
}

function checkDigest(digest: Buffer, { sha512 }: UpdatePackage): void {
  if (digest.toString('base64') !== sha512)
    throw new UpdateError('integrity: the package has the wrong checksum');
}
