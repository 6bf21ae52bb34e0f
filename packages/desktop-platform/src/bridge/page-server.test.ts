/*
 * Drives a real PageServer with a single PageLine over loopback and checks what it serves and whom
 * it refuses. The tests share that server, its line and a temporary folder. Since the server runs
 * inside the test process, an unhandled error in it would hit the whole run.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { packFrame, unpackFrame } from './frames';
import { PAGE_HOST, PAGE_ORIGIN, PageLine, PageServer } from './page-server';

const folder = mkdtempSync(join(tmpdir(), 'pages-'));
const line = new PageLine({
  onCall: async () => null,
  onSend: () => {},
  onSync: (channel) => `answer to ${channel}`,
});
let server: PageServer;
let port: number;

beforeAll(async () => {
  for (const name of ['pages', 'sounds']) mkdirSync(join(folder, name));
  writeFileSync(join(folder, 'pages/index.html'), 'страница');
  writeFileSync(join(folder, 'sounds/ring.mp3'), 'звук');
  // Lies beside the two served folders, not inside them, so an answer with this text would mean
  // that a path had climbed out.
  writeFileSync(join(folder, 'secret.txt'), 'тайна');
  server = new PageServer(
    {
      pagesFolder: join(folder, 'pages'),
      folders: { sounds: join(folder, 'sounds') },
      contentSecurityPolicy: "default-src 'self'",
    },
    () => undefined,
  );
  // Before this the server would answer even the line's right token with 403.
  server.addLine(line);
  port = await server.listen();
});
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

interface Ask {
  method?: string;
  headers?: Record<string, string>;
  body?: Uint8Array;
}

/**
 * The path goes out as written, dots and escapes included. A test may override the Host; by
 * default it is the one name that the server does not answer with 421.
 */
function ask(path: string, { method = 'GET', headers = {}, body }: Ask = {}) {
  return new Promise<{ status: number; body: Buffer }>((resolve, reject) => {
    const asked = request(
      { port, path, method, headers: { host: PAGE_HOST, ...headers } },
      async (response) => {
        const chunks: Buffer[] = [];
        for await (const chunk of response) chunks.push(chunk);
        resolve({ status: response.statusCode ?? 0, body: Buffer.concat(chunks) });
      },
    );
    asked.on('error', reject).end(body);
  });
}

// "/" resolves to the pages folder itself, which is no file below it. The dots of "/../" and
// "/%2e%2e/" vanish when the URL is parsed, which leaves a missing pages/secret.txt; "..%2f"
// survives until decoding and then fails the check against the root. "constructor" is no own key
// of the shared folders, and a lone "%" cannot be decoded, hence 400.
test.each([
  ['/index.html?query=1', 200, 'страница'],
  ['/sounds/ring.mp3', 200, 'звук'],
  ['/gone.html', 404, ''],
  ['/', 404, ''],
  ['/../secret.txt', 404, ''],
  ['/%2e%2e/secret.txt', 404, ''],
  ['/sounds/..%2f..%2fsecret.txt', 404, ''],
  ['/constructor/index.html', 404, ''],
  ['/%', 400, ''],
])('answers %s with %i', async (path, status, text) => {
  const answer = await ask(path);
  expect([answer.status, answer.body.toString()]).toEqual([status, text]);
});

test('closes a file whose reader goes away in the middle', async () => {
  // Far more than socket buffers usually hold, so the server still has the file open when the
  // headers arrive.
  writeFileSync(join(folder, 'pages/long.js'), Buffer.alloc(20_000_000));
  const asked = request({ port, path: '/long.js', headers: { host: PAGE_HOST } }).end();
  const [response] = await once(asked, 'response');
  // Server and test share a process, so its own descriptors show the server's open files. Reading
  // /proc ties this test to Linux.
  const openFiles = () => spawnSync('ls', ['-l', `/proc/${process.pid}/fd`]).stdout.toString();
  expect(openFiles()).toContain('long.js');
  response.destroy();
  await vi.waitFor(() => expect(openFiles()).not.toContain('long.js'));
});

test('answers nobody who was led here by another name', async () => {
  expect((await ask('/index.html', { headers: { host: 'evil.example' } })).status).toBe(421);
});

test('synchronous calls need the window’s token and the pages’ origin', async () => {
  const body = packFrame(['question', []]);
  const call = (token: string, origin: string, method = 'POST') =>
    ask('/.bridge', { method, headers: { origin, 'x-bridge-token': token }, body });
  const answer = await call(line.token, PAGE_ORIGIN);
  expect(unpackFrame(answer.body)).toBe('answer to question');
  // The PUT gets 403 and not 405, since the bridge path is dealt with before the general check of
  // methods.
  const refused = [
    await call('0'.repeat(64), PAGE_ORIGIN),
    await call(line.token, 'http://evil.example'),
    await call(line.token, PAGE_ORIGIN, 'PUT'),
  ];
  expect(refused.map(({ status }) => status)).toEqual([403, 403, 403]);
});

test('so does the bridge’s connection', async () => {
  // Hides the connect of node:net within this test. A refused handshake arrives as an error whose
  // message holds the status, so both outcomes resolve.
  const connect = (token: string, origin: string) =>
    new Promise((resolve) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}/.bridge/${token}`, { origin });
      socket.on('open', () => {
        socket.close();
        resolve('open');
      });
      socket.on('error', (error) => resolve(error.message));
    });
  expect(await connect(line.token, PAGE_ORIGIN)).toBe('open');
  expect(await connect(line.token, 'http://evil.example')).toContain('403');
  expect(await connect('constructor', PAGE_ORIGIN)).toContain('403');
});

test('a refused caller that breaks the connection hurts nobody', async () => {
  // The server ends its side after the 403. Half-open keeps ours from closing in reply, so the
  // reset below reaches the server as a broken connection.
  const socket = connect({ port, host: '127.0.0.1', allowHalfOpen: true });
  socket.write(`GET / HTTP/1.1\r\nHost: ${PAGE_HOST}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`);
  await once(socket, 'data');
  socket.resetAndDestroy();
  expect((await ask('/index.html')).status).toBe(200);
});

test.each([
  ['no list', null],
  ['no list either', { 0: 'send', 1: 'news', 2: [] }],
  ['of an unknown kind', ['shout', 'news', []]],
  ['without arguments', ['call', 1, 'question']],
  ['without a number', ['call', '1', 'question', []]],
])('a message that is %s ends its own connection only', async (_name, message) => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/.bridge/${line.token}`, { origin: PAGE_ORIGIN });
  await once(socket, 'open');
  socket.send(packFrame(message));
  // Waits for the server to drop the connection; were it left open, the test would run into its
  // time limit.
  await once(socket, 'close');
  expect((await ask('/index.html')).status).toBe(200);
});
