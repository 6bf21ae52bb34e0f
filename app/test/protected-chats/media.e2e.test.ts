/*
 * Runs prepareEncryptedAttachment in a real browser page and checks the envelopes that it returns
 * for pictures and videos. esbuild bundles the function in memory, a local HTTP server hands it
 * out as a module script, and that script puts it on globalThis, where the callbacks of
 * page.evaluate find it. These callbacks run in the page and not in the test process, so they get
 * the chat id as an argument and return plain data.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../../../packages/desktop-platform/src/engine/find-browser';
import type {
  AttachmentItem,
  prepareEncryptedAttachment,
} from '../../renderer/content/prepare-encrypted-attachment';

/**
 * Only a type for the compiler: the value exists in the page, so it can be used nowhere but inside
 * page.evaluate.
 */
declare const prepare: typeof prepareEncryptedAttachment;

let server: Server;
let browser: Browser;
let page: Page;

/** Pictures and videos can only be measured where there is a browser. */
beforeAll(async () => {
  const entry = join(import.meta.dirname, '../../renderer/content/prepare-encrypted-attachment.ts');
  const contents = `import { prepareEncryptedAttachment } from ${JSON.stringify(entry)};
    globalThis.prepare = prepareEncryptedAttachment;`;
  // Code from stdin has no folder of its own, so esbuild is told from where to resolve imports.
  const stdin = { contents, resolveDir: import.meta.dirname };
  const { outputFiles } = await build({
    stdin,
    bundle: true,
    write: false,
    format: 'esm',
    platform: 'browser',
  });
  server = createServer((request, response) => {
    // Every other path gets the page, whatever else the browser may ask for.
    const isScript = request.url === '/script.js';
    response.setHeader('Content-Type', isScript ? 'text/javascript' : 'text/html');
    response.end(isScript ? outputFiles[0]!.text : '<script type="module" src="script.js"></script>');
  });
  // Port 0 lets the system choose a free one, which server.address() tells once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  browser = await chromium.launch({
    executablePath: findBrowser({ setting: process.env['NADRI_BROWSER'], path: process.env['PATH'] }),
    args: ['--no-sandbox'],
  });
  page = await browser.newPage();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  await page.waitForFunction(() => 'prepare' in globalThis);
});
afterAll(async () => {
  // The question marks let this run after a set-up that stopped before the browser or the server
  // existed.
  await browser?.close();
  server?.close();
});

const chatId = '00000000-0000-4000-8000-000000000001';

test('a large picture is sent as a smaller one under its own name, unless it is sent as a file', async () => {
  const [media, file] = await page.evaluate(async (id) => {
    // The longer side is brought down to 1920, a factor of 1920 / 4000 = 0.48, and the height
    // follows with 3000 × 0.48 = 1440.
    const canvas = new OffscreenCanvas(4000, 3000);
    canvas.getContext('2d')!.fillRect(0, 0, 2000, 1500);
    const picture = new File([await canvas.convertToBlob()], 'Закат.png', { type: 'image/png' });
    const send = async (displayMode: AttachmentItem['displayMode']) =>
      (await prepare(id, { file: picture, displayMode })).envelope;
    return [await send('media'), await send('file')];
  }, chatId);
  const name = { originalName: 'Закат.png', type: 'image' };
  expect(media).toMatchObject({ ...name, mimeType: 'image/webp', width: 1920, height: 1440 });
  expect(file).toMatchObject({ ...name, mimeType: 'image/png' });
  // Sent as a file, the picture keeps its PNG type and is not measured, though its type is still
  // image.
  expect(file).not.toHaveProperty('width');
});

test('a video gets its size and a poster; one that cannot be played is sent without', async () => {
  const [playable, broken] = await page.evaluate(async (id) => {
    const canvas = document.createElement('canvas');
    Object.assign(canvas, { width: 960, height: 540 });
    const context = canvas.getContext('2d')!;
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm' });
    const pieces: Blob[] = [];
    recorder.ondataavailable = ({ data }) => pieces.push(data);
    // Hands over a piece about every 100 ms, so that the loop below can see the recording grow.
    recorder.start(100);
    // A busy machine records its first picture late; before that there is only a header.
    for (let frame = 0; new Blob(pieces).size < 1000; frame++) {
      // A canvas stream gets a new picture only when something is painted, so each round draws the
      // square 10 pixels further on.
      context.fillRect(frame * 10, 0, 100, 100);
      await new Promise((resolve) => setTimeout(resolve, 40));
    }
    // The recorder gives out its last piece before it reports the stop, so pieces is complete
    // after this.
    await new Promise((resolve) => {
      recorder.onstop = resolve;
      recorder.stop();
    });
    // The files are made without a MIME type, so the video/webm expected below can not come from
    // the file's own type.
    const send = async (content: Blob[]) =>
      prepare(id, { file: new File(content, 'ролик.webm'), displayMode: 'media' });
    const results = [await send(pieces), await send([new Blob(['no video'])])];
    // Only the number of objects is returned: two where the envelope has a thumbnail, one for the
    // video that can not be played.
    return results.map(({ envelope, objects }) => ({ envelope, objects: objects.length }));
  }, chatId);
  expect(playable).toMatchObject({
    objects: 2,
    envelope: {
      type: 'video',
      mimeType: 'video/webm',
      width: 960,
      height: 540,
      thumbnail: { originalName: 'preview', mimeType: 'image/jpeg' },
    },
  });
  expect(broken).toMatchObject({ objects: 1, envelope: { type: 'video' } });
});

test('a damaged picture is sent as a file', async () => {
  const envelope = await page.evaluate(async (id) => {
    const file = new File(['no picture'], 'фото.png', { type: 'image/png' });
    return (await prepare(id, { file, displayMode: 'media' })).envelope;
  }, chatId);
  // It was to be shown as media, but the display mode falls back to file while name and MIME type
  // stay.
  expect(envelope).toMatchObject({ originalName: 'фото.png', mimeType: 'image/png', displayMode: 'file' });
});
