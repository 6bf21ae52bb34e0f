/*
 * Follows one finger from press to release and decides whether its swipe goes back. The hook keeps
 * one gesture object between renders and returns its handlers, to be spread on an element. `press`
 * starts a track, `move` judges it and drags the surface, and `release` or `cancel` ends it and
 * lets the surface slide out or return. `onBack` runs after the slide out, not at the release, so
 * a history change in between can still stop it.
 */
import { type PointerEvent as ReactPointerEvent, useEffect, useMemo, useRef } from 'react';
import { isInsideModalGestureBoundary } from './gesture-boundary';

/** How far from the window's left edge a back swipe may start. */
const EDGE_WIDTH_PX = 24;
/** Movement before a touch is judged to be a swipe or something else. */
const START_THRESHOLD_PX = 10;
const SETTLE_MS = 180;
/** In case the transition's end event doesn't come. */
const SETTLE_LIMIT_MS = SETTLE_MS + 80;

/**
 * A touch that starts in one of these is left to them, because they use taps or sideways drags
 * themselves.
 */
const EXCLUDED_CONTROLS = [
  'input',
  'textarea',
  'select',
  'button',
  'a',
  'video',
  'audio',
  '[role="slider"]',
  '[data-horizontal-gesture]',
  '[data-media-control]',
  '[data-slot="tabs-list"]',
  '[contenteditable="true"]',
].join(', ');

interface EdgeBackOptions {
  enabled: boolean;
  onBack: () => void;
  /** The element that follows the finger, found from the one that carries the handlers. */
  surface: (handler: HTMLElement) => HTMLElement | null;
  /**
   * True if left out: touches inside a modal boundary are then ignored.
   */
  respectModalGestureBoundary?: boolean;
}

interface Track {
  pointerId: number;
  startX: number;
  startY: number;
  lastX: number;
  lastAt: number;
  /** Pixels per millisecond. */
  velocity: number;
  active: boolean;
  /**
   * Measured once at the press; limits the drag and sets the distance needed to go back.
   */
  width: number;
}

/**
 * Turns a touch that swipes from the window's left edge into "back". The surface is moved through its style
 * property `--edge-back-offset`, and animates while its attribute `data-gesture-settling` is "true".
 */
export function useEdgeBackGesture(options: EdgeBackOptions) {
  // The gesture outlives single renders, so it reads its options through this ref, which is
  // renewed after each render. Otherwise it would go on calling the first `onBack`.
  const latest = useRef(options);
  useEffect(() => {
    latest.current = options;
  });
  const gesture = useMemo(() => new EdgeBackGesture(() => latest.current), []);
  useEffect(() => {
    window.addEventListener('popstate', gesture.abandon);
    return () => {
      // Unmounting also drops a pending slide, so its timer can't call `onBack` later.
      window.removeEventListener('popstate', gesture.abandon);
      gesture.abandon();
    };
  }, [gesture]);
  return gesture.handlers;
}

type Touch = ReactPointerEvent<HTMLElement>;

class EdgeBackGesture {
  readonly handlers = {
    onPointerDown: (event: Touch) => this.press(event),
    onPointerMove: (event: Touch) => this.move(event),
    onPointerUp: (event: Touch) => this.release(event),
    onLostPointerCapture: (event: Touch) => this.cancel(event),
    onPointerCancel: (event: Touch) => this.cancel(event),
  };

  /**
   * The finger being followed, or null. It is cleared before anything else happens at the end of a
   * swipe, so that late events of the same finger are ignored.
   */
  private track: Track | null = null;
  /**
   * The surface last moved, kept so that it can be put back when no event is at hand to find it
   * with.
   */
  private moved: HTMLElement | null = null;
  /**
   * True from a successful release until the surface has slid out; new presses are ignored
   * meanwhile.
   */
  private committing = false;
  /**
   * Drops the pending end of a slide; does nothing if there is none.
   */
  private stopWaiting = () => {};

  constructor(private readonly options: () => EdgeBackOptions) {}

  /** Something else changed the page: an unfinished swipe is cancelled. */
  readonly abandon = (): void => {
    this.track = null;
    this.committing = false;
    this.stopWaiting();
    this.place(this.moved, 0, false);
  };

  private press(event: Touch): void {
    // A second finger makes it something other than a swipe: the surface jumps back, and neither
    // finger is followed.
    if (this.track && this.track.pointerId !== event.pointerId) {
      this.track = null;
      this.place(this.moved, 0, false);
      return;
    }
    const { enabled, surface, respectModalGestureBoundary = true } = this.options();
    if (!enabled || this.committing) return;
    if (event.pointerType !== 'touch' || event.clientX > EDGE_WIDTH_PX) return;
    // With text selected or the page zoomed in, a drag is more likely to adjust the selection or
    // pan.
    if (document.getSelection()?.toString() || (window.visualViewport?.scale ?? 1) > 1) return;
    if (respectModalGestureBoundary && isInsideModalGestureBoundary(event.nativeEvent)) return;
    if (event.target instanceof Element && event.target.closest(EXCLUDED_CONTROLS)) return;
    // A surface still returning from an earlier swipe would otherwise be reset by its timer in the
    // middle of this one.
    this.stopWaiting();
    this.track = {
      pointerId: event.pointerId,
      startX: event.clientX,
      startY: event.clientY,
      lastX: event.clientX,
      lastAt: event.timeStamp,
      velocity: 0,
      active: false,
      width: (surface(event.currentTarget) ?? event.currentTarget).getBoundingClientRect().width,
    };
  }

  private move(event: Touch): void {
    const track = this.track;
    if (track?.pointerId !== event.pointerId) return;
    const dx = event.clientX - track.startX;
    const dy = Math.abs(event.clientY - track.startY);
    if (!track.active) {
      // A mostly vertical move is a scroll, and the finger is given up for good. In between the
      // two tests it stays undecided: 12 px across and 9 down is neither, since 1.5 * 9 = 13.5.
      if (dy > START_THRESHOLD_PX && dy >= dx) {
        this.track = null;
        return;
      }
      if (dx < START_THRESHOLD_PX || dx < 1.5 * dy) return;
      track.active = true;
      try {
        event.currentTarget.setPointerCapture(event.pointerId);
      } catch {
        // The swipe works without it while the finger stays over the surface.
      }
    }
    // The speed of the latest step only, so a finger that slows down before it lifts isn't a
    // flick. At least 1 ms is assumed, as two events may share a time stamp.
    track.velocity = (event.clientX - track.lastX) / Math.max(1, event.timeStamp - track.lastAt);
    track.lastX = event.clientX;
    track.lastAt = event.timeStamp;
    this.moved = this.options().surface(event.currentTarget);
    // Kept between 0 and the width: a finger back left of its start leaves the surface at 0.
    this.place(this.moved, Math.min(Math.max(0, dx), track.width), false);
    event.preventDefault();
  }

  private release(event: Touch): void {
    const track = this.track;
    if (track?.pointerId !== event.pointerId) return;
    // Must come before the capture is released: that fires `lostpointercapture`, and `cancel`
    // would take a track still set for a broken swipe.
    this.track = null;
    if (event.currentTarget.hasPointerCapture?.(event.pointerId)) {
      event.currentTarget.releasePointerCapture(event.pointerId);
    }
    const surface = this.options().surface(event.currentTarget);
    const distance = track.lastX - track.startX;
    // A width of 300 needs 84 px and one of 400 needs 96; a faster step than 0.55 px per ms
    // suffices at any distance.
    const farEnough = distance >= Math.min(96, 0.28 * track.width) || track.velocity > 0.55;
    if (!track.active || !surface || !farEnough) {
      if (track.active) this.settleBack(surface);
      return;
    }
    this.committing = true;
    this.moved = surface;
    this.place(surface, track.width, true);
    this.whenSettled(surface, () => {
      if (!this.committing) return;
      // Cleared before `onBack`, so that the next swipe can start. The surface is then put back
      // without animation, in case the same element shows the next page.
      this.committing = false;
      window.dispatchEvent(new Event('nadri:internal-back-gesture'));
      this.options().onBack();
      this.place(surface, 0, false);
    });
  }

  private cancel(event: Touch): void {
    if (this.track?.pointerId !== event.pointerId) return;
    // What lay under the finger loses the pointer when the surface takes it.
    if (event.type === 'lostpointercapture' && event.target !== event.currentTarget) return;
    this.track = null;
    this.settleBack(this.moved);
  }

  /**
   * Animates to 0 and then turns the settling attribute off, so that the next drag follows the
   * finger without a transition.
   */
  private settleBack(surface: HTMLElement | null): void {
    if (!surface) return;
    this.place(surface, 0, true);
    this.whenSettled(surface, () => this.place(surface, 0, false));
  }

  /**
   * Calls `settled` once, at the end of the transition or at the time limit, whichever is first.
   * Only one wait exists at a time: a new one drops the old one without calling it.
   */
  private whenSettled(surface: HTMLElement, settled: () => void): void {
    this.stopWaiting();
    const finish = (event?: Event) => {
      // `transitionend` bubbles, so those of elements inside the surface are skipped. The timer
      // passes no event and gets through.
      if (event && event.target !== surface) return;
      this.stopWaiting();
      settled();
    };
    const limit = setTimeout(finish, SETTLE_LIMIT_MS);
    surface.addEventListener('transitionend', finish);
    this.stopWaiting = () => {
      clearTimeout(limit);
      surface.removeEventListener('transitionend', finish);
      this.stopWaiting = () => {};
    };
  }

  private place(surface: HTMLElement | null, offset: number, settling: boolean): void {
    surface?.style.setProperty('--edge-back-offset', `${offset}px`);
    surface?.setAttribute('data-gesture-settling', String(settling));
  }
}
