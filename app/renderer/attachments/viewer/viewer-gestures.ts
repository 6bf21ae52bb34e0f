/*
 * Interprets a stream of pointer events as taps, long presses, swipes, pinches or panning. A press
 * starts a track for one pointer, movements decide what that track becomes, and the release
 * carries it out; a second finger replaces the track with a pinch if there is a picture. Swipes
 * and closing write style properties straight to the attached elements, and the matching action
 * follows after a short settling time. The time of the last gesture is kept so that the clicks a
 * browser sends afterwards can be ignored. Call attach before feeding events, and its returned
 * function when the elements go away.
 */
import type { Point, ZoomStage } from './zoom-stage';

const DOUBLE_TAP_MS = 320;
const DOUBLE_TAP_DISTANCE_PX = 36;
const LONG_PRESS_MS = 550;
const TAP_MOVEMENT_PX = 8;
/**
 * Larger than the tap limit, so a movement of 9 px is neither a tap nor the start of a swipe.
 */
const START_MOVEMENT_PX = 10;
/**
 * How long step or close is held back after the release while the elements move to their end
 * position.
 */
const SETTLE_MS = 180;
/** A click this soon after a gesture belongs to it. */
const CLICK_GRACE_MS = 800;
const FLICK_DISTANCE_PX = 32;

/** The used part of a pointer event. */
export interface Touch {
  readonly pointerId: number;
  readonly pointerType: string;
  readonly button: number;
  readonly clientX: number;
  readonly clientY: number;
  readonly timeStamp: number;
  preventDefault(): void;
}

export interface GestureActions {
  /** The neighbour must be rendered when this returns. */
  step(direction: 1 | -1): void;
  close(): void;
  openMenu(point: Point): void;
}

/** The elements that follow a finger. Nothing else may set these style properties. */
export interface GestureElements {
  /** Follows a downward swipe through `--viewer-close-y`. */
  readonly surface: HTMLElement;
  /** Moves its slides through `--gallery-offset-x`. */
  readonly viewport: HTMLElement;
  readonly backdrop: HTMLElement;
}

/** One finger, or the mouse. */
interface Track {
  readonly pointerId: number;
  readonly start: Point;
  last: Point;
  lastAt: number;
  /** Pixels a millisecond, of the last movement. */
  velocity: Point;
  /** "pending": a tap so far, or it moves a zoomed picture. */
  mode: 'pending' | 'gallery' | 'close';
}

const pointOf = ({ clientX, clientY }: Touch): Point => ({ x: clientX, y: clientY });
const distance = (one: Point, other: Point) => Math.hypot(one.x - other.x, one.y - other.y);

/**
 * Turns touches and drags on a picture or video into swiping, closing, zooming and moving. Drags move the elements
 * directly, without rendering the viewer again.
 */
export class ViewerGestures {
  /** The picture on the screen; a video has nothing to zoom. */
  stage: ZoomStage | null = null;
  hasSeveral = false;
  private elements: GestureElements | null = null;
  /**
   * Touch pointers only, in the order in which they came down; updating a position keeps that
   * order. The mouse is never in here.
   */
  private readonly touches = new Map<number, Point>();
  /**
   * Distance and scale at the start of the pinch. Each movement is computed from these, so
   * rounding errors don't add up.
   */
  private pinch: { readonly distance: number; readonly scale: number } | null = null;
  /**
   * Null during a pinch and after the menu has opened, so that later movements of the same finger
   * do nothing.
   */
  private track: Track | null = null;
  /** When the last one ended that was more than a tap. */
  private gestureAt = Number.NEGATIVE_INFINITY;
  private lastTap: { readonly at: number; readonly point: Point } | null = null;
  private longPress: ReturnType<typeof setTimeout> | undefined;
  private settling: { readonly timer: ReturnType<typeof setTimeout>; finish(): void } | null = null;

  constructor(private readonly actions: GestureActions) {}

  attach(elements: GestureElements): () => void {
    this.elements = elements;
    return () => {
      // A step or close that is still waiting is dropped, not carried out, once the elements are
      // detached.
      clearTimeout(this.settling?.timer);
      this.settling = null;
      this.forgetTouches();
      this.elements = null;
    };
  }

  press(event: Touch): void {
    // Must come first: a waiting step has to run before the new touch can move the slides.
    this.settling?.finish();
    const point = pointOf(event);
    if (event.pointerType === 'touch') {
      this.touches.set(event.pointerId, point);
      const [first, second] = [...this.touches.values()];
      if (first && second) {
        // A third finger doesn't restart the pinch. On a video the second finger is ignored and
        // the first keeps its track.
        if (this.touches.size === 2 && this.stage) this.startPinch(distance(first, second), this.stage);
        event.preventDefault();
        return;
      }
      if (this.stage) this.awaitLongPress(point);
    }
    // The mouse is tracked only with its main button on a picture that can be moved; a finger
    // always gets a track.
    if (event.button === 0 && this.stage?.canPan) event.preventDefault();
    else if (event.pointerType !== 'touch') return;
    this.track = {
      pointerId: event.pointerId,
      start: point,
      last: point,
      lastAt: event.timeStamp,
      velocity: { x: 0, y: 0 },
      mode: 'pending',
    };
  }

  move(event: Touch): void {
    const point = pointOf(event);
    if (this.touches.has(event.pointerId)) {
      this.touches.set(event.pointerId, point);
      const [first, second] = [...this.touches.values()];
      if (this.pinch && first && second) {
        // With a start of 100 px at scale 0.5, fingers 200 px apart give a scale of 1. The lower
        // limit of 1 avoids dividing by zero when both fingers start on the same point.
        this.stage?.scaleTo((this.pinch.scale * distance(first, second)) / Math.max(1, this.pinch.distance));
        event.preventDefault();
        return;
      }
    }
    const { track, stage } = this;
    if (track?.pointerId !== event.pointerId) return;
    if (distance(point, track.start) > TAP_MOVEMENT_PX) clearTimeout(this.longPress);
    // A finger swipes only while the whole picture fits, or on a video; on a zoomed picture the
    // same movement pans it.
    if (event.pointerType === 'touch' && (!stage || stage.isAtFit)) {
      this.follow(track, event);
      return;
    }
    // Pans by the distance since the last event, so last has to be updated after each movement.
    if (stage?.canPan) stage.pan(point.x - track.last.x, point.y - track.last.y);
    track.last = point;
  }

  release(event: Touch): void {
    // Taken out before forgetTouches clears both fields, because the code below still needs them.
    const { track, pinch } = this;
    this.touches.delete(event.pointerId);
    // A finger without a track ends a pinch, or has opened the menu.
    if (track ? track.pointerId !== event.pointerId : event.pointerType !== 'touch') return;
    // Lifting one finger ends the whole pinch. The finger left behind has no track and does
    // nothing until it is pressed again.
    this.forgetTouches();
    // Returns without recording a gesture, so the click that follows a single tap still counts.
    if (track?.mode === 'pending' && distance(pointOf(event), track.start) <= TAP_MOVEMENT_PX) {
      if (event.pointerType === 'touch' && this.stage) this.tap(event);
      return;
    }
    // Also reached after panning and after drags that never chose a direction; their clicks are
    // ignored too.
    this.gestureAt = event.timeStamp;
    if (pinch) this.stage?.settle();
    else if (track?.mode === 'gallery') this.endSwipe(track, event);
    else if (track?.mode === 'close') this.endClosing(track, event);
  }

  cancel(): void {
    this.forgetTouches();
    this.shift(0, false);
    this.lower(0, true);
  }

  /** Whether a click is only the end of a gesture. */
  suppressTap(now: number): boolean {
    // The time must come from the same clock as the events' time stamps. Before the first gesture
    // the difference is infinite, so no click is suppressed.
    return now - this.gestureAt < CLICK_GRACE_MS;
  }

  /**
   * Two quick taps have already toggled the zoom and recorded the time, so a double click less
   * than 320 ms later is skipped.
   */
  doubleClick(event: Pick<Touch, 'clientX' | 'clientY' | 'timeStamp'>): void {
    if (event.timeStamp - this.gestureAt >= DOUBLE_TAP_MS) this.toggleZoom(event);
  }

  private forgetTouches(): void {
    clearTimeout(this.longPress);
    this.touches.clear();
    this.pinch = null;
    this.track = null;
  }

  /**
   * The first finger may already have moved the slides or the surface, so both go back to their
   * place before zooming starts.
   */
  private startPinch(between: number, stage: ZoomStage): void {
    clearTimeout(this.longPress);
    this.track = null;
    this.shift(0, false);
    this.lower(0, false);
    this.pinch = { distance: between, scale: stage.state.getState().scale };
  }

  private awaitLongPress(point: Point): void {
    clearTimeout(this.longPress);
    this.longPress = setTimeout(() => {
      // Without a track, lifting the finger is recorded as a gesture and not as a tap, so its
      // click doesn't count.
      this.track = null;
      this.actions.openMenu(point);
    }, LONG_PRESS_MS);
  }

  private follow(track: Track, event: Touch): void {
    const point = pointOf(event);
    // Two events can carry the same time stamp; at least 1 ms keeps the speed finite.
    const elapsed = Math.max(1, event.timeStamp - track.lastAt);
    track.velocity = { x: (point.x - track.last.x) / elapsed, y: (point.y - track.last.y) / elapsed };
    track.last = point;
    track.lastAt = event.timeStamp;
    const dx = point.x - track.start.x;
    const dy = point.y - track.start.y;
    if (track.mode === 'pending') {
      // The direction is chosen once and then kept. Movements of 60 down and 40 sideways close,
      // since 60 exceeds 48; near the diagonal neither test passes and the track waits for a
      // clearer movement.
      if (dy > START_MOVEMENT_PX && dy > 1.2 * Math.abs(dx)) track.mode = 'close';
      else if (this.hasSeveral && Math.abs(dx) > START_MOVEMENT_PX && Math.abs(dx) > 1.35 * Math.abs(dy)) {
        track.mode = 'gallery';
      } else return;
    }
    event.preventDefault();
    if (track.mode === 'gallery') this.shift(dx, false);
    else this.lower(Math.max(0, dy), false);
  }

  private endSwipe(track: Track, event: Touch): void {
    const width = this.elements?.viewport.clientWidth ?? 0;
    const dx = event.clientX - track.start.x;
    // Narrow viewports need less: at 300 px wide, 66 px are enough, while from about 437 px the
    // limit stays at 96.
    const isFar = Math.abs(dx) >= Math.min(96, 0.22 * width);
    const isFlick = Math.abs(dx) >= FLICK_DISTANCE_PX && Math.abs(track.velocity.x) > 0.55;
    if (!isFar && !isFlick) {
      this.shift(0, true);
      return;
    }
    // Dragging to the left goes to the next item, and the slides continue to the left.
    const direction = dx < 0 ? 1 : -1;
    // The neighbour is outside the window, not only outside the viewport.
    this.shift(-direction * (this.elements?.surface.clientWidth ?? 0), true);
    // The step has to render the neighbour before the offset jumps back to 0; the other way round
    // the old picture would return to the middle for a moment.
    this.afterSettling(() => {
      this.actions.step(direction);
      this.shift(0, false);
    });
  }

  private endClosing(track: Track, event: Touch): void {
    const height = this.elements?.viewport.clientHeight ?? 0;
    const dy = Math.max(0, event.clientY - track.start.y);
    const isFar = dy >= Math.min(120, 0.22 * height);
    const isFlick = dy >= FLICK_DISTANCE_PX && track.velocity.y > 0.6;
    if (!isFar && !isFlick) {
      this.lower(0, true);
      return;
    }
    // The window can be taller than the viewport, and the surface has to leave it completely.
    this.lower(Math.max(window.innerHeight, height), true);
    this.afterSettling(() => this.actions.close());
  }

  /** Runs the action when the animation ends, or when the next touch begins. */
  private afterSettling(then: () => void): void {
    // Clears the timer and the field before running the action, so it runs once, whether the timer
    // or a new touch comes first.
    const finish = () => {
      clearTimeout(timer);
      this.settling = null;
      then();
    };
    const timer = setTimeout(finish, SETTLE_MS);
    this.settling = { timer, finish };
  }

  private tap(event: Touch): void {
    const point = pointOf(event);
    const { lastTap } = this;
    const isDouble =
      lastTap &&
      event.timeStamp - lastTap.at <= DOUBLE_TAP_MS &&
      distance(point, lastTap.point) <= DOUBLE_TAP_DISTANCE_PX;
    // A completed pair is forgotten, so a third quick tap begins a new pair. A tap that came too
    // late or too far away becomes the first of the next one.
    this.lastTap = isDouble ? null : { at: event.timeStamp, point };
    if (!isDouble) return;
    this.gestureAt = event.timeStamp;
    this.toggleZoom(event);
  }

  private toggleZoom({ clientX, clientY }: Pick<Touch, 'clientX' | 'clientY'>): void {
    if (!this.elements) return;
    const { left, top, width, height } = this.elements.viewport.getBoundingClientRect();
    // The stage gets the point relative to the viewport's centre: 560 in a viewport from 0 to 1000
    // becomes 60.
    this.stage?.toggle({ x: clientX - left - width / 2, y: clientY - top - height / 2 });
  }

  private shift(offset: number, animated: boolean): void {
    if (!this.elements) return;
    const { viewport } = this.elements;
    viewport.dataset['galleryDragging'] = String(!animated);
    viewport.style.setProperty('--gallery-offset-x', `${offset}px`);
  }

  private lower(offset: number, animated: boolean): void {
    if (!this.elements) return;
    const { surface, backdrop, viewport } = this.elements;
    surface.dataset['closeSettling'] = backdrop.dataset['closeSettling'] = String(animated);
    surface.style.setProperty('--viewer-close-y', `${offset}px`);
    // The backdrop fades out over 80% of the viewport's height: at 800 px high it is half
    // transparent after 320 px and gone after 640.
    const opacity = Math.max(0, 1 - offset / (0.8 * Math.max(1, viewport.clientHeight)));
    backdrop.style.opacity = String(opacity);
  }
}
