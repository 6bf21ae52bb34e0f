/*
 * Checks that closing the image viewer at a sign-out calls showMainWindow when the viewer is
 * visible, and not when it was hidden before. Both cases open one photo to the end; the second
 * then hides it.
 */
import { expect, it, vi } from 'vitest';
import type { HostContext } from '../host-services';
import { MemoryPlatform, type MemoryWindow } from '../testing/memory-platform';
import { ImageViewer } from './image-viewer';

it.each([
  ['brings the main window forward from a photo', false],
  ['does not when the photo was closed long ago', true],
])('a sign-out %s', async (_, isClosed) => {
  const platform = new MemoryPlatform('');
  const main = platform.windows.create({ width: 1, height: 1 } as never);
  const showMainWindow = vi.fn();
  const viewer = new ImageViewer({
    platform,
    apiOrigin: 'http://127.0.0.1:3000',
    mainWindow: () => main,
    showMainWindow,
    bridgeScript: () => '',
  } as unknown as HostContext);
  const opening = viewer.open({ images: [{ id: '1', url: '/attachments/1', alt: '' }], activeIndex: 0 });
  // open() first awaits the display's bounds, so its window exists once the pending promise
  // callbacks have run.
  await new Promise((resolve) => setImmediate(resolve));
  (platform.opened.at(-1) as MemoryWindow).finishLoading();
  await opening;
  if (isClosed) viewer.hide();
  // hide() itself calls showMainWindow, so the count must start anew before close().
  showMainWindow.mockClear();
  viewer.close({ restoreFocus: true });
  expect(showMainWindow).toHaveBeenCalledTimes(isClosed ? 0 : 1);
});
