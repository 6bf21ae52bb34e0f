/*
 * Shows a stream as a sequence of JPEG pictures, with its title and channel taken from the page's
 * query string. Frames, the end of the stream and fullscreen changes come through the
 * `streamViewer` bridge, and `show` switches between the picture and the state text.
 */
import type { StreamViewerApi } from '../src/bridge/viewer-apis';

declare const streamViewer: StreamViewerApi;

const element = (id: string) => document.getElementById(id) as HTMLElement;
const picture = element('picture') as HTMLImageElement;
const state = element('state');
const button = element('fullscreen');

const names = new URLSearchParams(location.search);
const title = names.get('title');
const channel = names.get('channelName');
element('title').textContent = title;
element('channel').textContent = channel;
document.title = `${title} · ${channel}`;

let address = '';
let isFullscreen = false;

function show(frame: Uint8Array<ArrayBuffer> | null): void {
  // An object URL keeps its frame in memory until revoked, so the previous one is released, but
  // only after the picture has left it.
  const previous = address;
  address = frame ? URL.createObjectURL(new Blob([frame], { type: 'image/jpeg' })) : '';
  if (frame) picture.src = address;
  else picture.removeAttribute('src');
  picture.hidden = !frame;
  state.hidden = !!frame;
  if (previous) URL.revokeObjectURL(previous);
}

async function toggleFullscreen(): Promise<void> {
  isFullscreen = await streamViewer.toggleFullscreen();
  button.textContent = isFullscreen ? 'Выйти из полноэкранного режима' : 'Во весь экран';
}

streamViewer.onFrame(show);
streamViewer.onEnded(() => {
  state.textContent = 'Трансляция завершена';
  show(null);
});
button.addEventListener('click', () => void toggleFullscreen());
window.addEventListener('keydown', ({ key }) => {
  // Escape only leaves fullscreen, going by the bridge's last answer; it does not enter it.
  if (key === 'Escape' && isFullscreen) void toggleFullscreen();
});
