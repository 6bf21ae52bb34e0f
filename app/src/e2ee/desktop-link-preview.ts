/*
 * Fetches a page or an image for a link preview while keeping the request away from local and
 * private addresses. Each hop, the first link as well as every redirect, passes the same steps:
 * the URL is normalised, its host resolved and checked, and the connection pinned to the checked
 * address. Bodies are bounded both as received and after decoding. Failures inside travel as
 * exceptions or null, and the exported function turns them all into null.
 */
import { lookup } from 'node:dns/promises';
import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { isIPv4, isIPv6, type LookupFunction } from 'node:net';
import { promisify } from 'node:util';
import { brotliDecompress, gunzip, inflate } from 'node:zlib';
import {
  PREVIEW_HTML_LIMIT,
  PREVIEW_IMAGE_LIMIT,
  type PreviewResource,
  previewUrl,
} from '@nadri/shared/e2ee/link-preview';

const MAX_URL_LENGTH = 2048;
/** Of one request, name resolution included. */
const REQUEST_TIMEOUT_MS = 4000;
const MAX_REDIRECTS = 3;
/**
 * Tested on lower-case names without a trailing dot. It matches "a.localhost" and "printer.lan",
 * but not "lan.example".
 */
const LOCAL_NAME = /(?:^|\.)localhost$|\.(?:local|internal|lan)$/;
const REQUEST_HEADERS = {
  Accept: 'text/html,application/xhtml+xml,image/jpeg,image/png,image/webp,image/gif',
  'Accept-Encoding': 'gzip, deflate, br',
  'User-Agent': 'Nadri-ClientPreview/1.0',
};

interface PublicTarget {
  address: string;
  family: 4 | 6;
}

interface PreviewHttpResponse {
  status: number;
  header(name: string): string | undefined;
  body: Buffer;
}

/**
 * Fetches what a link preview needs, from public addresses only. Whatever address a name stands for is checked before
 * each request, and the connection goes to exactly the address that was checked. Gives null on any failure.
 */
export async function desktopPreviewFetch(
  raw: string,
  image: boolean,
  backendUrl?: string,
): Promise<PreviewResource | null> {
  try {
    const limit = image ? PREVIEW_IMAGE_LIMIT : PREVIEW_HTML_LIMIT;
    const result = await fetchWithRedirects(canonicalUrl(raw), limit, backendUrl);
    if (!result || result.response.status < 200 || result.response.status > 299) return null;
    // Parameters are cut off: "Text/HTML ;x" becomes "text/html". A missing header gives an empty
    // type, not a failure.
    const contentType = result.response.header('content-type')?.split(';', 1)[0]?.trim().toLowerCase() ?? '';
    return { url: result.url.href, contentType, bytes: result.response.body };
  } catch {
    return null;
  }
}

/**
 * Follows redirects by hand, because each new location must pass the checks of the first one. The
 * returned URL is that of the last hop.
 */
async function fetchWithRedirects(
  start: URL,
  limit: number,
  backendUrl: string | undefined,
): Promise<{ url: URL; response: PreviewHttpResponse } | null> {
  const backendOrigin = backendUrl ? new URL(backendUrl).origin : null;
  let url = start;
  // Counts from 0 to 3, so at most four requests are sent: the link itself and three redirects.
  for (let redirect = 0; redirect <= MAX_REDIRECTS; redirect++) {
    // Checked on every hop, so a redirect cannot lead to the backend either. Without a backend URL
    // the origin is null and equals none.
    if (url.origin === backendOrigin) return null;
    const response = await requestResource(url, limit);
    if (!isRedirect(response.status)) return { url, response };
    const location = response.header('location');
    if (!location) return null;
    url = canonicalUrl(new URL(location, url).href);
  }
  return null;
}

const isRedirect = (status: number) => status >= 300 && status <= 399;

function canonicalUrl(raw: string): URL {
  if (raw.length > MAX_URL_LENGTH || !URL.canParse(raw)) throw new Error('Invalid link');
  const url = previewUrl(new URL(raw).href);
  url.hash = '';
  // Measured again because normalising can lengthen a link: an "é" in the path becomes "%C3%A9",
  // six characters for one.
  if (url.href.length > MAX_URL_LENGTH) throw new Error('Invalid link');
  return url;
}

async function resolvePublicUrl(url: URL): Promise<PublicTarget> {
  if (!['http:', 'https:'].includes(url.protocol) || url.username || url.password) {
    throw new Error('Only public HTTP and HTTPS links are supported');
  }
  // Parsing drops the default port of a scheme, so ":80" on an HTTP link passes and ":8080" does
  // not.
  if (url.port) throw new Error('Only standard HTTP and HTTPS ports are supported');
  const host = normalizedIp(url.hostname);
  const name = host.replace(/\.$/, '');
  // A name needs a dot, which refuses single-label names and also IPv6 literals, since their
  // parsed form has colons only.
  if (!name.includes('.') || LOCAL_NAME.test(name)) throw new Error('Local links are not supported');

  const addresses = isIPv4(host) ? [{ address: host, family: 4 }] : await resolveName(host);
  const [target] = addresses;
  if (!target || addresses.some(({ address }) => isPrivateIp(address))) {
    throw new Error('Local links are not supported');
  }
  return { address: target.address, family: target.family === 6 ? 6 : 4 };
}

/**
 * The look-up takes no abort signal, so it races against a timer. Losing the race does not stop
 * it; its result is just ignored.
 */
async function resolveName(host: string): Promise<{ address: string; family: number }[]> {
  let timer: NodeJS.Timeout | undefined;
  const deadline = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('DNS lookup timed out')), REQUEST_TIMEOUT_MS);
  });
  try {
    return await Promise.race([lookup(host, { all: true, verbatim: true }), deadline]);
  } finally {
    // Without this a quick look-up would leave the timer running for the rest of its four seconds.
    clearTimeout(timer);
  }
}

function normalizedIp(text: string): string {
  return text.replace(/^\[/, '').replace(/\]$/, '').toLowerCase();
}

/**
 * Answers true for whatever is not clearly public, including text that is no IP address at all.
 */
function isPrivateIp(text: string): boolean {
  const address = normalizedIp(text);
  if (isIPv4(address)) return isPrivateIpv4(address.split('.').map(Number));
  if (!isIPv6(address)) return true;
  // An IPv4 address inside an IPv6 one is judged as IPv4. In "::ffff:7f00:1" the groups 7f00 and 1
  // split into the bytes 127, 0, 0, 1, which is private.
  const mapped = /^::ffff:(?:0:)?([0-9a-f]{1,4}):([0-9a-f]{1,4})$/.exec(address);
  if (mapped) {
    const groups = mapped.slice(1).map((group) => Number.parseInt(group, 16));
    return isPrivateIpv4(groups.flatMap((group) => [group >> 8, group & 255]));
  }
  // Only 2000::/3 is assigned to the public network.
  const firstGroup = Number.parseInt(address.split(':', 1)[0] || '0', 16);
  return firstGroup < 0x2000 || firstGroup > 0x3fff;
}

function isPrivateIpv4([a = 0, b = 0]: number[]): boolean {
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    (a === 100 && b >= 64 && b <= 127) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && (b === 0 || b === 168)) ||
    (a === 198 && (b === 18 || b === 19)) ||
    a >= 224
  );
}

async function requestResource(url: URL, limit: number): Promise<PreviewHttpResponse> {
  const started = performance.now();
  const target = await resolvePublicUrl(url);
  // The look-up and the exchange share one budget: after 1500 ms of resolving, 2500 ms are left
  // for connection, headers and body.
  const remaining = Math.floor(REQUEST_TIMEOUT_MS - (performance.now() - started));
  if (remaining <= 0) throw new Error('Link preview request timed out');

  const signal = AbortSignal.timeout(remaining);
  const request = (url.protocol === 'https:' ? requestHttps : requestHttp)(url, {
    agent: false,
    headers: REQUEST_HEADERS,
    lookup: pinnedLookup(target),
    signal,
  });
  try {
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      request.on('response', resolve);
      // These listeners stay after the response has arrived. A later rejection has no effect on
      // the settled promise, but an "error" event without a listener would be thrown.
      request.on('error', reject);
      // All that comes of a server that switches to another protocol.
      request.on('close', () => reject(new Error('No response')));
      request.end();
    });
    const result = await readResponse(response, limit);
    // A body of no stated length ends with its connection, also when that was cut off here.
    signal.throwIfAborted();
    return result;
  } finally {
    // Also ends connections whose body was not read to its end, such as those of redirects and
    // oversized responses.
    request.destroy();
  }
}

/** Resolves every name that the connection asks for to the address that was checked. */
function pinnedLookup({ address, family }: PublicTarget): LookupFunction {
  return (_hostname, options, callback) => {
    // The connecting socket may ask for a list or for a single address, and each form has its own
    // callback signature.
    if (options.all) callback(null, [{ address, family }]);
    else callback(null, address, family);
  };
}

async function readResponse(response: IncomingMessage, limit: number): Promise<PreviewHttpResponse> {
  const status = response.statusCode ?? 0;
  // Node stores these names in lower case, so callers must ask in lower case. Repeated headers are
  // joined with commas.
  const header = (name: string) => response.headersDistinct[name]?.join(',');
  if (isRedirect(status)) return { status, header, body: Buffer.alloc(0) };
  // Just an early exit: a missing length becomes NaN, which is never greater, so the loop below
  // counts the bytes that really arrive.
  if (Number(header('content-length')) > limit) throw new Error('Response is too large');
  const chunks: Buffer[] = [];
  let total = 0;
  for await (const chunk of response as AsyncIterable<Buffer>) {
    total += chunk.length;
    if (total > limit) throw new Error('Response is too large');
    chunks.push(chunk);
  }
  const encoding = header('content-encoding')?.toLowerCase().trim() ?? '';
  return { status, header, body: await decodeBody(Buffer.concat(chunks), encoding, limit) };
}

const DECODERS = new Map([
  ['gzip', promisify<Buffer, { maxOutputLength: number }, Buffer>(gunzip)],
  ['deflate', promisify<Buffer, { maxOutputLength: number }, Buffer>(inflate)],
  ['br', promisify<Buffer, { maxOutputLength: number }, Buffer>(brotliDecompress)],
]);

async function decodeBody(bytes: Buffer, encoding: string, limit: number): Promise<Buffer> {
  if (!encoding || encoding === 'identity') return bytes;
  const decode = DECODERS.get(encoding);
  // Allows one byte more than the limit, so decoding stops early on a body that expands hugely.
  // Exactly the limit passes, one byte more is refused by the length check below, and anything
  // larger fails in zlib. An unknown encoding has no decoder and ends in the first error.
  const decoded = await decode?.(bytes, { maxOutputLength: limit + 1 }).catch(() => undefined);
  if (!decoded) throw new Error('Invalid or oversized compressed response');
  if (decoded.length > limit) throw new Error('Response is too large');
  return decoded;
}
