import { createServer, type RequestListener, type Server } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { gzipSync } from 'node:zlib';
import { SERVICE_DOMAIN } from '@nadri/shared/configuration';
import { PREVIEW_HTML_LIMIT } from '@nadri/shared/e2ee/link-preview';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { desktopPreviewFetch } from './desktop-link-preview';

/** What each name resolves to, one result for each look-up; the last one stays. */
const names = new Map<string, string[][]>();
/** Where each request's connection would have gone. */
let connections: string[] = [];
let requests: string[] = [];
/** Runs once the client has read something. */
let onAnswer = () => {};
let listener: RequestListener;
let server: Server;

vi.mock('node:dns/promises', () => ({
  lookup: async (name: string) => {
    const answers = names.get(name) ?? [];
    const addresses = (answers.length > 1 ? answers.shift() : answers[0]) ?? [];
    return addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }));
  },
}));

// The real client, whose connections end at the test's server after asking where they should go.
vi.mock('node:http', async (importOriginal) => {
  const original = await importOriginal<typeof import('node:http')>();
  return {
    ...original,
    request: (url: URL, options: import('node:http').RequestOptions) =>
      original.request(url, {
        ...options,
        agent: undefined,
        defaultPort: 80,
        createConnection: () => {
          options.lookup?.(url.hostname, { all: true }, (_error, found) => {
            connections.push((found as { address: string }[]).map(({ address }) => address).join());
          });
          const socket = connect((server.address() as AddressInfo).port, '127.0.0.1');
          return socket.on('data', () => setImmediate(onAnswer));
        },
      }),
  };
});

beforeAll(async () => {
  server = createServer((request, response) => {
    requests.push(`${request.headers.host}${request.url}`);
    listener(request, response);
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  names.clear();
  names.set('a.example', [['93.184.216.34', '2606:2800::1']]);
  connections = [];
  requests = [];
  onAnswer = () => {};
  listener = (_request, response) => response.end('ok');
});

const redirectTo =
  (location: string): RequestListener =>
  (request, response) => {
    if (request.url !== '/start') return void response.end('ok');
    response.writeHead(302, { location }).write('a body that never ends');
  };

test('the connection goes to the address that was checked', async () => {
  names.set('a.example', [['93.184.216.34', '1.1.1.1'], ['127.0.0.1']]);
  listener = (_request, response) => response.writeHead(200, { 'content-type': 'Text/HTML ;x' }).end('ok');
  expect(await desktopPreviewFetch('http://a.example:80/x#part', false)).toEqual({
    url: 'http://a.example/x',
    contentType: 'text/html',
    bytes: Buffer.from('ok'),
  });
  expect(connections).toEqual(['93.184.216.34']);
});

describe('private addresses are never reached', () => {
  test('a name that turns private is refused at the next request', async () => {
    names.set('a.example', [['93.184.216.34'], ['127.0.0.1']]);
    listener = redirectTo('/next');
    expect(await desktopPreviewFetch('http://a.example/start', false)).toBeNull();
    expect(requests).toEqual(['a.example/start']);
  });

  test.each([
    'http://127.0.0.1/',
    'http://2130706433/',
    'http://[::1]/',
    'http://[::ffff:7f00:1]/',
    'http://inside.example/',
    'http://printer.lan/',
    'http://localhost./',
    'http://a.example:8080/',
    'http://user@a.example/',
    'file:///etc/passwd',
    'http://api.example/',
    `http://${SERVICE_DOMAIN}/`,
  ])('%s, directly or by redirect', async (target) => {
    names.set('inside.example', [['1.1.1.1', '10.0.0.1']]);
    names.set('printer.lan', [['1.1.1.1']]);
    names.set('api.example', [['1.1.1.1']]);
    listener = redirectTo(target);
    expect(await desktopPreviewFetch(target, false, 'http://api.example/v1')).toBeNull();
    expect(await desktopPreviewFetch('http://a.example/start', false, 'http://api.example/v1')).toBeNull();
    expect(requests).toEqual(['a.example/start']);
  });

  test.each([
    ['100.63.255.255', true],
    ['100.64.0.0', false],
    ['100.127.255.255', false],
    ['100.128.0.0', true],
    ['172.15.0.1', true],
    ['172.31.0.1', false],
    ['172.32.0.1', true],
    ['169.254.1.1', false],
    ['192.0.2.1', false],
    ['192.88.99.1', true],
    ['192.168.0.1', false],
    ['198.18.0.1', false],
    ['198.20.0.1', true],
    ['223.255.255.255', true],
    ['224.0.0.1', false],
    ['0.0.0.0', false],
    ['::', false],
    ['fe80::1', false],
    ['fc00::1', false],
    ['4000::1', false],
    ['2001:4860::8888', true],
    ['3fff::1', true],
    ['::ffff:808:808', true],
    ['::ffff:0:7f00:1', false],
    ['::ffff:127.0.0.1', false],
    ['nonsense', false],
  ])('%s is public: %s', async (address, isPublic) => {
    names.set('a.example', [[address]]);
    expect((await desktopPreviewFetch('http://a.example/', false)) !== null).toBe(isPublic);
    expect(connections).toEqual(isPublic ? [address] : []);
  });
});

test('three redirects are followed, a fourth is not', async () => {
  listener = (request, response) => {
    const left = Number(request.url?.slice(1));
    response.writeHead(left ? 301 : 200, left ? { location: `/${left - 1}` } : {}).end('ok');
  };
  expect((await desktopPreviewFetch('http://a.example/3', false))?.url).toBe('http://a.example/0');
  requests = [];
  expect(await desktopPreviewFetch('http://a.example/4', false)).toBeNull();
  expect(requests).toHaveLength(4);
});

test.each([
  ['gzip', gzipSync('привет'), 12],
  ['identity', Buffer.alloc(PREVIEW_HTML_LIMIT), PREVIEW_HTML_LIMIT],
  ['identity', Buffer.alloc(PREVIEW_HTML_LIMIT + 1), undefined],
  ['gzip', gzipSync(Buffer.alloc(PREVIEW_HTML_LIMIT)), PREVIEW_HTML_LIMIT],
  ['gzip', gzipSync(Buffer.alloc(PREVIEW_HTML_LIMIT + 1)), undefined],
  ['gzip', gzipSync(Buffer.alloc(50 * PREVIEW_HTML_LIMIT)), undefined],
  ['br', Buffer.from('damaged'), undefined],
  ['zstd', Buffer.from('x'), undefined],
])('a body in %s is bounded after decoding', async (encoding, body, size) => {
  listener = (_request, response) => {
    response.writeHead(200, { 'content-encoding': encoding });
    response.write(body.subarray(0, 10));
    response.end(body.subarray(10));
  };
  expect((await desktopPreviewFetch('http://a.example/', false))?.bytes.byteLength).toBe(size);
});

test('errors and broken responses give nothing', async () => {
  const answers: RequestListener[] = [
    (_request, response) => response.writeHead(404).end('x'),
    (_request, response) => response.writeHead(302).end(),
    (request) => request.socket.destroy(),
    (request) =>
      request.socket.write(
        'HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: other\r\n\r\n',
      ),
    (request, response) => {
      response.writeHead(200, { 'content-length': 10 }).write('x');
      setImmediate(() => request.socket.destroy());
    },
  ];
  for (const answer of answers) {
    listener = answer;
    expect(await desktopPreviewFetch('http://a.example/', false)).toBeNull();
  }
});

test('a body that was cut off by the time limit is not taken for a whole one', async () => {
  const limit = new AbortController();
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
  onAnswer = () => limit.abort();
  // Without a stated length the body ends with the connection.
  listener = ({ socket }) => socket.write('HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nhalf of');
  expect(await desktopPreviewFetch('http://a.example/', false)).toBeNull();
});
