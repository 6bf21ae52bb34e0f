import { createStore } from 'zustand/vanilla';
import { type MaybeSize, type Size, validMediaSize } from '../media-sizes';

export interface Point {
  readonly x: number;
  readonly y: number;
}

const MIN_SCALE = 0.1;
const MAX_SCALE = 5;
const ZOOM_STEP = 1.25;
const SCALE_TOLERANCE = 0.01;
const OFFSET_TOLERANCE_PX = 1;

const CENTRE: Point = { x: 0, y: 0 };
const UNKNOWN: Size = { width: 0, height: 0 };

/** The scale at which the whole picture fits; never more than 1. */
export function fitScale(natural: Size, viewport: Size): number {
  if (!validMediaSize(natural) || !validMediaSize(viewport)) return 1;
  return Math.min(1, viewport.width / natural.width, viewport.height / natural.height);
}

export const clampViewerScale = (scale: number, fit: number): number =>
  Math.min(MAX_SCALE, Math.max(Math.min(MIN_SCALE, fit), scale));

const isSameScale = (one: number, other: number) => Math.abs(one - other) <= SCALE_TOLERANCE;

/** How far a picture may be moved from the middle: until its edge meets the viewport's. */
function panBounds(natural: Size, scale: number, viewport: Size): Point {
  return {
    x: Math.max(0, (natural.width * scale - viewport.width) / 2),
    y: Math.max(0, (natural.height * scale - viewport.height) / 2),
  };
}

export interface ZoomState {
  readonly natural: Size;
  readonly viewport: Size;
  readonly mode: 'fit' | 'actual' | 'custom';
  readonly scale: number;
  /** From the viewport's centre to the picture's. */
  readonly offset: Point;
  readonly loaded: boolean;
  /** The next change is animated. */
  readonly animated: boolean;
}

/** One picture in the viewer: how large it is drawn and which part of it is seen. */
export class ZoomStage {
  readonly state;

  constructor(item: MaybeSize) {
    this.state = createStore<ZoomState>(() => ({
      natural: validMediaSize(item) ?? UNKNOWN,
      viewport: UNKNOWN,
      mode: 'fit',
      scale: 1,
      offset: CENTRE,
      loaded: false,
      animated: false,
    }));
  }

  get fit(): number {
    const { natural, viewport } = this.state.getState();
    return fitScale(natural, viewport);
  }

  get isAtFit(): boolean {
    const { scale, offset } = this.state.getState();
    const isCentred = Math.abs(offset.x) <= OFFSET_TOLERANCE_PX && Math.abs(offset.y) <= OFFSET_TOLERANCE_PX;
    return isCentred && isSameScale(scale, this.fit);
  }

  get canPan(): boolean {
    const { natural, scale, viewport, loaded } = this.state.getState();
    const bounds = panBounds(natural, scale, viewport);
    return loaded && (bounds.x > 0 || bounds.y > 0);
  }

  get canZoomIn(): boolean {
    const { loaded, scale } = this.state.getState();
    return loaded && scale < MAX_SCALE;
  }

  get canZoomOut(): boolean {
    const { loaded, scale } = this.state.getState();
    return loaded && scale > Math.min(this.fit, MIN_SCALE);
  }

  measured(viewport: Size): void {
    this.place({ viewport });
  }

  pictureLoaded(natural: Size): void {
    this.place({ natural, loaded: true });
  }

  zoom(direction: 1 | -1): void {
    this.scaleTo(this.state.getState().scale * ZOOM_STEP ** direction);
    this.settle();
  }

  showWhole(animated = false): void {
    this.place({ mode: 'fit', animated });
  }

  showActualSize(): void {
    this.place({ mode: 'actual', scale: 1, animated: false });
  }

  /** Toggles between the whole picture and its full size, where the point (from the centre) stays in place. */
  toggle(point: Point): void {
    const { loaded } = this.state.getState();
    if (!loaded) return;
    const { fit } = this;
    if (!this.isAtFit || fit >= 1 - SCALE_TOLERANCE) {
      this.showWhole(true);
      return;
    }
    const offset = { x: point.x * (1 - 1 / fit), y: point.y * (1 - 1 / fit) };
    this.place({ mode: 'actual', scale: 1, offset, animated: true });
  }

  pan(dx: number, dy: number): void {
    const { offset } = this.state.getState();
    this.place({ offset: { x: offset.x + dx, y: offset.y + dy }, animated: false });
  }

  scaleTo(scale: number): void {
    this.place({ mode: 'custom', scale: clampViewerScale(scale, this.fit), animated: false });
  }

  /** After zooming: snaps to the whole picture when the scale is close to it. */
  settle(): void {
    if (isSameScale(this.state.getState().scale, this.fit)) this.showWhole();
  }

  private place(change: Partial<ZoomState>): void {
    const next = { ...this.state.getState(), ...change };
    const { natural, viewport, mode, offset } = next;
    const scale = mode === 'fit' ? fitScale(natural, viewport) : next.scale;
    const bounds = panBounds(natural, scale, viewport);
    const within = (value: number, bound: number) => Math.min(bound, Math.max(-bound, value));
    this.state.setState({
      ...next,
      scale,
      offset: mode === 'fit' ? CENTRE : { x: within(offset.x, bounds.x), y: within(offset.y, bounds.y) },
    });
  }
}
