import type { StreamViewerApi } from '../src/bridge/viewer-apis';
import styles from './stream-viewer.module.css';

declare const streamViewer: StreamViewerApi;

const title = new URLSearchParams(location.search).get('title') ?? '';
const picture = Object.assign(document.createElement('img'), { alt: title, className: styles.picture });
const ended = Object.assign(document.createElement('output'), { className: styles.ended });
document.getElementById('root')!.replaceChildren(picture, ended);

let address = '';
streamViewer.onFrame((frame) => {
  const previous = address;
  address = URL.createObjectURL(new Blob([frame], { type: 'image/jpeg' }));
  picture.src = address;
  if (previous) URL.revokeObjectURL(previous);
});
streamViewer.onEnded(() => {
  ended.textContent = 'Трансляция завершена';
});
document.addEventListener('dblclick', () => void streamViewer.toggleFullscreen());
