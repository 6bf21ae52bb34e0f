import { type LookupAddress, lookup } from 'node:dns';
import { get as getHttp, type IncomingMessage } from 'node:http';
import { get as getHttps } from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import {
  PREVIEW_HTML_LIMIT,
  PREVIEW_IMAGE_LIMIT,
  type PreviewResource,
  previewUrl,
} from '@nadri/shared/e2ee/link-preview';
import { SECOND } from '../core/time';

const MOST_REDIRECTS = 3;
const REQUEST_TIME = 4 * SECOND;

const notPublic = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 16],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  notPublic.addSubnet(network, prefix);
}
const publicIpv6 = new BlockList();
publicIpv6.addSubnet('2000::', 3, 'ipv6');

export function isPublicAddress(address: string): boolean {
  return isIP(address) === 6
    ? publicIpv6.check(address, 'ipv6')
    : isIP(address) === 4 && !notPublic.check(address);
}

/** Connects only when every address behind the name is public, and then to one of those that were checked. */
export const publicLookup: LookupFunction = (name, options, done) => {
  lookup(name, { all: true }, (error, addresses: LookupAddress[]) => {
    const [first] = addresses ?? [];
    if (error || !first || !addresses.every(({ address }) => isPublicAddress(address))) {
      return done(error ?? new Error('Not a public address'), '', 0);
    }
    if (options.all) done(null, addresses);
    else done(null, first.address, first.family);
  });
};

/** Fetches a page or picture for a link preview; null if it can't or must not be fetched. */
export async function publicFetch(raw: string, isImage: boolean): Promise<PreviewResource | null> {
  try {
    let url = previewUrl(raw);
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      const signal = AbortSignal.timeout(REQUEST_TIME);
      const response = await request(url, signal);
      const { statusCode = 0, headers } = response;
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        response.destroy();
        url = previewUrl(new URL(headers.location, url).href);
        continue;
      }
      const isReadable = statusCode >= 200 && statusCode < 300 && !headers['content-encoding'];
      const bytes = isReadable && (await read(response, isImage ? PREVIEW_IMAGE_LIMIT : PREVIEW_HTML_LIMIT));
      response.destroy();
      // A body of no stated length ends with its connection, also when that was cut off here.
      signal.throwIfAborted();
      return bytes ? { url: url.href, contentType: headers['content-type'] ?? '', bytes } : null;
    }
  } catch {
    // A preview is optional.
  }
  return null;
}

function request(url: URL, signal: AbortSignal): Promise<IncomingMessage> {
  const host = url.hostname;
  // An IP address in the link itself never goes through the lookup.
  if (url.port || !host.includes('.') || (isIP(host) && !isPublicAddress(host))) {
    throw new Error('Not a public address');
  }
  return new Promise((resolve, reject) => {
    const get = url.protocol === 'https:' ? getHttps : getHttp;
    get(
      url,
      {
        agent: false,
        lookup: publicLookup,
        signal,
        headers: { Accept: 'text/html,image/*', 'Accept-Encoding': 'identity' },
      },
      resolve,
    )
      .on('error', reject)
      // All that comes of a server that switches to another protocol.
      .on('close', () => reject(new Error('No response')));
  });
}

async function read(response: IncomingMessage, limit: number): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > limit) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
