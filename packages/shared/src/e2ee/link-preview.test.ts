/*
 * Checks how a link preview is built on the sender's device and how a received one is checked.
 * Most tests give `fetchLocalLinkPreview` a local `PreviewFetcher`, so each case sets the page,
 * content type and size itself and needs no network. The last group runs `browserPreviewFetch`
 * against an HTTP server on the loopback address, which is closed after each test. `toEqual`
 * treats an undefined field like a missing one, so expected previews simply leave out what was not
 * found.
 */
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { SERVICE_DOMAIN } from '../configuration';
import {
  browserPreviewFetch,
  clean,
  fetchLocalLinkPreview,
  PREVIEW_HTML_LIMIT,
  PREVIEW_IMAGE_LIMIT,
  type PreviewFetcher,
  type PreviewResource,
  previewUrl,
  validatePreview,
} from './link-preview';

// The first link has 18 + 2031 = 2049 characters, one over the limit. Capitals and a trailing dot
// don't hide the service's domain, as the host is lower-cased and loses its dot before it is
// compared. The prefix `not` makes a different domain, because the suffix check includes the dot.
test.each([
  [`https://a.example/${'a'.repeat(2031)}`, false],
  ['ftp://a.example/', false],
  ['https://user@a.example/', false],
  [`https://${SERVICE_DOMAIN}/`, false],
  [`https://x.${SERVICE_DOMAIN.toUpperCase()}./`, false],
  [`https://not${SERVICE_DOMAIN}/`, true],
  ['http://a.example/', true],
])('%.60s may be previewed: %s', (link, accepted) => {
  if (accepted) expect(previewUrl(link).href).toBe(link);
  else expect(() => previewUrl(link)).toThrow('PREVIEW_URL');
});

// Decimal references are decoded first and named ones in a single later pass, so `&amp;lt;` ends
// as `&lt;` and not as a bracket. Hexadecimal references stay as written. 55357 is half a
// surrogate pair and 99999999999 lies beyond Unicode, so both become spaces.
test.each([
  ['a <b\n>bold</b> &lt;i&gt; c', 'a bold i c'],
  ['&amp;lt; &#1071;&#x42F; &#128512; &#55357;! &#99999999999;?', '&lt; Я&#x42F; 😀 ! ?'],
  ['a < b', 'a b'],
  ['  ', undefined],
  [null, undefined],
])('clean text of %s', (html, text) => {
  expect(clean(html)).toBe(text);
});

// The emoji takes two UTF-16 units, so the text is 4 long. With a maximum of 3 the last unit kept
// would be the emoji's first half, and the cut moves back to 2.
test('a cut never leaves half an emoji', () => {
  expect(clean('ab😀', 3)).toBe('ab');
  expect(clean('ab😀', 4)).toBe('ab😀');
});

/**
 * The address differs from the requested link, as after a redirect: relative picture addresses
 * must resolve against this one.
 */
const page = (html: string, changes: Partial<PreviewResource> = {}): PreviewResource => ({
  url: 'https://a.example/final/',
  contentType: 'text/html;charset=utf-8',
  bytes: new TextEncoder().encode(html),
  ...changes,
});
const build = (html: string) => fetchLocalLinkPreview('https://www.a.example/x', async () => page(html));

describe('reading a page', () => {
  // An unquoted or multi-line value counts as missing, so the title element is used; an empty one
  // counts as present and blocks that fallback. `property` wins over `name`, the first tag with a
  // key wins over later ones, but within one tag the last repeated attribute wins.
  test.each([
    [`<META Property="OG:Title" content='A "b"'><title>T</title>`, 'A "b"'],
    ['<meta content=x name="og:title"><meta name="og:title" content="B"><title\n>T\n2</title>', 'T 2'],
    ['<meta property="og:title" content=""><title>T</title>', undefined],
    ['<meta name="og:title" property="x" content="A"><title>T</title>', 'T'],
    ['<meta property = "og:title" content="A\nB"><title>T</title>', 'T'],
    ['<meta property="og:title" content="A" CONTENT="B">', 'B'],
    ['<metadata property="og:title" content="A">', undefined],
  ])('title of %s', async (html, title) => {
    expect(await build(html)).toEqual({ url: 'https://www.a.example/x', domain: 'a.example', title });
  });

  test.each([
    '<',
    '<meta ',
    '<meta a',
    '<meta a="',
    '<meta a=\'b" c=',
    '<title>',
    '<title',
    '</title ',
    '&#1',
    ' ',
    'a=\'"',
  ])('the largest page of only %j takes linear time', async (part) => {
    const html = part.repeat(Math.floor(PREVIEW_HTML_LIMIT / part.length));
    // A scan with quadratic cost takes many seconds on such pages, which exceeds the test's time limit.
    for (const end of ['', '>', '"></title>']) expect(await build(html + end)).toBeTruthy();
  });

  test('other types and the backend are never shown', async () => {
    const asked: string[] = [];
    const answer =
      (contentType: string): PreviewFetcher =>
      async (url) => {
        asked.push(url);
        return page('<title>T</title>', { contentType });
      };
    const link = 'https://a.example/';
    expect(await fetchLocalLinkPreview(link, answer('text/plain'))).toBeNull();
    // The type must be followed directly by a semicolon or the end, so the space makes this one
    // fail.
    expect(await fetchLocalLinkPreview(link, answer('text/html ;x'))).toBeNull();
    expect(await fetchLocalLinkPreview(link, answer('Application/XHTML+xml;x'))).toMatchObject({
      title: 'T',
    });
    // Emptied in place, because `answer` keeps writing to this same array.
    asked.length = 0;
    expect(await fetchLocalLinkPreview(link, answer('text/html'), 'https://a.example/api')).toBeNull();
    expect(await fetchLocalLinkPreview('nonsense', answer('text/html'))).toBeNull();
    expect(asked).toEqual([]);
  });

  // Three zero bytes are `AAAA` in base64. Wrong type, excess size and an empty body are found
  // only after the request; the service's domain and the backend's origin are refused before it,
  // so `requested` is undefined there.
  test.each([
    ['/p.png', 'https://a.example/p.png', 'image/PNG;x', 3, 'data:image/png;base64,AAAA'],
    ['p.svg', 'https://a.example/final/p.svg', 'image/svg+xml', 3, undefined],
    ['p.png', 'https://a.example/final/p.png', 'image/png', PREVIEW_IMAGE_LIMIT + 1, undefined],
    ['p.png', 'https://a.example/final/p.png', 'image/png', 0, undefined],
    [`https://${SERVICE_DOMAIN}/p.png`, undefined, 'image/png', 3, undefined],
    ['https://api.example/p.png', undefined, 'image/png', 3, undefined],
  ])('picture %s', async (address, requested, contentType, size, imageUrl) => {
    let picture: string | undefined;
    const fetcher: PreviewFetcher = async (url, image) => {
      if (!image) return page(`<title>T</title><meta name="twitter:image" content="${address}">`);
      picture = url;
      return { url, contentType, bytes: new Uint8Array(size) };
    };
    const preview = await fetchLocalLinkPreview('https://a.example/', fetcher, 'https://api.example');
    expect(preview).toMatchObject({ title: 'T' });
    expect([picture, preview?.imageUrl]).toEqual([requested, imageUrl]);
  });
});

test('a message goes out with what was read in time', async () => {
  // Must come before the calls, so that their timeout is set on the fake clock.
  vi.useFakeTimers();
  const never = new Promise<null>(() => {});
  const html = '<title>T</title><meta property="og:image" content="/p.png">';
  const previews = Promise.all([
    fetchLocalLinkPreview('https://a.example/', async (_, image) => (image ? never : page(html))),
    fetchLocalLinkPreview('https://a.example/', () => never),
  ]);
  // Fires the one timeout that page and picture share: the first call loses only its picture, the
  // second has no page and gives null.
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(await previews).toEqual([{ url: 'https://a.example/', domain: 'a.example', title: 'T' }, null]);
});

test('a received snapshot keeps its known fields alone', () => {
  const snapshot = { url: 'https://a.example/', domain: 'a.example', title: 'a'.repeat(300) };
  expect(validatePreview({ ...snapshot, more: 1 })).toEqual(snapshot);
  expect(validatePreview(null)).toBeUndefined();
  expect(validatePreview({ ...snapshot, imageUrl: 'data:image/png;base64,AA==' })).toBeTruthy();
  for (const changes of [
    { title: 'a'.repeat(301) },
    { imageUrl: 'https://a.example/p.png' },
    { domain: 1 },
  ]) {
    expect(() => validatePreview({ ...snapshot, ...changes })).toThrow('SECURITY_PREVIEW');
  }
  // All field checks pass here, so the error comes from `previewUrl` and has its own name.
  expect(() => validatePreview({ ...snapshot, url: `https://${SERVICE_DOMAIN}` })).toThrow('PREVIEW_URL');
});

describe('fetching from the page', () => {
  let server: Server | undefined;
  afterEach(() => server?.close());
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  async function serve(listener: RequestListener): Promise<string> {
    server = createServer(listener).listen(0, '127.0.0.1');
    await new Promise((resolve) => server?.once('listening', resolve));
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  }

  test('bodies are bounded and redirects not followed', async () => {
    const requests: string[] = [];
    const origin = await serve((request, response) => {
      requests.push(request.url ?? '');
      // The path steers the answer: `declared-5` means kind `declared` with a body of 5 bytes, and
      // without a size the body is 1 byte.
      const [kind, size] = (request.url ?? '').slice(1).split('-');
      if (kind === 'redirect') response.writeHead(302, { location: '/stream-1' });
      if (kind === 'missing') response.writeHead(404);
      if (kind === 'declared') response.writeHead(200, { 'content-length': size });
      response.end(Buffer.alloc(Number(size ?? 1)));
    });
    const sizeOf = async (path: string, image = false) =>
      (await browserPreviewFetch(origin + path, image))?.bytes.byteLength;
    expect(await sizeOf(`stream-${PREVIEW_HTML_LIMIT}`)).toBe(PREVIEW_HTML_LIMIT);
    expect(await sizeOf(`stream-${PREVIEW_HTML_LIMIT + 1}`)).toBeUndefined();
    expect(await sizeOf(`declared-${PREVIEW_IMAGE_LIMIT + 1}`, true)).toBeUndefined();
    expect(await sizeOf('missing')).toBeUndefined();
    requests.length = 0;
    expect(await sizeOf('redirect')).toBeUndefined();
    expect(requests).toEqual(['/redirect']);
    // The address is checked outside the `try`, so a refused link rejects, while a failed request
    // gives null.
    await expect(browserPreviewFetch(`https://${SERVICE_DOMAIN}/`, false)).rejects.toThrow('PREVIEW_URL');
  });
});
