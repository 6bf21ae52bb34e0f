/*
 * Draws the bar of a running or ringing call over the rest of the window and lets the user move it
 * by pointer, by arrow keys or by choosing a corner. The outer component finds the topmost open
 * dialog, or the body, and renders the bar into it through a portal. Movements go through one
 * placing function, which measures the bounds, clamps the wished position and writes it straight
 * to the element, so dragging causes no rendering. Refs hold the position, the drag in progress
 * and whether the next click is to be ignored.
 */
import { GripVertical } from 'lucide-react';
import {
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { createPortal } from 'react-dom';
import { useStore } from 'zustand';
import { absoluteApiUrl } from '../core/service-url';
import { Button } from '../ui/button';
import { subscribeToLayers } from '../ui/layers';
import { UserAvatar } from '../ui/user-avatar';
import { HangUpButton, MicrophoneButton } from './call-dialog';
import { CallTimer } from './call-timer';
import type { DirectCallController } from './direct-call-controller';
import styles from './floating-call-panel.module.css';
import {
  type Bounds,
  clampPosition,
  type Position,
  panelBounds,
  readCallPanelPosition,
  storeCallPanelPosition,
} from './panel-position';

const DRAG_THRESHOLD = 6;
const CORNERS = ['Слева вверху', 'Справа вверху', 'Слева внизу', 'Справа внизу'];
const ARROWS: Record<string, Position> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

interface FloatingCallPanelProps {
  controller: DirectCallController;
  onExpand: () => void;
}

/**
 * The last match in document order counts as the top one; null means that no dialog is open.
 */
const topDialog = (): HTMLElement | null =>
  [
    ...document.querySelectorAll<HTMLElement>(
      ':is([data-slot="dialog-content"], [data-slot="alert-dialog-content"])[data-open]',
    ),
  ].at(-1) ?? null;

/** Layers are announced before their elements exist. */
function subscribeToDialogs(listener: () => void): () => void {
  // One check runs a frame after subscribing, for a dialog that is just being opened. Later
  // announcements within the same frame replace each other, so the listener runs once.
  let frame = requestAnimationFrame(listener);
  const unsubscribe = subscribeToLayers(() => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(listener);
  });
  return () => {
    cancelAnimationFrame(frame);
    unsubscribe();
  };
}

/** Stays usable above everything: an open dialog would block whatever lies outside of it. */
export function FloatingCallPanel(props: FloatingCallPanelProps) {
  // React mounts a portal's children anew when the container changes, so the panel's state and
  // refs start over in another dialog. Its place then comes from session storage or the default
  // corner.
  const host = useSyncExternalStore(subscribeToDialogs, topDialog) ?? document.body;
  return createPortal(<Panel {...props} host={host} />, host);
}

function Panel({ controller, onExpand, host }: FloatingCallPanelProps & { host: HTMLElement }) {
  const panel = useRef<HTMLElement>(null);
  const isRinging = useStore(controller.state, ({ status }) => status === 'incoming');
  const [areCornersOpen, setCornersOpen] = useState(false);
  const hintId = useId();
  const { moveTo, suppressesClick, cancelDrag, dragging } = usePanelPosition(panel, host, isRinging);

  const moveByKey = (event: KeyboardEvent) => {
    const arrow = ARROWS[event.key];
    if (!arrow) return;
    event.preventDefault();
    // With Shift, ArrowLeft takes x from 300 to 260, without it to 290; the result is clamped and
    // stored.
    const step = event.shiftKey ? 40 : 10;
    moveTo(({ x, y }) => ({ x: x + arrow.x * step, y: y + arrow.y * step }));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    // Escape first cancels a drag, and only without one closes the corner list. If there was
    // neither, the event goes on untouched, so a surrounding dialog can still react to it.
    if (!cancelDrag()) {
      if (!areCornersOpen) return;
      setCornersOpen(false);
      // The first button is the drag handle. Focus goes there because the focused corner button
      // disappears with the list.
      panel.current?.querySelector('button')?.focus();
    }
    event.preventDefault();
    event.stopPropagation();
  };
  const chooseCorner = (index: number) => {
    setCornersOpen(false);
    // Waits a frame so that the panel is measured after the list has gone, as the right and lower
    // bounds depend on its size. Index 2, for example, gives left and bottom.
    requestAnimationFrame(() => {
      if (!panel.current) return;
      moveTo((_, { left, top, right, bottom }) => ({
        x: index % 2 === 0 ? left : right,
        y: index < 2 ? top : bottom,
      }));
      panel.current.querySelector('button')?.focus();
    });
  };

  return (
    <section
      ref={panel}
      popover="manual"
      aria-label="Текущий звонок"
      className={styles.panel}
      onKeyDown={onKeyDown}
    >
      <Button
        look="icon"
        small
        aria-label="Переместить панель звонка"
        aria-describedby={hintId}
        aria-expanded={areCornersOpen}
        className={styles.handle ?? ''}
        onKeyDown={moveByKey}
        onClick={() => suppressesClick() || setCornersOpen((open) => !open)}
        {...dragging}
      >
        <GripVertical size={18} aria-hidden="true" />
      </Button>
      <span id={hintId} hidden>
        Перетащите панель, используйте стрелки или нажмите для выбора угла экрана
      </span>
      <button
        type="button"
        aria-label="Развернуть окно звонка"
        className={styles.peer}
        onClick={() => suppressesClick() || onExpand()}
        {...dragging}
      >
        <Peer controller={controller} />
      </button>
      {isRinging ? (
        <HangUpButton label="Отклонить звонок" onClick={() => controller.reject()} />
      ) : (
        <>
          <MicrophoneButton controller={controller} />
          <HangUpButton label="Завершить звонок" onClick={() => controller.end()} />
        </>
      )}
      {areCornersOpen && (
        <fieldset aria-label="Положение панели звонка" className={styles.corners}>
          {CORNERS.map((corner, index) => (
            <Button key={corner} look="quiet" small onClick={() => chooseCorner(index)}>
              {corner}
            </Button>
          ))}
        </fieldset>
      )}
    </section>
  );
}

function Peer({ controller }: { controller: DirectCallController }) {
  const status = useStore(controller.state, (state) => state.status);
  const userId = useStore(controller.state, (state) => state.peerUserId) ?? '';
  // An empty name falls back too, which ?? would let through.
  const name = useStore(controller.state, (state) => state.peerDisplayName) || 'Звонок';
  const avatarUrl = useStore(controller.state, (state) => state.peerAvatarUrl) ?? null;
  // A status missing from this table shows the call timer instead of a text.
  const texts: Record<string, string> = {
    incoming: 'Входящий аудиозвонок',
    outgoing: 'Вызов…',
    reconnecting: 'Восстанавливаем связь…',
    connecting: 'Соединение…',
  };
  return (
    <>
      <UserAvatar userId={userId} avatarUrl={absoluteApiUrl(avatarUrl)} label={name} />
      <span className={styles.text}>
        <b>
          <bdi>{name}</bdi>
        </b>
        <small data-waiting={status in texts || undefined}>
          {texts[status] ?? <CallTimer controller={controller} />}
        </small>
      </span>
    </>
  );
}

interface Drag {
  readonly pointerId: number;
  /**
   * Pointer coordinates at the press, while origin is the panel's position at that moment.
   */
  readonly start: Position;
  readonly origin: Position;
  hasMoved: boolean;
}

/**
 * Gets the current position and fresh bounds and returns the wished position, which may lie
 * outside, since place() clamps it.
 */
type Move = (position: Position, bounds: ReturnType<typeof panelBounds>) => Position;

/** Near the lower edge, but above a dialog that lies there. */
function defaultHeight({ top, bottom }: Bounds, panel: HTMLElement, dialog: HTMLElement): number {
  // With top 8 and bottom 728 this gives 648. A dialog from 400 to 700 reaches below that, so a
  // panel 64 high goes to 400 - 64 - 8 = 328. If there is no room above the dialog, 648 stays.
  const y = Math.max(top, bottom - 80);
  if (dialog === document.body || dialog.offsetTop + dialog.offsetHeight <= y) return y;
  const above = dialog.offsetTop - panel.offsetHeight - 8;
  return above < top ? y : Math.min(y, above);
}

/** Moves the panel without rendering it again. Only the user's own moves are stored. */
function usePanelPosition(panel: React.RefObject<HTMLElement | null>, host: HTMLElement, isRinging: boolean) {
  const position = useRef<Position | null>(null);
  const drag = useRef<Drag | null>(null);
  // Browsers send a click after the release of a drag as well, so the buttons ask this flag before
  // they act.
  const isClickSuppressed = useRef(false);

  const place = (move: Move, isRemembered = false) => {
    const element = panel.current;
    if (!element) return;
    const bounds = panelBounds(element);
    // A ringing one lies over a meeting, whose buttons are below and at the right.
    const corner = isRinging
      ? { x: bounds.left, y: bounds.top + 80 }
      : { x: bounds.right, y: defaultHeight(bounds, element, host) };
    // The stored position and the corner matter only for the first placement; afterwards the ref
    // is filled. It keeps the clamped value, so a panel pushed inwards by a shrinking window
    // doesn't return when the window grows.
    const next = clampPosition(move(position.current ?? readCallPanelPosition() ?? corner, bounds), bounds);
    position.current = next;
    element.dataset['half'] = next.y < innerHeight / 2 ? 'upper' : 'lower';
    element.style.translate = `${next.x}px ${next.y}px`;
    if (isRemembered) storeCallPanelPosition(next);
  };
  // Keeps the function of the first render. That is enough, because host and isRinging only affect
  // the corner, which is no longer needed once the layout effect has placed the panel.
  const placeRef = useRef(place);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another dialog needs another popover
  useLayoutEffect(() => {
    // Has to precede the placement: a popover that isn't shown has no size to measure. Both happen
    // before the browser paints.
    panel.current?.showPopover?.();
    placeRef.current((current) => current);
  }, [host, panel]);
  useEffect(() => {
    // Clamps the current position again without storing it. The panel's own size counts too, as
    // its buttons and the corner list come and go.
    const keepInView = () => placeRef.current((current) => current);
    const sizes = new ResizeObserver(keepInView);
    if (panel.current) sizes.observe(panel.current);
    const viewport = window.visualViewport;
    window.addEventListener('resize', keepInView);
    viewport?.addEventListener('resize', keepInView);
    viewport?.addEventListener('scroll', keepInView);
    return () => {
      sizes.disconnect();
      window.removeEventListener('resize', keepInView);
      viewport?.removeEventListener('resize', keepInView);
      viewport?.removeEventListener('scroll', keepInView);
    };
  }, [panel]);

  // Puts the panel back where the press began and tells the caller whether there was a drag. The
  // click after the release is suppressed even if the pointer hadn't moved yet.
  const cancelDrag = () => {
    const current = drag.current;
    drag.current = null;
    if (!current) return false;
    isClickSuppressed.current = true;
    place(() => current.origin);
    return true;
  };
  return {
    moveTo: (move: Move) => place(move, true),
    cancelDrag,
    /** The click that ends a drag doesn't count. */
    suppressesClick() {
      // Reading resets the flag, so one drag swallows one click at most.
      const isSuppressed = isClickSuppressed.current;
      isClickSuppressed.current = false;
      return isSuppressed;
    },
    dragging: {
      onPointerDown(event: PointerEvent) {
        if (!event.isPrimary || event.button !== 0 || !position.current) return;
        // A flag left over from an earlier drag must not swallow the click of this press.
        isClickSuppressed.current = false;
        const { pointerId, clientX: x, clientY: y } = event;
        drag.current = { pointerId, start: { x, y }, origin: position.current, hasMoved: false };
        // Moves keep arriving here when the pointer leaves the button.
        event.currentTarget.setPointerCapture(pointerId);
      },
      onPointerMove({ pointerId, clientX, clientY }: PointerEvent) {
        const current = drag.current;
        if (current?.pointerId !== pointerId) return;
        // Measured from the press, not from the last event, so a pointer that overshoots an edge
        // and comes back still fits the panel.
        const x = clientX - current.start.x;
        const y = clientY - current.start.y;
        // A shift of 3 and 4 pixels is a distance of 5 and still a click; 4 and 5 make about 6.4
        // and start the drag. From then on small distances count as well.
        if (!current.hasMoved && Math.hypot(x, y) < DRAG_THRESHOLD) return;
        current.hasMoved = true;
        isClickSuppressed.current = true;
        place(() => ({ x: current.origin.x + x, y: current.origin.y + y }));
      },
      onPointerUp({ pointerId }: PointerEvent) {
        const current = drag.current;
        if (current?.pointerId !== pointerId) return;
        drag.current = null;
        // Storage is written once, at the release, and not at all for a mere press.
        if (current.hasMoved) place((last) => last, true);
      },
      onPointerCancel: cancelDrag,
    },
  };
}
