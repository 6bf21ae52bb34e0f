/*
 * Checks the size of sent pictures and the life of the pumps that feed separate windows. Media and
 * canvas are stubbed so that each grab succeeds, and fake timers let the tests count pictures over
 * an exact second.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { VideoStream } from '../voice-channel';
import { frameSize, StreamViewers } from './stream-viewers';

test.each([
  [1920, 1080, 1280, 720],
  [2560, 1440, 1280, 720],
  [1280, 1024, 1280, 1024],
  [800, 600, 800, 600],
  [0, 0, 1280, 720],
])('sends pictures of %i × %i as %i × %i', (width, height, sentWidth, sentHeight) => {
  // Only the width is limited: 2560 × 1440 is halved, while 1280 × 1024 keeps its height. Zeros
  // fall back to 1280 × 720.
  expect(frameSize(width, height)).toEqual({ width: sentWidth, height: sentHeight });
});

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('MediaStream', class {});
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => ({ drawImage() {} });
      convertToBlob = async () => ({ arrayBuffer: async () => new ArrayBuffer(1) });
    },
  );
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue();
  // 4 is HAVE_ENOUGH_DATA; below HAVE_CURRENT_DATA the pump would skip every picture.
  vi.spyOn(HTMLMediaElement.prototype, 'readyState', 'get').mockReturnValue(4);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * Each call makes a new track under the same id, which keep() takes for a stream returning after
 * an interruption.
 */
const screenStream = () =>
  ({ id: 'screen', track: { mediaStreamTrack: { readyState: 'live' } } }) as unknown as VideoStream;

function openViewers() {
  const platform = {
    openStreamViewer: vi.fn(async () => true),
    sendStreamViewerFrame: vi.fn(),
    endStreamViewer: vi.fn(),
    onStreamViewerClosed: (listener: (id: string) => void) => {
      closed = listener;
      return () => {};
    },
  };
  let closed = (_: string) => {};
  const viewers = new StreamViewers(platform);
  viewers.start();
  /** How many pictures are sent in a second. */
  const pictures = async () => {
    // The first one is sent at once.
    await vi.advanceTimersByTimeAsync(0);
    // Forgets the immediate picture, leaving 1000 / 100 = 10 from the timer.
    platform.sendStreamViewerFrame.mockClear();
    await vi.advanceTimersByTimeAsync(1000);
    return platform.sendStreamViewerFrame.mock.calls.length;
  };
  return { viewers, platform, pictures, closeWindow: () => closed('screen') };
}

test('feeds a window ten times a second, however often it is opened, until the user closes it', async () => {
  const { viewers, platform, pictures, closeWindow } = openViewers();
  const stream = screenStream();
  // The second call finds the pump of the first and starts none; two pumps would give 20.
  await Promise.all([viewers.open(stream, 'Олег', 'Планёрка'), viewers.open(stream, 'Олег', 'Планёрка')]);
  expect(await pictures()).toBe(10);
  closeWindow();
  expect(await pictures()).toBe(0);
  expect(platform.endStreamViewer).not.toHaveBeenCalled();
});

test('goes on when the stream comes back, and ends with the stream', async () => {
  const { viewers, platform, pictures } = openViewers();
  await viewers.open(screenStream(), 'Олег', 'Планёрка');
  viewers.keep([screenStream()]);
  expect(await pictures()).toBe(10);
  viewers.keep([]);
  expect(await pictures()).toBe(0);
  expect(platform.endStreamViewer).toHaveBeenCalledExactlyOnceWith('screen');
  // The window's id outlives the stream, so feeding resumes without another open().
  viewers.keep([screenStream()]);
  expect(await pictures()).toBe(10);
  viewers.keep([]);
  // Without a running pump a local stream is not matched, so a new share of one's own does not
  // revive the old window.
  viewers.keep([{ ...screenStream(), local: true }]);
  expect(await pictures()).toBe(0);
});
