/*
 * Sends one public route's answer through the real server twice, with and without gzip, and checks
 * that the content is equal, the size differs and the caching header agrees.
 */
import { gunzipSync } from 'node:zlib';
import { expect, it } from 'vitest';
import { corsRules } from './cors';
import { createHttpServer } from './http-server';
import type { Sessions } from './sessions';

it('compresses long answers for those who can read them', async () => {
  // An empty object can stand in for the sessions because a public route never verifies a token.
  const http = await createHttpServer(corsRules([]), {} as Sessions);
  // About 65 KB of JSON, well above the 8 KiB from which answers are compressed.
  const people = Array.from({ length: 2000 }, (_, number) => ({ name: `Участник ${number}` }));
  http.get('/people', { config: { public: true } }, async () => people);
  const ask = (encodings: string) =>
    http.inject({
      url: '/people',
      headers: { 'accept-encoding': encodings, origin: 'http://localhost' },
    });

  const short = await ask('gzip, deflate');
  expect(JSON.parse(gunzipSync(short.rawPayload).toString())).toEqual(people);
  const long = await ask('identity');
  expect(long.json()).toEqual(people);
  expect(short.rawPayload.length).toBeLessThan(long.rawPayload.length / 5);
  expect([short, long].map(({ headers }) => headers['vary'])).toEqual(
    Array(2).fill('Origin, Accept-Encoding'),
  );
  await http.close();
});
