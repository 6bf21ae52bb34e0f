import type { AddressInfo } from 'node:net';
import { createServer, type Server } from 'node:net';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { publicFetch } from './public-fetch';

let server: Server;
let answer: string;
/** Runs once the client has read something. */
let onAnswer = () => {};

// The real client, whose connections end at the test's server.
vi.mock('node:http', async (importOriginal) => {
  const original = await importOriginal<typeof import('node:http')>();
  const { connect } = await import('node:net');
  return {
    ...original,
    get: (url: URL, options: import('node:http').RequestOptions, done: () => void) => {
      const createConnection = () =>
        connect((server.address() as AddressInfo).port, '127.0.0.1').on('data', () => setImmediate(onAnswer));
      return original.get(url, { ...options, agent: undefined, defaultPort: 80, createConnection }, done);
    },
  };
});

beforeAll(async () => {
  server = createServer((socket) => {
    socket.on('error', () => {});
    socket.once('data', () => socket.write(answer));
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
});
afterAll(() => void server.close());

const page = 'HTTP/1.1 200 OK\r\nContent-Type: text/html\r\n';

it('gives nothing but what it has read to its end', async () => {
  answer = `${page}Content-Length: 5\r\n\r\nwhole`;
  expect(await publicFetch('http://a.example/', false)).toEqual({
    url: 'http://a.example/',
    contentType: 'text/html',
    bytes: Buffer.from('whole'),
  });
  answer = 'HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: other\r\n\r\n';
  expect(await publicFetch('http://a.example/', false)).toBeNull();

  const limit = new AbortController();
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
  onAnswer = () => limit.abort();
  // Without a stated length the body ends with the connection.
  answer = `${page}Connection: close\r\n\r\nhalf of`;
  expect(await publicFetch('http://a.example/', false)).toBeNull();
});
