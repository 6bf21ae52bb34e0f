import { type RefObject, useEffect, useState } from 'react';

const NEXT_SONG_MS = 2000;
const NONE: ReadonlySet<string> = new Set();

function rowKeyOf(node: EventTarget | null): string | undefined {
  const element = node instanceof Element ? node : node instanceof Node ? node.parentElement : null;
  return element?.closest<HTMLElement>('[data-row-key]')?.dataset['rowKey'];
}

/**
 * The keys of rows that must not be taken out of the page when they leave the view: what plays in them would stop, and
 * the keyboard's focus or an end of the selected text would be lost.
 */
export function useKeptRows(viewport: RefObject<HTMLElement | null>): ReadonlySet<string> {
  const [kept, setKept] = useState(NONE);

  useEffect(() => {
    const list = viewport.current;
    if (!list) return;
    const end = new AbortController();
    const playing = new Map<EventTarget, string>();
    const update = () => {
      const selection = document.getSelection();
      const ends = selection && !selection.isCollapsed ? [selection.anchorNode, selection.focusNode] : [];
      const nodes = [document.activeElement, ...ends].filter((node) => list.contains(node));
      const keys = new Set([...nodes.map(rowKeyOf), ...playing.values()].filter((key) => key !== undefined));
      setKept((before) =>
        before.size === keys.size && [...keys].every((key) => before.has(key)) ? before : keys,
      );
    };
    const begin = ({ target }: Event) => {
      const key = rowKeyOf(target);
      if (target && key !== undefined) playing.set(target, key);
      update();
    };
    const stop = ({ target }: Event) => {
      // The next song of the same message begins a moment later.
      setTimeout(() => {
        if (target && (target as HTMLMediaElement).paused && playing.delete(target)) update();
      }, NEXT_SONG_MS);
    };
    const listen = (target: EventTarget, names: string[], listener: (event: Event) => void) => {
      // Media events don't bubble.
      for (const name of names)
        target.addEventListener(name, listener, { capture: true, signal: end.signal });
    };
    listen(list, ['play'], begin);
    listen(list, ['pause', 'ended', 'emptied'], stop);
    listen(list, ['focusin'], update);
    // At this moment the focus is nowhere yet.
    listen(list, ['focusout'], () => queueMicrotask(update));
    listen(document, ['selectionchange'], update);
    return () => end.abort();
  }, [viewport]);

  return kept;
}
