import { createRoot } from 'react-dom/client';
import { connectionTelemetry } from '../../core/page-services';
import { preloadEmojiPicker } from '../../messages/emoji/load-emoji-picker';
import { refuseStrayClicks } from '../../ui/stray-clicks';
import { App } from '../app';
import { installViewportEnvironment } from '../window/viewport-environment';
import { installFormTexts } from './form-texts';

function logGlobalErrors(): void {
  window.addEventListener('error', (event) => {
    // No error: sizes that changed while sizes were reported are reported a frame later.
    if (event.message.startsWith('ResizeObserver loop')) return;
    console.error('[Renderer] Unhandled error:', event.error?.message ?? event.message, event.error?.stack);
  });
  window.addEventListener('unhandledrejection', (event) => {
    console.error('[Renderer] Unhandled rejection:', event.reason);
  });
}

/** A file dropped where nothing takes it would be opened in place of the application. */
function refuseStrayFiles(): void {
  const refuse = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  window.addEventListener('dragover', refuse);
  window.addEventListener('drop', refuse);
}

/** In place of the application: what went wrong, as plain text. */
function showFailure(root: HTMLElement, error: unknown): void {
  console.error('[Renderer] Failed to render App:', error);
  const block = document.createElement('pre');
  block.style.cssText = 'padding:20px;font:14px monospace;color:var(--red);white-space:pre-wrap';
  block.textContent = `Error rendering app:\n${error}`;
  root.replaceChildren(block);
}

export function boot(): void {
  installViewportEnvironment();
  installFormTexts();
  connectionTelemetry.initialize();
  logGlobalErrors();
  refuseStrayFiles();
  refuseStrayClicks();
  const element = document.getElementById('root');
  if (!element) {
    console.error('[Renderer] #root not found in DOM');
    return;
  }
  try {
    // An error while a component renders arrives here; render() itself does not throw it.
    const root = createRoot(element, {
      onUncaughtError: (error) => queueMicrotask(() => showFailure(element, error)),
    });
    root.render(<App />);
    console.info('[Renderer] App rendered successfully');
    preloadEmojiPicker().catch((error) => console.error('[Renderer] Emoji picker not loaded:', error));
  } catch (error) {
    showFailure(element, error);
  }
}
