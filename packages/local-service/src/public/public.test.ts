/*
 * Checks the pages and routes that need no account, link previews and connection reports, over
 * HTTP against one service shared by the tests. That service gets a fetcher that answers from a
 * small table, so the preview test opens no outside connection. The address test calls the real
 * fetch function directly instead. Since nothing is reset between tests, what one of them stores
 * remains there for the next.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';
import { isPublicAddress, publicFetch } from './public-fetch';

const PAGES: Record<string, string> = {
  'https://news.example/a': '<title>Новости &amp; погода</title><meta name="description" content="Утро">',
};
let service: LocalService;
let anna: TestClient;

beforeAll(async () => {
  service = await startTestService({
    // An unknown address gives null, the same result as a real fetch that failed; the 404 expected
    // further down depends on it.
    previewFetcher: async (url) =>
      PAGES[url] === undefined
        ? null
        : { url, contentType: 'text/html', bytes: new TextEncoder().encode(PAGES[url]) },
  });
  anna = await TestClient.register(service.origin);
});
afterAll(() => service.close());

it('offers a complete emoji list and says when it is unchanged', async () => {
  const visitor = new TestClient(service.origin);
  const { body, headers } = await visitor.get('/emojis');
  expect(body.emojis.length).toBeGreaterThan(1500);
  // A set drops duplicates, so equal sizes prove that no emoji is listed twice.
  expect(new Set(body.emojis.map(({ emoji }: { emoji: string }) => emoji)).size).toBe(body.emojis.length);
  const isComplete = ({ emoji, nameEn, nameRu, sortOrder }: Record<string, unknown>) =>
    Boolean(emoji && nameEn && nameRu) && typeof sortOrder === 'number';
  expect(body.emojis.every(isComplete)).toBe(true);

  const etag = headers.get('etag') ?? '';
  // Sending the etag back must give 304 with that same etag, which lets a client keep its copy of
  // the list.
  const unchanged = await visitor.get('/emojis', { 'If-None-Match': etag });
  expect([unchanged.status, unchanged.headers.get('etag')]).toEqual([304, etag]);
});

it('previews a link and gives nothing for one it can not read', async () => {
  const preview = (url: string) => anna.get(`/chats/link-preview?url=${encodeURIComponent(url)}`);
  expect((await preview('https://news.example/a')).body).toMatchObject({
    domain: 'news.example',
    title: 'Новости & погода',
    description: 'Утро',
  });
  expect((await preview('https://news.example/b')).status).toBe(404);
});

it('never fetches a preview from this machine or its network', async () => {
  const addresses = [
    '8.8.8.8',
    '127.0.0.1',
    '10.1.2.3',
    '172.31.0.1',
    '172.32.0.1',
    '192.168.1.1',
    '::1',
    '2001:4860::8',
  ];
  expect(addresses.filter(isPublicAddress)).toEqual(['8.8.8.8', '172.32.0.1', '2001:4860::8']);
  const port = new URL(service.origin).port;
  for (const url of [
    service.origin,
    `http://localhost:${port}/health`,
    'http://127.0.0.1/',
    'http://0x7f.1/',
  ]) {
    expect(await publicFetch(url, false)).toBeNull();
  }
});

it('publishes the legal documents and escapes what it shows', async () => {
  const visitor = new TestClient(service.origin);
  expect(String((await visitor.get('/legal/terms/1.1')).body)).toContain('Пользовательское соглашение');
  // Only the current version of a document is served, so an old number gives 404 although the
  // document exists.
  expect((await visitor.get('/legal/terms/0.1')).status).toBe(404);
  const page = String((await visitor.get(`/u/${encodeURIComponent('<script>')}`)).body);
  expect(page).not.toContain('<script>');
});

it('keeps valid connection reports and skips the rest of a batch', async () => {
  const event = {
    schema_version: 1,
    timestamp_utc: new Date().toISOString(),
    event_name: 'call_ended',
    level: 'info',
    connection_trace_id: 'trace',
    connection_attempt_id: 'attempt',
    attempt_number: 1,
    scenario: 'direct_call',
    app_version: '1.3.12',
    release_channel: 'stable',
    platform: 'Linux',
    os_version: 'Linux',
    build_type: 'production',
    online: true,
    network_change_detected: false,
    source: 'client',
  };
  // One valid event, one with an unknown field, one with a source other than the client and one
  // that is no object. The batch is accepted, but only the first is stored.
  const events = [event, { ...event, secret: 'x' }, { ...event, source: 'server' }, 1];
  expect((await anna.post('/connection-telemetry/events', { events })).status).toBe(202);
  expect((await anna.post('/connection-telemetry/events', { events: 'x' })).status).toBe(400);
  const stored = service.service.database.all<{ event: string }>('SELECT event FROM connectionEvents');
  expect(stored.map((row) => JSON.parse(row.event))).toMatchObject([{ event_name: 'call_ended' }]);
});
