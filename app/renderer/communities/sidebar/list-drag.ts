/*
 * Turns pointer events on the list into a drag that ends in one onDrop call or in nothing. A
 * pointerdown records a press, which becomes a drag once the pointer has gone far enough, or is
 * given up as a scroll or a plain click. While dragging, pointer moves only store coordinates; a
 * loop of animation frames scrolls the list, asks dropTarget for the place and moves the line and
 * the preview. The state of one gesture lives in a single press object, and end() is the way back
 * to rest.
 */
import { type Dragged, type Drop, type DropTarget, dropTarget, type SectionBox } from './channel-drop';

const START_PX = { mouse: 6, touch: 14 };
const LONG_PRESS_MS = 180;
const SCROLL_INTENT_PX = 10;
/**
 * Weighs sideways against vertical movement before a long press is over. A finger 12 px down and 9
 * px across scrolls, since 12 > 10.8; one 14 px across and 5 px down drags; a 12 by 12 diagonal is
 * neither yet.
 */
const DIRECTION_RATIO = 1.2;
const SCROLL_ZONE_PX = 36;
const SCROLL_STEP_PX = 9;

export interface ListDragOptions {
  /** What the drag begins with; null when it can't be moved. */
  draggedAt(element: Element): { dragged: Dragged; name: string } | null;
  /** Whether a finger moves things now. Otherwise it scrolls the list. */
  takesTouch(): boolean;
  structure(): Parameters<typeof dropTarget>[0];
  pinnedIds(): readonly string[];
  /** Where somebody in a voice channel may be moved. */
  destinationIds(userId: string): readonly string[];
  onBegin(dragged: Dragged): void;
  onDrop(dragged: Dragged, drop: Drop): void;
  /** A finger has moved something, or the user has only pressed: the list is an ordinary one again. */
  leaveTouch(): void;
}

interface Press {
  readonly dragged: Dragged;
  readonly name: string;
  readonly pointerId: number;
  readonly isTouch: boolean;
  readonly startX: number;
  readonly startY: number;
  x: number;
  y: number;
  /**
   * True at once for a mouse or pen, and for a finger after the long press or a clearly sideways
   * move. From then on the list no longer scrolls under the finger.
   */
  isReady: boolean;
  isDragging: boolean;
  target: DropTarget | null;
}

/**
 * Moves channels, categories and people in voice channels with a mouse, pen or finger. The moving parts are drawn past
 * React: the list is not rendered again before the drop.
 */
export class ListDrag {
  private press: Press | null = null;
  private longPress: ReturnType<typeof setTimeout> | undefined;
  private frame = 0;
  private swallowsClick = false;

  constructor(
    private readonly list: HTMLElement,
    private readonly line: HTMLElement,
    private readonly preview: HTMLElement,
    private readonly options: ListDragOptions,
  ) {}

  /** Returns a function that ends everything. */
  start(): () => void {
    // One signal removes every listener below, including the inline ones that nothing else refers
    // to.
    const end = new AbortController();
    const { signal } = end;
    const { list } = this;
    list.addEventListener('pointerdown', this.down, { signal });
    list.addEventListener('pointermove', this.move, { signal });
    list.addEventListener('pointerup', this.up, { signal });
    list.addEventListener('pointercancel', this.cancel, { signal });
    // Capture lets this run before the handlers of the rows, so a click that belongs to a drag
    // never reaches them.
    list.addEventListener('click', this.click, { signal, capture: true });
    // The browser's own drag of a link or image would take the pointer away with a pointercancel.
    list.addEventListener('dragstart', (event) => event.preventDefault(), { signal });
    list.addEventListener(
      'touchmove',
      (event) => {
        // Otherwise the list scrolls, and the drag is over.
        if (this.press?.isReady && event.cancelable) event.preventDefault();
      },
      { signal, passive: false },
    );
    window.addEventListener(
      'keydown',
      (event) => {
        // Escape is taken from the rest of the page only during a drag; a press that has not moved
        // yet leaves it alone.
        if (event.key !== 'Escape' || !this.press?.isDragging) return;
        event.preventDefault();
        event.stopPropagation();
        this.cancel();
      },
      { signal, capture: true },
    );
    // Aborting removes the listeners but not a pending timer or frame, so cancel() has to follow.
    return () => {
      end.abort();
      this.cancel();
    };
  }

  private readonly down = (event: PointerEvent): void => {
    this.swallowsClick = false;
    const isTouch = event.pointerType === 'touch';
    // A second finger or button can't replace a press that is under way. A pen is treated like a
    // mouse and needs no takesTouch().
    if (this.press || event.button !== 0 || (isTouch && !this.options.takesTouch())) return;
    const found = event.target instanceof Element && this.options.draggedAt(event.target);
    if (!found) return;
    const { pointerId, clientX: x, clientY: y } = event;
    const press: Press = {
      ...found,
      pointerId,
      isTouch,
      startX: x,
      startY: y,
      x,
      y,
      isReady: !isTouch,
      isDragging: false,
      target: null,
    };
    this.press = press;
    if (isTouch) {
      this.longPress = setTimeout(() => {
        press.isReady = true;
      }, LONG_PRESS_MS);
    }
  };

  private readonly move = (event: PointerEvent): void => {
    const { press } = this;
    if (event.pointerId !== press?.pointerId) return;
    press.x = event.clientX;
    press.y = event.clientY;
    if (press.isDragging) return;
    const across = Math.abs(press.x - press.startX);
    const along = Math.abs(press.y - press.startY);
    // A finger that moves mostly up or down before the long press is over wants to scroll, so the
    // press is forgotten and the browser goes on.
    if (!press.isReady && along > SCROLL_INTENT_PX && along > DIRECTION_RATIO * across) {
      this.cancel();
      return;
    }
    if (Math.hypot(across, along) < START_PX[press.isTouch ? 'touch' : 'mouse']) return;
    if (!press.isReady && across <= DIRECTION_RATIO * along) return;
    press.isReady = true;
    press.isDragging = true;
    // The listeners are on the list, so without capture the moves and the release outside it would
    // be lost.
    this.list.setPointerCapture(press.pointerId);
    this.list.dataset['dragging'] = press.dragged.kind;
    this.preview.textContent = press.name;
    this.options.onBegin(press.dragged);
    this.frame = requestAnimationFrame(this.draw);
  };

  private readonly up = (event: PointerEvent): void => {
    const { press } = this;
    if (event.pointerId !== press?.pointerId) return;
    if (press.isDragging) {
      // The pointer may have moved since the last frame, so the place is worked out once more for
      // the drop.
      this.findTarget(press);
      this.swallowNextClick();
    }
    // Clears the marks and this.press before the callbacks run; the local press still holds the
    // target they need.
    this.end();
    if (press.isDragging && press.target) this.options.onDrop(press.dragged, press.target.drop);
    if (press.isDragging && press.isTouch) this.options.leaveTouch();
  };

  private readonly cancel = (): void => this.end();

  /** Not every drag ends with a click, and the user's next click must count. */
  private swallowNextClick(): void {
    this.swallowsClick = true;
    setTimeout(() => {
      this.swallowsClick = false;
    });
  }

  private readonly click = (event: MouseEvent): void => {
    if (!this.swallowsClick) {
      // With takesTouch() on, a press without a drag ends that mode and the click opens nothing.
      // With it off, the click passes through untouched.
      if (!this.options.takesTouch()) return;
      this.options.leaveTouch();
    }
    this.swallowsClick = false;
    event.preventDefault();
    event.stopPropagation();
  };

  /**
   * Works from any state, even with no press at all, because cancel() may come when nothing is
   * going on.
   */
  private end(): void {
    clearTimeout(this.longPress);
    cancelAnimationFrame(this.frame);
    this.press = null;
    delete this.list.dataset['dragging'];
    this.line.hidden = true;
    this.preview.hidden = true;
    this.markInside(null);
  }

  private readonly draw = (): void => {
    const { press, list, line, preview } = this;
    if (!press) return;
    const { top, bottom } = list.getBoundingClientRect();
    // Runs in each frame, so the list goes on scrolling while the pointer rests near an edge. With
    // the top at 100, any y below 136 scrolls up by 9 px. This comes before findTarget(), which
    // must measure the boxes where they are now.
    if (press.y < top + SCROLL_ZONE_PX) list.scrollTop -= SCROLL_STEP_PX;
    else if (press.y > bottom - SCROLL_ZONE_PX) list.scrollTop += SCROLL_STEP_PX;
    this.findTarget(press);
    const place = press.target?.line;
    line.hidden = !place;
    if (place) {
      line.style.width = `${place.width}px`;
      line.style.transform = `translate(${place.left}px, ${place.top - 1}px)`;
    }
    preview.hidden = false;
    preview.style.transform = `translate(${press.x + 14}px, ${press.y + 10}px)`;
    this.markInside(press.target?.insideId ?? null);
    this.frame = requestAnimationFrame(this.draw);
  };

  private findTarget(press: Press): void {
    // These functions are taken off the options and called without them, so they must not rely on
    // this.
    const { structure, pinnedIds, destinationIds } = this.options;
    const { dragged, x, y } = press;
    const destinations = dragged.kind === 'person' ? destinationIds(dragged.id) : [];
    press.target = dropTarget(structure(), pinnedIds(), this.sections(), dragged, x, y, destinations);
  }

  private markInside(id: string | null): void {
    for (const place of this.list.querySelectorAll<HTMLElement>('[data-section-id], [data-channel-id]')) {
      const { sectionId, channelId } = place.dataset;
      // Visits every section and channel, so the previous mark goes away in the same pass; null
      // clears them all.
      place.toggleAttribute('data-drop-inside', id !== null && (sectionId ?? channelId) === id);
    }
  }

  /**
   * Measures afresh on each call, because scrolling shifts the boxes. They are in viewport
   * coordinates, as are the press's x and y.
   */
  private sections(): SectionBox[] {
    return Array.from(this.list.querySelectorAll<HTMLElement>('[data-section-id]'), (section) => {
      const { left, right, top, bottom } = section.getBoundingClientRect();
      const header = section.querySelector('[data-section-header]')?.getBoundingClientRect() ?? null;
      return {
        id: section.dataset['sectionId'] ?? '',
        kind: section.dataset['sectionKind'] as SectionBox['kind'],
        left,
        right,
        top,
        bottom,
        header,
        rows: Array.from(section.querySelectorAll<HTMLElement>('[data-channel-id]'), (row) => {
          const box = row.getBoundingClientRect();
          return {
            channelId: row.dataset['channelId'] ?? '',
            left: box.left,
            right: box.right,
            top: box.top,
            bottom: box.bottom,
          };
        }),
      };
    });
  }
}
