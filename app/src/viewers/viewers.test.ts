/*
 * Tests the payload check, the image viewer, the stream viewers and the screen sources against a
 * platform held in memory. beforeEach builds a new platform and opens the main window in it first,
 * so a length of 2 for platform.opened means one viewer window. No real page loads: the tests play
 * its part with finishLoading(), emit() and clickClose(), and read what it was sent from the
 * window's sent list.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { HostContext } from '../host-services';
import { MemoryPlatform, type MemoryWindow } from '../testing/memory-platform';
import { ImageViewer } from './image-viewer';
import { normalizeImageViewerPayload } from './image-viewer-items';
import { ScreenSources } from './screen-sources';
import { StreamViewers } from './stream-viewers';

const API_ORIGIN = 'http://127.0.0.1:3000';
const photo = { id: '1', url: '/attachments/1', alt: 'Фото' };
/**
 * Its empty alt is accepted, whereas a missing one is refused below. The separate playbackUrl lets
 * a test tell which of the two addresses is given out.
 */
const clip = { id: '2', kind: 'video', url: '/attachments/2', playbackUrl: '/attachments/2/play', alt: '' };
const open = (...images: unknown[]) => ({ images, activeIndex: 0 });

describe('what the viewer is asked to show', () => {
  // The ids run from '0' upwards, so that the number of items decides and not the check for
  // repeated ids.
  const many = (count: number) => Array.from({ length: count }, (_, id) => ({ ...photo, id: `${id}` }));

  // Limits are tried on both sides: 200 and 201 characters, 100 and 101 items. Most other rows
  // spoil one thing in an item that is otherwise accepted, so the refusal can be traced to it. The
  // two poster rows belong together: the same bad address refuses a video but not an image.
  it.each([
    ['an id of 200 characters', open({ ...photo, id: 'i'.repeat(200) }), true],
    ['an id of 201 characters', open({ ...photo, id: 'i'.repeat(201) }), false],
    ['100 items', open(...many(100)), true],
    ['101 items', open(...many(101)), false],
    ['nothing', open(), false],
    ['one id twice', open(photo, photo), false],
    ['no description', open({ ...photo, alt: undefined }), false],
    ['another origin', open({ ...photo, url: 'https://other.example/attachments/1' }), false],
    ['another path', open({ ...photo, url: '/users/1' }), false],
    ['a user name', open({ ...photo, url: 'http://anna@127.0.0.1:3000/attachments/1' }), false],
    ['a secret', open({ ...photo, url: '/attachments/1?X-Auth=1' }), false],
    ['a bad poster of a video', open({ ...clip, posterUrl: '/users/1' }), false],
    ['a bad poster of an image', open({ ...photo, posterUrl: '/users/1' }), true],
    ['half a preview', open({ ...photo, previewUrl: 'blob:1' }), false],
    [
      'a preview from elsewhere',
      open({ ...photo, previewUrl: 'data:1', previewResourceUrl: photo.url }),
      false,
    ],
  ])('with %s', (_, payload, accepted) => {
    expect(normalizeImageViewerPayload(payload, API_ORIGIN) !== null).toBe(accepted);
  });

  // With two items the last index is 1, so 7 comes down to 1 and -1 goes up to 0. A fraction is
  // not rounded: 1.5 begins at 0.
  it.each([
    [7, 1],
    [-1, 0],
    [1.5, 0],
  ])('begins with item %d as %d', (activeIndex, index) => {
    const payload = { images: [photo, clip], activeIndex };
    expect(normalizeImageViewerPayload(payload, API_ORIGIN)?.activeIndex).toBe(index);
  });
});

let platform: MemoryPlatform;
let main: MemoryWindow;
let context: HostContext;
const showMainWindow = vi.fn();
const sendToMain = vi.fn();
/**
 * Looked up anew at each call. Until a viewer has made its window this is the main window, so call
 * it after the opening has got that far.
 */
const lastWindow = () => platform.opened.at(-1) as MemoryWindow;

beforeEach(() => {
  platform = new MemoryPlatform('');
  main = platform.windows.create({ width: 1, height: 1 } as never);
  // The mocks outlive a single test, so calls from an earlier one would be counted without this.
  showMainWindow.mockClear();
  sendToMain.mockClear();
  context = {
    platform,
    apiOrigin: API_ORIGIN,
    accessToken: () => 'access',
    mainWindow: () => main,
    showMainWindow,
    sendToMain,
    bridgeScript: () => '',
  } as unknown as HostContext;
});

/**
 * setImmediate fires after the pending promise callbacks, by which time open() has its display
 * bounds and has created the window.
 */
const made = () => new Promise((resolve) => setImmediate(resolve));

describe('the image viewer', () => {
  // The promise is kept rather than awaited at once: open() resolves when the page has loaded, and
  // that happens here only through finishLoading(), so awaiting it first would hang.
  async function show(viewer: ImageViewer, payload: unknown): Promise<boolean> {
    const opening = viewer.open(payload);
    await made();
    lastWindow().finishLoading();
    return opening;
  }

  it('shows the items without their addresses and gives those one at a time', async () => {
    const viewer = new ImageViewer(context);
    const preview = { previewUrl: 'blob:1', previewResourceUrl: photo.url };
    const opening = viewer.open(open({ ...photo, ...preview }, clip));
    await made();
    // The window is created hidden and is shown from the load-finish handler, after the state has
    // been sent.
    expect(lastWindow().isVisible).toBe(false);
    lastWindow().finishLoading();
    expect(await opening).toBe(true);
    expect(lastWindow().isVisible).toBe(true);
    const [, state] = lastWindow().sent.at(-1)!;
    // Neither url nor playbackUrl may appear here; toEqual would fail on such an extra field. The
    // revision is 1 because open() has set the content once.
    expect(state).toEqual({
      images: [
        { id: '1', kind: 'image', alt: 'Фото', previewUrl: 'blob:1', previewMatchesOriginal: true },
        { id: '2', kind: 'video', alt: '' },
      ],
      activeIndex: 0,
      revision: 1,
    });
    expect(viewer.imageSource('1')).toBe(`${API_ORIGIN}/attachments/1`);
    // A video's playbackUrl comes before its url.
    expect(viewer.imageSource('2')).toBe(`${API_ORIGIN}/attachments/2/play`);
    expect(viewer.imageSource('3')).toBeNull();
    // Index 2 is out of range for two items and leaves the revision alone, so the accepted change
    // after it makes the revision 2, not 3.
    expect(viewer.setActiveIndex(2)).toBe(false);
    expect(viewer.setActiveIndex(1)).toBe(true);
    expect(lastWindow().sent.at(-1)).toMatchObject(['image-viewer:state', { activeIndex: 1, revision: 2 }]);
  });

  it('keeps its hidden window for the next items', async () => {
    const viewer = new ImageViewer(context);
    await show(viewer, open(photo));
    viewer.hide();
    expect(showMainWindow).toHaveBeenCalledOnce();
    // No finishLoading() is needed: the hidden window has loaded already, so open() presents it at
    // once and its loaded promise is long settled.
    await viewer.open(open(clip));
    expect(platform.opened).toHaveLength(2);
    expect(lastWindow().isVisible).toBe(true);
    expect(lastWindow().sent.at(-1)).toMatchObject(['image-viewer:state', { images: [{ id: '2' }] }]);
  });

  // The failed load and the crash make the viewer destroy its window, while the click closes it.
  // All three reach the closed handler, which empties the state and calls showMainWindow.
  it.each([
    ['did not load', () => lastWindow().emit('load-fail', -2, 'ERR_FAILED')],
    ['crashed', () => lastWindow().emit('crashed')],
    ['was closed by the user', () => lastWindow().clickClose()],
  ])('opens again after its page %s', async (_, end) => {
    const viewer = new ImageViewer(context);
    const opening = viewer.open(open(photo));
    await made();
    // This comes before the page has loaded, so the loaded promise settles with false and open()
    // returns that.
    end();
    expect(await opening).toBe(false);
    expect(viewer.window).toBeNull();
    expect(viewer.state()).toBeNull();
    expect(showMainWindow).toHaveBeenCalledOnce();
    expect(await show(viewer, open(photo))).toBe(true);
    expect(viewer.window).toBe(lastWindow());
    // The main window, the lost one and its replacement.
    expect(platform.opened).toHaveLength(3);
  });

  it('lets the main window stay where it is when its hidden page crashes', async () => {
    const viewer = new ImageViewer(context);
    await show(viewer, open(photo));
    viewer.hide();
    showMainWindow.mockClear();
    // The page had loaded, so the crash goes through close(). That finds the window hidden and
    // gives no focus back; it has also let go of the viewer by then, so the closed handler does
    // nothing more.
    lastWindow().emit('crashed');
    expect(showMainWindow).not.toHaveBeenCalled();
    expect(await show(viewer, open(photo))).toBe(true);
  });

  it('shows nothing that was closed while it opened, and what was opened after that', async () => {
    const viewer = new ImageViewer(context);
    const opening = viewer.open(open(photo));
    // There is no made() before this, so close() runs while open() still awaits the display's
    // bounds. It replaces the items, by which open() sees that it is out of date and returns false
    // without creating a window.
    viewer.close({ restoreFocus: false });
    expect(await opening).toBe(false);
    expect(platform.opened).toHaveLength(1);

    await show(viewer, open(photo));
    viewer.close({ restoreFocus: false });
    // The first window's closing must not empty the items of the second. The closed handler
    // compares its own viewer with the current one for this reason.
    await show(viewer, open(clip));
    expect(viewer.state()?.images[0]?.id).toBe('2');
    expect(showMainWindow).not.toHaveBeenCalled();
  });

  it('gives the focus back at the sign-out only while it is visible', async () => {
    const viewer = new ImageViewer(context);
    await show(viewer, open(photo));
    viewer.hide();
    // Forgets the call that hide() has made, so that what follows is due to close().
    showMainWindow.mockClear();
    viewer.close({ restoreFocus: true });
    expect(showMainWindow).not.toHaveBeenCalled();

    // close() has let go of the hidden window, so this opens a new one, visible when it is closed.
    await show(viewer, open(photo));
    viewer.close({ restoreFocus: true });
    expect(showMainWindow).toHaveBeenCalledOnce();
  });
});

describe('stream viewers', () => {
  const stream = { streamId: 's', title: 'Анна', channelName: 'Общий' };

  it('open once for each stream and get its pictures until they close', () => {
    const viewers = new StreamViewers(context);
    viewers.open(stream);
    // The second call finds the live window and brings it forward, hence two windows in all with
    // the main one.
    viewers.open(stream);
    expect(platform.opened).toHaveLength(2);
    const window = lastWindow();
    const frame = new Uint8Array([1]);
    viewers.sendFrame('s', frame);
    // No window belongs to this stream, so the frame must not turn up in the list below.
    viewers.sendFrame('other', frame);
    viewers.end('s');
    // end() has left the window open and in the map, so endAll() reaches it again and the message
    // is sent twice.
    viewers.endAll();
    const ended = ['stream-viewer:ended'];
    expect(window.sent).toEqual([['stream-viewer:frame', frame], ended, ended]);
    expect(viewers.toggleFullscreen(window)).toBe(true);
    expect(viewers.toggleFullscreen(window)).toBe(false);
    // The crash destroys the window, and its closed handler removes the entry and reports the key
    // once.
    window.emit('crashed');
    expect(sendToMain).toHaveBeenCalledExactlyOnceWith('stream-viewer:closed', 's');
    expect(viewers.owns(window)).toBe(false);
    viewers.open(stream);
    viewers.closeAll();
    expect(lastWindow().isDestroyed).toBe(true);
  });

  it('have a title also for somebody without a name', () => {
    const create = vi.spyOn(platform.windows, 'create');
    // The blank is trimmed to an empty title, for which the default steps in; the channel's name
    // stays as given.
    new StreamViewers(context).open({ ...stream, title: ' ' });
    expect(create.mock.lastCall?.[0].title).toBe('Участник · Общий');
  });
});

describe('screen sources', () => {
  // All three conditions are met, so a null answer below comes from the selection and not from the
  // request.
  const request = { userGesture: true, videoRequested: true, audioRequested: true } as never;

  function sources(os: string) {
    const computer = new MemoryPlatform('', [], os);
    const source = { name: 'Экран', thumbnail: 'data:', appIcon: null };
    // The second id has a prefix that is neither a screen's nor a window's, so list() must leave
    // it out.
    const found = [
      { id: 'screen:1', ...source },
      { id: 'tab:1', ...source },
    ];
    computer.capture.listSources = async () => found as never;
    return new ScreenSources(computer);
  }

  it('serve one request with what was chosen', async () => {
    const own = sources('linux');
    expect(await own.list()).toMatchObject([{ id: 'screen:1', type: 'screen' }]);
    expect(await own.answer(request)).toBeNull();
    own.select('screen:1', true);
    // The system's sound was asked for, but select() stores false for it on linux.
    expect(await own.answer(request)).toEqual({ sourceId: 'screen:1', systemAudio: false });
    // The answer before has used the choice up.
    expect(await own.answer(request)).toBeNull();
    // The choice is stored unchecked; answer() refuses it because the id is not among the sources
    // listed then.
    own.select('window:gone', false);
    expect(await own.answer(request)).toBeNull();
  });

  it('come with the sound of the system on Windows only', async () => {
    const own = sources('win32');
    own.select('screen:1', true);
    expect(await own.answer(request)).toEqual({ sourceId: 'screen:1', systemAudio: true });
  });
});
