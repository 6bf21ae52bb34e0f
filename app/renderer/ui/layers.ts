import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

/** Something that lies over the page until it is closed: a dialog, a menu, a picker, a viewer. */
export interface Layer {
  /** Covers the page, so that nothing under it counts as seen. */
  modal: boolean;
  /** Closes when a dialog opens over it, such as a menu during which a call comes in. */
  passing?: boolean;
  /** Lies beside the page, which is inert meanwhile. */
  isDialog?: boolean;
  close: () => void;
}

let openLayers: readonly Layer[] = [];
const listeners = new Set<() => void>();

function setOpenLayers(layers: readonly Layer[]): void {
  openLayers = layers;
  // Whatever asks for the focus beneath a dialog doesn't get it.
  document.getElementById('root')?.toggleAttribute(
    'inert',
    layers.some(({ isDialog }) => isDialog),
  );
  for (const listener of [...listeners]) listener();
}

/** Disabled controls of the headless kit cancel every key without using it. */
function isUsed({ defaultPrevented, target }: KeyboardEvent): boolean {
  return defaultPrevented && !(target instanceof Element && target.getAttribute('aria-disabled') === 'true');
}

/** Reaches the window only when no control inside the layer used the key for itself. */
function closeOnEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || isUsed(event) || event.isComposing) return;
  if (closeTopLayer()) event.preventDefault();
}

/** Puts a layer on top. Returns a function that takes it away again. */
export function openLayer(layer: Layer): () => void {
  if (openLayers.length === 0) window.addEventListener('keydown', closeOnEscape);
  const covered = layer.modal ? openLayers.filter(({ passing }) => passing) : [];
  setOpenLayers([...openLayers, layer]);
  for (const { close } of covered) close();
  return () => {
    if (!openLayers.includes(layer)) return;
    setOpenLayers(openLayers.filter((other) => other !== layer));
    if (openLayers.length === 0) window.removeEventListener('keydown', closeOnEscape);
  };
}

/** For Escape and for gestures and keys that mean "back". Returns false when nothing was open. */
export function closeTopLayer(): boolean {
  const top = openLayers.at(-1);
  top?.close();
  return top !== undefined;
}

/** True while a modal layer covers the page: messages behind it are not being read. */
export function isUnderModalLayer(): boolean {
  return openLayers.some((layer) => layer.modal);
}

export const countLayers = (): number => openLayers.length;

/** Calls the listener whenever a layer opens or closes. Returns a function that unsubscribes it. */
export function subscribeToLayers(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Keeps a layer open as long as `open` is true and the component is there. */
export function useLayer(open: boolean, { modal, passing = false, isDialog = false, close }: Layer): void {
  const latestClose = useRef(close);
  useLayoutEffect(() => {
    latestClose.current = close;
  });
  // As soon as it is there: Escape must not close what lies under it.
  useLayoutEffect(() => {
    if (!open) return;
    return openLayer({ modal, passing, isDialog, close: () => latestClose.current() });
  }, [open, modal, passing, isDialog]);
}

interface OpenChangeDetails {
  reason: string;
  event: Event;
  isCanceled: boolean;
  cancel: () => void;
  allowPropagation: () => void;
}

interface PopupRootProps<Details extends OpenChangeDetails> {
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?: (open: boolean, details: Details) => void;
}

interface PopupRootActions {
  close: () => void;
  unmount: () => void;
}

/**
 * Makes a popup of the headless kit a layer. The kit lets every open popup handle Escape, which
 * closes two at once when neither was opened from the other; here only the top layer gets the key.
 */
export function usePopupLayer<Details extends OpenChangeDetails>(
  modal: boolean,
  { open, defaultOpen = false, onOpenChange }: PopupRootProps<Details>,
): {
  actionsRef: RefObject<PopupRootActions | null>;
  onOpenChange: (open: boolean, details: Details) => void;
} {
  const [lastOpen, setLastOpen] = useState(defaultOpen);
  const actionsRef = useRef<PopupRootActions>(null);
  const isOpen = open ?? lastOpen;
  useLayer(isOpen, { modal, passing: !modal, isDialog: modal, close: () => actionsRef.current?.close() });
  return {
    actionsRef,
    onOpenChange: (next, details) => {
      if (details.reason === 'escape-key') {
        details.cancel();
        details.allowPropagation();
        return;
      }
      onOpenChange?.(next, details);
      if (!details.isCanceled) setLastOpen(next);
    },
  };
}
