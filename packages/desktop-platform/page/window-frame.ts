import type { FrameMessage, FrameSettings } from '../src/windows/frame-messages';

/**
 * The frame of a window, inside its page: caption buttons, dragging, edges, and the browser shortcuts that have no
 * place in an application. Runs in a world of its own, where page scripts reach neither it nor its binding, and is
 * sent there as source text, so it uses nothing from outside itself.
 */
export function installWindowFrame(settings: FrameSettings): void {
  const TITLE_BAR_HEIGHT = 44;
  const BUTTON_WIDTH = 46;
  const EDGE_WIDTH = 5;
  const CORNER_WIDTH = 12;
  /** Less is a click with an unsteady hand. */
  const DRAG_THRESHOLD = 3;

  const binding = (globalThis as unknown as Record<string, (text: string) => void>)[settings.bindingName];
  const tell = (message: FrameMessage) => binding?.(JSON.stringify(message));

  const tellFocus = () => tell({ type: 'focus', focused: document.hasFocus() });
  window.addEventListener('focus', tellFocus);
  window.addEventListener('blur', tellFocus);
  document.addEventListener('DOMContentLoaded', tellFocus);

  // Turns every close of the window into a question to the host. A page that leaves by itself may go.
  let leaving = false;
  const navigation = (globalThis as unknown as { navigation?: EventTarget }).navigation;
  navigation?.addEventListener('navigate', (event) => {
    const { hashChange, downloadRequest, destination } = event as Event & {
      hashChange: boolean;
      downloadRequest: unknown;
      destination: { url: string };
    };
    if (hashChange || downloadRequest) return;
    // The host refuses it in any case, but by then the page has lost the keyboard.
    const { origin, pathname } = new URL(destination.url);
    if (origin !== location.origin || pathname !== location.pathname) return event.preventDefault();
    leaving = true;
    setTimeout(() => {
      leaving = false;
    }, 0);
  });
  window.addEventListener('beforeunload', (event) => {
    if (!leaving) event.preventDefault();
  });

  const isBrowserShortcut = (event: KeyboardEvent): boolean => {
    // The keyboard's way to a context menu.
    if (event.key === 'F10' && event.shiftKey) return false;
    if (/^F([136789]|1[0-2])$/.test(event.key)) return true;
    if (event.altKey && !event.ctrlKey) return /^(ArrowLeft|ArrowRight|Home|Key[DEF])$/.test(event.code);
    if (!event.ctrlKey && !event.metaKey) return false;
    if (/^(Digit|Numpad)\d$|^(Equal|Minus|NumpadAdd|NumpadSubtract|F4|Tab)$/.test(event.code)) return true;
    return event.shiftKey ? /^Key[^VZ]$/.test(event.code) : /^Key[^ABCIVXYZ]$/.test(event.code);
  };
  /** Opens, closes or reloads a window. A reload would look like the user's wish to close it. */
  const isWindowShortcut = (event: KeyboardEvent): boolean => {
    if (event.key === 'F5' || event.key.startsWith('Browser')) return true;
    // The engine's own task manager.
    if (event.key === 'Escape') return event.shiftKey;
    return (event.ctrlKey || event.metaKey) && /^Key[NRTW]$/.test(event.code);
  };
  // The page sees its own shortcuts first; those of windows cannot wait for it.
  window.addEventListener('keydown', (event) => isWindowShortcut(event) && event.preventDefault(), true);
  window.addEventListener('keydown', (event) => isBrowserShortcut(event) && event.preventDefault());
  window.addEventListener('contextmenu', (event) => event.preventDefault());
  window.addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });
  window.addEventListener('click', (event) => {
    const link = event.target instanceof Element ? event.target.closest('a, area') : null;
    const opensWindow = event.ctrlKey || event.metaKey || event.shiftKey || link?.getAttribute('target');
    if (link && opensWindow) event.preventDefault();
  });
  // Middle clicks open windows, the side buttons go back and forth.
  window.addEventListener('auxclick', (event) => event.button !== 2 && event.preventDefault());
  window.addEventListener('mouseup', (event) => event.button > 2 && event.preventDefault());

  const hasFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files');
  for (const type of ['dragenter', 'dragover', 'drop'] as const) {
    window.addEventListener(
      type,
      (event) => {
        if (!settings.refuseFileDrops || !hasFiles(event)) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
      },
      true,
    );
    // A file that the page does not take would replace the page.
    window.addEventListener(type, (event) => {
      if (event.defaultPrevented || !hasFiles(event)) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  }

  /** Moves or resizes the window by the pointer's way on the screen. */
  const follow = (start: PointerEvent, edge: string | null, threshold: number) => {
    let grabbed = false;
    let last: PointerEvent | null = null;
    let frame = 0;
    const report = () => {
      frame = 0;
      if (last) tell({ type: 'drag', dx: last.screenX - start.screenX, dy: last.screenY - start.screenY });
      last = null;
    };
    const move = (event: PointerEvent) => {
      if (event.buttons === 0) return end();
      const way = Math.hypot(event.screenX - start.screenX, event.screenY - start.screenY);
      if (!grabbed && way < threshold) return;
      if (!grabbed) {
        grabbed = true;
        tell({ type: 'grab', edge, x: start.screenX });
        const target = start.target as Element;
        if (target.isConnected) target.setPointerCapture(start.pointerId);
      }
      last = event;
      frame ||= requestAnimationFrame(report);
    };
    const end = () => {
      window.removeEventListener('pointermove', move, true);
      window.removeEventListener('pointerup', end, true);
      window.removeEventListener('pointercancel', end, true);
      if (frame) {
        cancelAnimationFrame(frame);
        report();
      }
    };
    window.addEventListener('pointermove', move, true);
    window.addEventListener('pointerup', end, true);
    window.addEventListener('pointercancel', end, true);
  };

  const NO_DRAG =
    'a, button, input, textarea, select, video, audio, [contenteditable], [role=button], [role=dialog], ' +
    '[role=alertdialog], [role=menu], [role=listbox]';

  /** The title bar moves the window, except where the page has something to click. */
  const isDragArea = (event: MouseEvent): boolean => {
    const target = event.composedPath()[0];
    if (!(target instanceof Element) || event.button !== 0) return false;
    for (let element: Element | null = target; element; element = element.parentElement) {
      const region = getComputedStyle(element).getPropertyValue('-webkit-app-region');
      if (region === 'drag') return true;
      if (region === 'no-drag' || element.matches(NO_DRAG)) return false;
    }
    return settings.captionButtons && event.clientY < TITLE_BAR_HEIGHT;
  };

  if (!settings.resizable) return;
  window.addEventListener('pointerdown', (event) => {
    if (!event.defaultPrevented && isDragArea(event)) follow(event, null, DRAG_THRESHOLD);
  });
  window.addEventListener('dblclick', (event) => {
    if (!event.defaultPrevented && isDragArea(event)) tell({ type: 'toggle-maximize' });
  });

  const edges: Record<string, Partial<CSSStyleDeclaration>> = {
    n: { top: '0', left: '0', right: '0', height: `${EDGE_WIDTH}px` },
    s: { bottom: '0', left: '0', right: '0', height: `${EDGE_WIDTH}px` },
    w: { left: '0', top: '0', bottom: '0', width: `${EDGE_WIDTH}px` },
    e: { right: '0', top: '0', bottom: '0', width: `${EDGE_WIDTH}px` },
  };
  for (const vertical of ['top', 'bottom']) {
    for (const horizontal of ['left', 'right']) {
      edges[(vertical === 'top' ? 'n' : 's') + (horizontal === 'left' ? 'w' : 'e')] = {
        [vertical]: '0',
        [horizontal]: '0',
        width: `${CORNER_WIDTH}px`,
        height: `${EDGE_WIDTH}px`,
      };
    }
  }

  const icons: Record<'minimize' | 'toggle-maximize' | 'close', [label: string, path: string]> = {
    minimize: ['Свернуть', 'M0 5.5H10'],
    'toggle-maximize': ['Развернуть или восстановить', 'M.5 .5H9.5V9.5H.5Z'],
    close: ['Закрыть', 'M.5 .5L9.5 9.5M9.5 .5L.5 9.5'],
  };

  const mount = () => {
    const host = document.createElement('nadri-window-frame');
    host.style.cssText = 'position:fixed;inset:0;z-index:2147483647;pointer-events:none;display:block';
    const root = host.attachShadow({ mode: 'closed' });
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(`
      div, button { position: absolute; pointer-events: auto; }
      button {
        top: 0; width: ${BUTTON_WIDTH}px; height: ${TITLE_BAR_HEIGHT}px; padding: 0; border: 0;
        background: none; color: #f8f8ff; display: grid; place-items: center;
      }
      button:hover { background: #ffffff1f; }
      button:active { background: #ffffff33; }
      button.close:hover { background: #d3344f; }
      svg { width: 10px; height: 10px; fill: none; stroke: currentColor; }
      :host-context([data-window-state=full-screen]) :is(div, button) { display: none; }
      :host-context([data-window-state=maximized]) div { display: none; }
      :host-context([data-window-state=maximized]) .toggle-maximize path {
        d: path('M.5 2.5H7.5V9.5H.5ZM2.5 2.5V.5H9.5V7.5H7.5');
      }
    `);
    root.adoptedStyleSheets = [sheet];
    if (settings.captionButtons) {
      Object.entries(icons).forEach(([type, [label, path]], index) => {
        const button = document.createElement('button');
        button.className = type;
        button.style.right = `${(2 - index) * BUTTON_WIDTH}px`;
        button.tabIndex = -1;
        button.ariaLabel = label;
        const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
        svg.setAttribute('viewBox', '0 0 10 10');
        const shape = document.createElementNS('http://www.w3.org/2000/svg', 'path');
        shape.setAttribute('d', path);
        svg.append(shape);
        button.append(svg);
        // The page neither loses its focus to these buttons nor hears of them.
        button.addEventListener('pointerdown', (event) => {
          event.preventDefault();
          event.stopPropagation();
        });
        button.addEventListener('mousedown', (event) => event.preventDefault());
        // It would count as one on the title bar.
        button.addEventListener('dblclick', (event) => event.stopPropagation());
        button.addEventListener('click', (event) => {
          event.stopPropagation();
          if (event.isTrusted) tell({ type } as FrameMessage);
        });
        root.append(button);
      });
    }
    for (const [edge, place] of Object.entries(edges)) {
      const strip = document.createElement('div');
      Object.assign(strip.style, place, { cursor: `${edge}-resize` });
      strip.addEventListener('pointerdown', (event) => {
        event.preventDefault();
        event.stopPropagation();
        if (event.button === 0) follow(event, edge, 0);
      });
      root.append(strip);
    }
    document.documentElement.append(host);
  };
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', mount);
  else mount();
}
