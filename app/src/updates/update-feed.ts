import { createPublicKey, verify } from 'node:crypto';
import { isPlainRecord } from '@nadri/shared/values';
import semver from 'semver';

/** "latest.json" beside "latest.json.sig", an Ed25519 signature over its exact bytes as base64 text. */
export interface UpdateFeedSettings {
  url: string;
  product: string;
  channel: string;
  /** Ed25519 keys in base64 (SPKI). Any one of them may have signed, so that a key can be replaced. */
  publicKeys: readonly string[];
}

export interface UpdatePackage {
  version: string;
  releaseName?: string;
  releaseNotes?: string;
  url: string;
  size: number;
  sha512: string;
}

const LARGEST_FEED = 1 << 20;

/** Every failure of an update; the code and the text choose its category. */
export class UpdateError extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

/** Node hides what went wrong with a connection in the causes, or says only "terminated". */
export function networkError(error: unknown): UpdateError {
  if (error instanceof UpdateError) return error;
  const texts: string[] = [];
  let code: string | undefined;
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    texts.push(cause.name === 'TimeoutError' ? 'timeout' : cause.message);
    const ownCode = (cause as NodeJS.ErrnoException).code;
    if (typeof ownCode === 'string') code = ownCode;
  }
  return new UpdateError(`network: ${texts.join(': ')}`, code);
}

/** The newest package of the feed for this computer, or null when it has none that is newer. */
export async function readUpdateFeed(
  feed: UpdateFeedSettings,
  runningVersion: string,
  timeoutMs: number,
): Promise<UpdatePackage | null> {
  const url = secureUrl(feed.url);
  const signal = AbortSignal.timeout(timeoutMs);
  const [content, signature] = await Promise.all([
    readSmallFile(url, signal),
    readSmallFile(new URL(`${url.pathname}.sig${url.search}`, url), signal),
  ]);
  if (!isSigned(content, signature.toString('latin1').trim(), feed.publicKeys))
    throw new UpdateError('feed signature is wrong');
  return choosePackage(parseFeed(content), feed, runningVersion);
}

export function secureUrl(text: string, base?: URL): URL {
  const url = new URL(text, base);
  const isLoopback = ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname);
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopback))
    throw new UpdateError('feed address is not secure');
  return url;
}

async function readSmallFile(url: URL, signal: AbortSignal): Promise<Buffer> {
  try {
    const response = await fetch(url, { signal, headers: { 'cache-control': 'no-cache' } });
    if (!response.ok || !response.body) throw new UpdateError(`feed answered ${response.status}`);
    secureUrl(response.url);
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of response.body) {
      size += chunk.length;
      if (size > LARGEST_FEED) throw new UpdateError('feed is too long');
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  } catch (error) {
    throw networkError(error);
  }
}

function isSigned(content: Buffer, signature: string, publicKeys: readonly string[]): boolean {
  return publicKeys.some((key) =>
    verify(
      null,
      content,
      createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' }),
      Buffer.from(signature, 'base64'),
    ),
  );
}

function parseFeed(content: Buffer): Record<string, unknown> {
  try {
    const feed: unknown = JSON.parse(content.toString('utf8'));
    if (isPlainRecord(feed)) return feed;
  } catch {
    // Reported below.
  }
  throw new UpdateError('feed manifest is damaged');
}

function choosePackage(
  manifest: Record<string, unknown>,
  feed: UpdateFeedSettings,
  runningVersion: string,
): UpdatePackage | null {
  if (manifest['product'] !== feed.product || manifest['channel'] !== feed.channel)
    throw new UpdateError('feed manifest is for another product or channel');
  const version = manifest['version'];
  // It names a folder, so only its normal form will do.
  if (typeof version !== 'string' || semver.valid(version) !== version)
    throw new UpdateError('feed manifest has no version');
  if (!semver.gt(version, runningVersion)) return null;

  const files = manifest['files'];
  const file = isPlainRecord(files) ? files[`${process.platform}-${process.arch}`] : undefined;
  if (file === undefined) return null;
  if (!isPlainRecord(file)) throw new UpdateError('feed manifest is damaged');
  const { url, size, sha512 } = file;
  if (
    typeof url !== 'string' ||
    typeof sha512 !== 'string' ||
    !Number.isSafeInteger(size) ||
    Number(size) <= 0
  )
    throw new UpdateError('feed manifest is damaged');
  const { releaseName } = manifest;
  const releaseNotes = releaseNotesText(manifest['releaseNotes']);
  return {
    version,
    ...(typeof releaseName === 'string' && { releaseName }),
    ...(releaseNotes !== undefined && { releaseNotes }),
    url: secureUrl(url, new URL(feed.url)).href,
    size: Number(size),
    sha512,
  };
}

/** A text, or a list with a note for each version since the last. */
export function releaseNotesText(notes: unknown): string | undefined {
  if (typeof notes === 'string') return notes;
  if (!Array.isArray(notes)) return undefined;
  const texts = notes.map((entry) => (isPlainRecord(entry) ? entry['note'] : null));
  return texts.filter((text) => typeof text === 'string' && text).join('\n\n') || undefined;
}
