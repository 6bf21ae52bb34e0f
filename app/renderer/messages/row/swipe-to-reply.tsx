/*
 * Turns a leftward drag of a finger into a reply. The pointer handlers share one swipe, kept in a
 * ref, and write the offset straight to the element's style, so following the finger needs no
 * render. A move first settles whether the touch is a scroll or a swipe; only an active swipe
 * captures the pointer, shifts the message and can call onReply when the finger lifts.
 */
import { type MouseEvent, type PointerEvent, type ReactNode, useRef } from 'react';
import { isInsideModalGestureBoundary } from '../../ui/gesture-boundary';
import { isPhoneLayout } from '../../ui/phone-layout';
import { isSwipeExcludedTarget } from '../swipe-target';
import styles from './swipe-to-reply.module.css';

interface SwipeToReplyProps {
  enabled: boolean;
  onReply: () => void;
  children: ReactNode;
}

interface Swipe {
  pointerId: number;
  startX: number;
  startY: number;
  lastX: number;
  lastTime: number;
  /** Pixels per millisecond. */
  velocity: number;
  active: boolean;
}

/** A swipe that begins this close to the edge means "back". */
const WINDOW_EDGE_PX = 24;
/**
 * Limits how far the message shifts, not how far the finger has to go: a drag of 60 pixels shifts
 * it by 20 and still replies.
 */
const FARTHEST_PX = 20;

/** On a phone, pulling a message to the left starts a reply. */
export function SwipeToReply({ enabled, onReply, children }: SwipeToReplyProps) {
  const box = useRef<HTMLDivElement>(null);
  const swipe = useRef<Swipe | null>(null);
  // Set when a swipe becomes active and cleared by the click it swallows. The next pointerdown
  // clears it, too, so a swipe that no click followed doesn't cost the user a tap.
  const swallowClick = useRef(false);

  // Reads the swipe for the data attribute, so the ref has to be up to date first; that is why
  // stop clears it before calling this.
  const show = (offset: number) => {
    const element = box.current;
    if (!element) return;
    element.style.transform = offset ? `translateX(${offset}px)` : '';
    element.toggleAttribute('data-swiping', !!swipe.current?.active);
  };
  const stop = () => {
    swipe.current = null;
    show(0);
  };

  const begin = (event: PointerEvent) => {
    swallowClick.current = false;
    if (isInsideModalGestureBoundary(event.nativeEvent)) {
      event.stopPropagation();
      return;
    }
    const { pointerType, pointerId, clientX, clientY, timeStamp, target } = event;
    if (!enabled || pointerType !== 'touch' || clientX <= WINDOW_EDGE_PX || !isPhoneLayout()) return;
    // A selection anywhere in the document rules out a swipe, and so does a touch on a control
    // that keeps its gestures.
    if (document.getSelection()?.isCollapsed === false || isSwipeExcludedTarget(target as Element)) return;
    const start = { startX: clientX, startY: clientY, lastX: clientX, lastTime: timeStamp };
    swipe.current = { pointerId, ...start, velocity: 0, active: false };
  };
  const move = (event: PointerEvent) => {
    const current = swipe.current;
    if (!current || event.pointerId !== current.pointerId) return;
    const dx = event.clientX - current.startX;
    const dy = event.clientY - current.startY;
    if (!current.active) {
      // More than 8 pixels of mostly vertical movement is a scroll. The swipe is dropped for good,
      // and only a new pointerdown can start another.
      if (Math.abs(dy) > 8 && Math.abs(dy) >= Math.abs(dx)) return stop();
      // Waits for 10 pixels to the left and a clearly sideways direction: with 10 pixels down, it
      // takes 13.5 to the left. Until then no event is stopped or prevented.
      if (dx > -10 || Math.abs(dx) < 1.35 * Math.abs(dy)) return;
      current.active = true;
      swallowClick.current = true;
      try {
        box.current?.setPointerCapture(current.pointerId);
      } catch {
        // The finger is already up; its "pointerup" follows.
      }
    }
    // The speed of the latest step only, negative to the left. The lower limit of 1 avoids
    // dividing by zero when two events have the same timestamp.
    current.velocity = (event.clientX - current.lastX) / Math.max(1, event.timeStamp - current.lastTime);
    current.lastX = event.clientX;
    current.lastTime = event.timeStamp;
    event.preventDefault();
    event.stopPropagation();
    show(Math.max(-FARTHEST_PX, Math.min(0, dx)));
  };
  const finish = (event: PointerEvent) => {
    const current = swipe.current;
    if (!current || event.pointerId !== current.pointerId) return;
    const distance = current.startX - event.clientX;
    stop();
    // From 32 to 48 pixels the last step must be faster than 0.5 pixels per millisecond: 38 pixels
    // reply at -0.8 but not at 0.
    if (current.active && (distance >= 48 || (distance >= 32 && current.velocity < -0.5))) onReply();
  };
  // React passes events from a portal up through the component tree, so a click in a dialog opened
  // from the message would otherwise reach handlers further up.
  const stopFromDialog = (event: MouseEvent) => {
    if (isInsideModalGestureBoundary(event.nativeEvent)) event.stopPropagation();
  };
  // Runs in the capture phase, so links and buttons inside the message don't get the click that
  // ends a swipe either.
  const click = (event: MouseEvent) => {
    if (!swallowClick.current) return;
    swallowClick.current = false;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the message's menu does the same
    // biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps clicks from going further
    <div
      ref={box}
      className={styles.swipe}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={finish}
      onPointerCancel={stop}
      onClick={stopFromDialog}
      onContextMenu={stopFromDialog}
      onClickCapture={click}
    >
      {children}
    </div>
  );
}
