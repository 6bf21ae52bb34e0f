/*
 * Runs fetchNadriPreview against a local HTTP server and validateNadriPreview on cards made by
 * hand. The server answers paths under /public/ with the JSON of `answer` and other paths with
 * zero bytes as described by `avatar`, and it notes each URL in `requests`. A test sets these
 * shared variables before it fetches, so the tests must run one after another.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { PUBLIC_WEB_ORIGIN } from '../configuration';
import { fetchNadriPreview, validateNadriPreview } from './nadri-link-preview';

const token = 'abcdefghij_klmnopq-12';
const link = `${PUBLIC_WEB_ORIGIN}/invite/${token}`;
const card = { version: 1, url: link, kind: 'group', name: 'Книги', description: null, memberCount: 3 };

let server: Server;
let origin: string;
let requests: string[];
let answer: unknown;
let avatar: { type: string; size: number };

beforeAll(async () => {
  server = createServer((request, response) => {
    requests.push(request.url ?? '');
    if (request.url?.startsWith('/public/')) return response.end(JSON.stringify(answer));
    return response.writeHead(200, { 'content-type': avatar.type }).end(Buffer.alloc(avatar.size));
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());
beforeEach(() => {
  requests = [];
  // The parameter after the semicolon must be dropped from the media type, and three zero bytes
  // give the base64 text AAAA.
  avatar = { type: 'image/png;x', size: 3 };
});

const active = (invite: object) => ({ status: 'active', invite: { ...card, ...invite } });

test('an older answer gives a whole community card', async () => {
  answer = {
    status: 'active',
    invite: {
      communityName: 'Н'.repeat(400),
      communityDescription: 'О нас',
      communityAvatar: '/community-avatars/a.png',
      memberCount: 0,
    },
  };
  expect(await fetchNadriPreview(link, origin)).toEqual({
    version: 1,
    url: link,
    kind: 'community',
    name: 'Н'.repeat(300),
    description: 'О нас',
    memberCount: 0,
    avatar: 'data:image/png;base64,AAAA',
  });
  // The order counts too: the card is read first, because it names the avatar's path.
  expect(requests).toEqual([`/public/invites/${token}`, '/community-avatars/a.png?preview=invite']);
});

// Each row spoils one thing in an otherwise good answer. The long member is dropped from a card,
// but its 65,536 letters and the rest of the JSON exceed the limit for the answer.
test.each([
  ['expired', { ...active({}), status: 'expired' }],
  ['blank name', active({ name: '  ' })],
  ['fractional count', active({ memberCount: 1.5 })],
  ['too large', active({ more: 'a'.repeat(65_536) })],
  ['not a record', null],
])('no card: %s', async (_, given) => {
  answer = given;
  expect(await fetchNadriPreview(link, origin)).toBeNull();
});

// The last number tells where the avatar was refused: 2 means after it was requested, because of
// its type or size, and 1 means that its path was never requested.
test.each([
  ['/group-avatars/a.png', 'IMAGE/png', 3, 2],
  ['/group-avatars/a.png', 'image/png', 131_073, 2],
  ['/group-avatars/a.png', 'image/png', 0, 2],
  ['/group-avatars/../users/me', 'image/png', 3, 1],
  ['https://elsewhere.example/a.png', 'image/png', 3, 1],
])('the card does without the avatar %s (%s, %i bytes)', async (path, type, size, requestCount) => {
  answer = active({ avatar: path });
  avatar = { type, size };
  // toEqual ignores members that are undefined, so `card` needs no avatar entry.
  expect(await fetchNadriPreview(link, origin)).toEqual(card);
  expect(requests).toHaveLength(requestCount);
});

test('other links cause no request', async () => {
  expect(await fetchNadriPreview(`${link}?chat=1`, origin)).toBeNull();
  expect(requests).toEqual([]);
});

test('a stored card must be whole', () => {
  expect(validateNadriPreview({ ...card, more: 1 })).toEqual(card);
  // An absent description must be null and an absent avatar undefined; the other way round is
  // refused.
  const changes = [
    { description: undefined },
    { avatar: null },
    { avatar: 'https://a.example/a.png' },
    { kind: 'chat' },
    { url: 'https://a.example' },
  ];
  for (const change of changes) {
    expect(() => validateNadriPreview({ ...card, ...change })).toThrow('SECURITY_NADRI_PREVIEW');
  }
});
