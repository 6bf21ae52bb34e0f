import { expect, test } from 'vitest';
import { TestDesktop } from '../src/system/test-desktop';
import { inPage, OPEN_BRIDGE, startPlatform } from './start';

test('shares a second monitor at the size that the page asks for', async () => {
  const desktop = await TestDesktop.start('1280x800', '1024x768');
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
    const size = await inPage(
      window,
      `navigator.mediaDevices.getDisplayMedia({ video: true }).then(async (stream) => {
        const [track] = stream.getTracks();
        await track.applyConstraints({ width: { ideal: 512, max: 512 }, height: { ideal: 384, max: 384 } });
        const video = Object.assign(document.createElement('video'), { srcObject: stream, muted: true });
        await video.play();
        while (video.videoWidth > 512) await new Promise((resolve) => setTimeout(resolve, 50));
        track.stop();
        return [video.videoWidth, video.videoHeight];
      })`,
    );
    expect(size).toEqual([512, 384]);
  } finally {
    await platform.stop();
    await desktop.stop();
  }
});
