/*
 * Feeds made-up touches to ViewerGestures together with a real ZoomStage and checks which actions
 * are called and how the zoom changes. Two clocks run independently: the touches carry their own
 * time stamps, which decide speed, double taps and click suppression, while fake timers drive the
 * long press and the delay before a step or close. Each test starts with a picture that fits the
 * viewport and a list of several items.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ViewerGestures } from './viewer-gestures';
import { ZoomStage } from './zoom-stage';

const actions = { step: vi.fn(), close: vi.fn(), openMenu: vi.fn() };
let gestures: ViewerGestures;
let stage: ZoomStage;
let viewport: HTMLElement;

/**
 * The fixed size puts the swipe limits at 96 px sideways, since 22% of 1000 is more, and 120 px
 * downwards, since 22% of 800 is more.
 */
function box(): HTMLElement {
  const element = document.createElement('div');
  Object.defineProperties(element, { clientWidth: { value: 1000 }, clientHeight: { value: 800 } });
  return element;
}

const touch = (x: number, y: number, timeStamp: number, pointerId = 1) => ({
  pointerId,
  pointerType: 'touch',
  button: 0,
  clientX: x,
  clientY: y,
  timeStamp,
  preventDefault() {},
});

/** A steady drag with a last movement of 1 px, so that only its length counts, unless it is flicked. */
function drag(dx: number, dy: number, { flick = false } = {}): void {
  gestures.press(touch(500, 300, 0));
  gestures.move(touch(500 + dx * 0.6, 300 + dy * 0.6, 400));
  // For a flick of -40 the last movement covers 16 px in 10 ms, or 1.6 px a millisecond; without
  // the flick it takes 3600 ms and is far too slow to count.
  gestures.move(touch(500 + dx, 300 + dy, flick ? 410 : 4000));
  gestures.release(touch(500 + dx, 300 + dy, flick ? 411 : 4001));
  // Runs the step or close that waits for the settling time after the release.
  vi.advanceTimersByTime(180);
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  viewport = box();
  gestures = new ViewerGestures(actions);
  // Without this, sideways drags would never become a swipe.
  gestures.hasSeveral = true;
  gestures.attach({ surface: box(), viewport, backdrop: box() });
  stage = new ZoomStage({});
  // The picture is twice as wide as the viewport, so it fits at a scale of 0.5.
  stage.measured({ width: 1000, height: 800 });
  stage.pictureLoaded({ width: 2000, height: 1000 });
  gestures.stage = stage;
});
afterEach(() => void vi.useRealTimers());

// The steep case moves 100 px sideways and 80 down: 100 is less than 1.35 × 80 and 80 is less than
// 1.2 × 100, so neither direction wins.
test.each([
  ['short and slow', -95, 0, {}, []],
  ['far enough', -96, 0, {}, [[1]]],
  ['to the right', 96, 0, {}, [[-1]]],
  ['a flick', -40, 0, { flick: true }, [[1]]],
  ['too short for a flick', -31, 0, { flick: true }, []],
  ['too steep', -100, 80, {}, []],
])('a swipe: %s', (_name, dx, dy, how, steps) => {
  drag(dx, dy, how);
  expect(actions.step.mock.calls).toEqual(steps);
  // The property stays empty if no swipe began; otherwise it must be back at 0px.
  expect(viewport.style.getPropertyValue('--gallery-offset-x')).toMatch(/^(?:0px)?$/);
});

test('a swipe down closes, one up or on a zoomed picture does not', () => {
  drag(0, -300);
  // One pixel short of the 120 px limit, and too slow for a flick.
  drag(0, 119);
  stage.showActualSize();
  drag(0, 300);
  drag(-300, 0);
  expect([actions.close.mock.calls.length, actions.step.mock.calls.length]).toEqual([0, 0]);
  // The sideways drag moved the zoomed picture by its full length instead of changing the slide.
  expect(stage.state.getState().offset.x).toBe(-300);
  stage.showWhole();
  drag(0, 120);
  expect(actions.close).toHaveBeenCalledOnce();
  expect(gestures.suppressTap(4100)).toBe(true);
  // The drag ended at 4001, so 4700 is 699 ms later and within the 800 ms grace, while 4900 is 899
  // ms later and outside it.
  expect([gestures.suppressTap(4700), gestures.suppressTap(4900)]).toEqual([true, false]);
});

test.each([
  ['a swipe', () => drag(-300, 0)],
  [
    'a swipe on a video',
    () => {
      // A video has no stage, but swiping has to work all the same.
      gestures.stage = null;
      drag(-300, 0);
    },
  ],
  [
    'moving a zoomed picture',
    () => {
      stage.showActualSize();
      drag(-300, 0);
    },
  ],
  [
    'a pinch',
    () => {
      gestures.press(touch(400, 300, 3980));
      gestures.press(touch(500, 300, 3990, 2));
      gestures.release(touch(500, 300, 4000, 2));
      gestures.release(touch(400, 300, 4001));
    },
  ],
])('after %s its own click does nothing, but the next tap counts', (_name, gesture) => {
  gesture();
  expect(gestures.suppressTap(4010)).toBe(true);
  // Most gestures have no click of their own.
  gesture();
  expect(gestures.suppressTap(6000)).toBe(false);
});

test('a new touch during the movement to the next picture does not lose the step', () => {
  gestures.press(touch(500, 300, 0));
  gestures.move(touch(300, 300, 100));
  gestures.release(touch(300, 300, 110));
  // The release only starts the movement; the step is still waiting for its timer.
  expect(actions.step).not.toHaveBeenCalled();
  gestures.press(touch(500, 300, 200));
  expect(actions.step).toHaveBeenCalledOnce();
  // The first timer must be cancelled, or the step would run twice. 500 ms is also too short for
  // the new touch to open the menu.
  vi.advanceTimersByTime(500);
  expect(actions.step).toHaveBeenCalledOnce();
});

test('two fingers zoom during any other gesture, and two taps show the full size', () => {
  gestures.press(touch(400, 300, 0));
  gestures.move(touch(430, 300, 10));
  // The first finger has already begun a swipe, which the second one must end.
  gestures.press(touch(530, 300, 20, 2));
  gestures.move(touch(630, 300, 30, 2));
  // The fingers went from 100 to 200 px apart, which doubles the starting scale of 0.5.
  expect(stage.state.getState().scale).toBe(1);
  gestures.release(touch(630, 300, 40, 2));
  gestures.release(touch(430, 300, 50));
  expect(actions.step).not.toHaveBeenCalled();
  stage.showWhole();

  const tap = (x: number, at: number) => {
    gestures.press(touch(x, 300, at));
    gestures.release(touch(x, 300, at + 10));
  };
  tap(500, 1000);
  // Soon enough but 40 px away, beyond the 36 px allowed, so it becomes the first tap of a new
  // pair.
  tap(540, 1200);
  expect(stage.isAtFit).toBe(true);
  tap(560, 1400);
  expect(stage.state.getState().mode).toBe('actual');
  // Stands for the browser's own double click 10 ms after the second tap; obeying it would undo
  // the zoom.
  gestures.doubleClick(touch(560, 300, 1420));
  expect(stage.state.getState().mode).toBe('actual');
});

test('a finger held still opens the menu', () => {
  gestures.press(touch(400, 300, 0));
  // 9 px is too far for a tap or a long press, but too short to begin a swipe.
  gestures.move(touch(409, 300, 10));
  vi.advanceTimersByTime(600);
  expect(actions.openMenu).not.toHaveBeenCalled();
  gestures.release(touch(409, 300, 700));
  gestures.press(touch(400, 300, 1000));
  vi.advanceTimersByTime(550);
  expect(actions.openMenu).toHaveBeenCalledWith({ x: 400, y: 300 });
});
