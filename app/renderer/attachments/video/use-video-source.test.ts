/*
 * Checks that `authorizeVideo` turns an attachment's address, with or without `/playback`, into
 * the absolute playback address the service answers with, and rejects an unusable answer.
 */
import { expect, test } from 'vitest';
import { authorizeVideo } from './use-video-source';

const { signal } = new AbortController();
/**
 * Only the exact authorization address is answered; a request built differently gets a 404.
 */
const answering = (body: unknown) => async (url: string) =>
  url === 'https://api.test/attachments/1/playback-authorization'
    ? Response.json(body)
    : new Response(null, { status: 404 });

test.each(['https://api.test/attachments/1/playback', 'https://api.test/attachments/1'])(
  '%s is exchanged for an address that plays by itself',
  async (url) => {
    const fetch = answering({ playbackUrl: '/attachments/1/playback?signature=a' });
    expect(await authorizeVideo(url, fetch, signal)).toBe(
      'https://api.test/attachments/1/playback?signature=a',
    );
  },
);

// One answer lacks an address, the other names a foreign origin.
test.each([{}, { playbackUrl: 'https://elsewhere.test/video' }])('%o plays nothing', async (answer) => {
  const playing = authorizeVideo('https://api.test/attachments/1', answering(answer), signal);
  await expect(playing).rejects.toThrow('Invalid video URL');
});
