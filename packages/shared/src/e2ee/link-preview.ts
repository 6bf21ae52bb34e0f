import { SERVICE_DOMAIN } from '../configuration';
import { ANONYMOUS_REQUEST, bounded } from './bounded-response';
import { readMetaTags, readTitle, replaceTags } from './html-head';
import { inlineImage, isInlineImage, isPictureType, PREVIEW_IMAGE_LIMIT } from './inline-image';

export { PREVIEW_IMAGE_LIMIT } from './inline-image';
export const PREVIEW_HTML_LIMIT = 524_288;

const MAX_URL_LENGTH = 2048;
const MAX_DOMAIN_LENGTH = 253;
const MAX_TITLE_LENGTH = 300;
const MAX_DESCRIPTION_LENGTH = 500;
const MAX_SITE_NAME_LENGTH = 100;
const REQUEST_TIMEOUT_MS = 4000;
/** Of a page and its picture together, however often their servers redirect: the message waits for its preview. */
const PREVIEW_TIMEOUT_MS = 2 * REQUEST_TIMEOUT_MS;
const PAGE_TYPE = /^(?:text\/html|application\/xhtml\+xml)(?:;|$)/i;

export interface PreviewResource {
  /** The address after redirects. */
  url: string;
  contentType: string;
  bytes: Uint8Array;
}

export type PreviewFetcher = (url: string, image: boolean) => Promise<PreviewResource | null>;

/** The preview that is sent with a message. Recipients only show it and never fetch anything for it. */
export interface LinkPreview {
  url: string;
  domain: string;
  title?: string;
  description?: string;
  siteName?: string;
  /** A data URL, never an address. */
  imageUrl?: string;
}

/** Parses a link that may be previewed. Links to the service's own domain are refused. */
export function previewUrl(raw: string): URL {
  if (raw.length > MAX_URL_LENGTH) throw new Error('PREVIEW_URL');
  const url = new URL(raw);
  const host = url.hostname.toLowerCase().replace(/\.$/, '');
  const isWeb = url.protocol === 'http:' || url.protocol === 'https:';
  const isOwn = host === SERVICE_DOMAIN || host.endsWith(`.${SERVICE_DOMAIN}`);
  if (!isWeb || url.username || url.password || isOwn) throw new Error('PREVIEW_URL');
  return url;
}

/** Fetches from the page itself. It can't check a redirect's target before following it, so it follows none. */
export async function browserPreviewFetch(raw: string, image: boolean): Promise<PreviewResource | null> {
  const url = previewUrl(raw).href;
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), REQUEST_TIMEOUT_MS);
  const options = { ...ANONYMOUS_REQUEST, priority: 'low', signal: abort.signal } as const;
  try {
    const response = await fetch(url, options);
    const bytes = await bounded(response, image ? PREVIEW_IMAGE_LIMIT : PREVIEW_HTML_LIMIT);
    return { url, contentType: response.headers.get('content-type') ?? '', bytes };
  } catch {
    return null;
  } finally {
    clearTimeout(timer);
  }
}

const NAMED_REFERENCES: Record<string, string> = {
  amp: '&',
  quot: '"',
  apos: "'",
  lt: '<',
  gt: '>',
  nbsp: ' ',
};

/** Plain text of a piece of HTML, on one line and without angle brackets. */
export function clean(value: string | null | undefined, maximum = MAX_TITLE_LENGTH): string | undefined {
  if (value == null) return undefined;
  const text = replaceTags(value)
    .replace(/&#(\d+);/g, (_, digits: string) => characterOf(Number(digits)))
    .replace(/&(amp|quot|apos|lt|gt|nbsp);/g, (_, name: string) => NAMED_REFERENCES[name] ?? '')
    .replace(/[<>\u0000-\u001f\u007f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return cutText(text, maximum) || undefined;
}

function characterOf(code: number): string {
  const isCharacter = code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff);
  return isCharacter ? String.fromCodePoint(code) : ' ';
}

/** Strict JSON readers refuse a message with half a surrogate pair. */
export function cutText(text: string, maximum: number): string {
  const splitsPair = /[\ud800-\udbff]/.test(text.charAt(maximum - 1)) && text.length > maximum;
  return text.slice(0, splitsPair ? maximum - 1 : maximum);
}

/** Builds the preview of a link on the sender's device; null when there is nothing to show. */
export async function fetchLocalLinkPreview(
  raw: string,
  fetcher: PreviewFetcher = browserPreviewFetch,
  backendUrl?: string,
): Promise<LinkPreview | null> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<null>((resolve) => {
    timer = setTimeout(resolve, PREVIEW_TIMEOUT_MS, null);
  });
  try {
    const url = previewUrl(raw);
    const backendOrigin = backendUrl ? new URL(backendUrl).origin : null;
    const guardedFetch = async (target: URL, image: boolean) =>
      target.origin === backendOrigin ? null : Promise.race([fetcher(target.href, image), timeout]);

    const page = await guardedFetch(url, false);
    if (!page || !PAGE_TYPE.test(page.contentType)) return null;
    const html = new TextDecoder().decode(page.bytes);
    const meta = readMetaTags(html);
    const preview: LinkPreview = {
      url: url.href,
      domain: url.hostname.replace(/^www\./, ''),
      title: clean(meta.get('og:title') ?? readTitle(html), MAX_TITLE_LENGTH),
      description: clean(meta.get('og:description') ?? meta.get('description'), MAX_DESCRIPTION_LENGTH),
      siteName: clean(meta.get('og:site_name'), MAX_SITE_NAME_LENGTH),
    };
    const picture = meta.get('og:image') ?? meta.get('twitter:image');
    if (picture) preview.imageUrl = await fetchPicture(picture, page.url, guardedFetch);
    return preview;
  } catch {
    return null;
  } finally {
    clearTimeout(timer);
  }
}

async function fetchPicture(
  address: string,
  pageUrl: string,
  fetcher: (target: URL, image: boolean) => Promise<PreviewResource | null>,
): Promise<string | undefined> {
  try {
    const resource = await fetcher(previewUrl(new URL(address, pageUrl).href), true);
    if (!resource || resource.bytes.byteLength > PREVIEW_IMAGE_LIMIT) return undefined;
    const mediaType = resource.contentType.split(';', 1)[0]?.toLowerCase() ?? '';
    return isPictureType(mediaType) ? inlineImage(mediaType, resource.bytes) : undefined;
  } catch {
    return undefined;
  }
}

/** Checks a received preview and returns a copy with the known fields only. */
export function validatePreview(value: unknown): LinkPreview | undefined {
  if (value == null) return undefined;
  const { url, domain, title, description, siteName, imageUrl } = value as Record<string, unknown>;
  const fits = (text: unknown, maximum: number) =>
    text == null || (typeof text === 'string' && text.length <= maximum);
  if (
    typeof url !== 'string' ||
    typeof domain !== 'string' ||
    domain.length > MAX_DOMAIN_LENGTH ||
    !fits(title, MAX_TITLE_LENGTH) ||
    !fits(description, MAX_DESCRIPTION_LENGTH) ||
    !fits(siteName, MAX_SITE_NAME_LENGTH) ||
    !(imageUrl == null || isInlineImage(imageUrl))
  ) {
    throw new Error('SECURITY_PREVIEW');
  }
  previewUrl(url);
  return { url, domain, title, description, siteName, imageUrl } as LinkPreview;
}
