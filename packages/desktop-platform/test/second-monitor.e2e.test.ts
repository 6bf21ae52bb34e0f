/*
 * Shares the second of two monitors with a page and checks the size of the picture that arrives.
 * The host names 'screen:1' by itself, and the page keeps the track and a playing video as
 * globals, so that later evaluations can change the constraints and read the result. The monitor
 * is upright, 600 by 800, so a wide wish shows whether the picture is shrunk whole or cut.
 */
import { expect, test } from 'vitest';
import { TestDesktop } from '../src/system/test-desktop';
import { inPage, OPEN_BRIDGE, startPlatform } from './start';

test('shares a second monitor whole, within the size that the page asks for', async () => {
  const desktop = await TestDesktop.start('1280x800', '600x800');
  const platform = await startPlatform({ headless: false });
  try {
    const window = platform.windows.create({
      ...{ x: 0, y: 0, width: 800, height: 600, minWidth: 360, minHeight: 480 },
      title: 'Проба окна',
      backgroundColor: '#17163f',
      show: true,
      titleBar: 'overlay',
      bridgeScript: OPEN_BRIDGE,
    });
    await window.loadPage('index.html');
    platform.capture.setRequestHandler(async () => ({ sourceId: 'screen:1', systemAudio: false }));
    const within = (width: number, height: number) =>
      JSON.stringify({ width: { ideal: width, max: width }, height: { ideal: height, max: height } });
    const size = await inPage(
      window,
      `navigator.mediaDevices.getDisplayMedia({ video: ${within(640, 400)} }).then(async (stream) => {
        globalThis.track = stream.getVideoTracks()[0];
        const { width, height } = track.getSettings();
        globalThis.video = Object.assign(document.createElement('video'), { srcObject: stream, muted: true });
        await video.play();
        return [width, height];
      })`,
    );
    // The height decides: 400 is half of 800, so 600 becomes 300, well below the allowed 640.
    expect(size).toEqual([300, 400]);
    const shown = () => inPage(window, '[video.videoWidth, video.videoHeight]');
    await expect.poll(shown).toEqual([300, 400]);
    // First the width decides: 120 is a fifth of 600, so 800 becomes 160. The second wish exceeds
    // the monitor both ways, and the picture keeps its own size instead of growing.
    for (const [wish, expected] of [
      [within(120, 1000), [120, 160]],
      [within(1920, 1080), [600, 800]],
    ] as const) {
      await inPage(window, `track.applyConstraints(${wish})`);
      await expect.poll(shown).toEqual(expected);
    }
  } finally {
    await platform.stop();
    await desktop.stop();
  }
});
