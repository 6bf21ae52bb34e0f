/*
 * Drives the back gesture with made-up touches and fake timers. The surface is the pane itself, so
 * its `--edge-back-offset` shows how far it was moved, and `onBack` shows how the swipe ended.
 */
import { cleanup, createEvent, fireEvent, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useEdgeBackGesture } from './use-edge-back-gesture';

const onBack = vi.fn();
let pane: HTMLElement;

function Pane() {
  return (
    <div data-testid="pane" {...useEdgeBackGesture({ enabled: true, onBack, surface: (pane) => pane })} />
  );
}

beforeEach(() => {
  vi.useFakeTimers();
  onBack.mockClear();
  pane = render(<Pane />).getByTestId('pane');
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

type Step = 'pointerDown' | 'pointerMove' | 'pointerUp' | 'pointerCancel';

function touch(step: Step, x: number, y = 0, at = 0, pointerId = 1) {
  const event = createEvent[step](pane, { clientX: x, clientY: y, pointerId, pointerType: 'touch' });
  // The speed is worked out from time stamps, so each step sets its own. React takes the current
  // time in place of a stamp of 0, hence the 1.
  Object.defineProperty(event, 'timeStamp', { value: 1 + at });
  fireEvent(pane, event);
}

const offset = () => pane.style.getPropertyValue('--edge-back-offset');

// At a width of 300 the needed distance is 0.28 * 300 = 84, so 86 is enough and 83 isn't; at 400
// it is capped at 96. The flick covers only 40 px, but at 40 / 50 = 0.8 px per ms.
it.each([
  { name: 'a slow long swipe from the edge', from: 24, to: 110, took: 1000, width: 300, back: true },
  { name: 'a start beside the edge', from: 25, to: 200, took: 1000, width: 300, back: false },
  { name: 'too short on a narrow surface', from: 0, to: 83, took: 1000, width: 300, back: false },
  { name: 'far enough on a wide surface', from: 0, to: 96, took: 1000, width: 400, back: true },
  { name: 'too short on a wide surface', from: 0, to: 95, took: 1000, width: 400, back: false },
  { name: 'a short flick', from: 0, to: 40, took: 50, width: 400, back: true },
])('$name goes back: $back', ({ from, to, took, width, back }) => {
  vi.spyOn(pane, 'getBoundingClientRect').mockReturnValue({ width } as DOMRect);
  touch('pointerDown', from);
  touch('pointerMove', to, 0, took);
  touch('pointerUp', to, 0, took);
  // Going back waits for the slide to end. No `transitionend` comes here, so the time limit of 180
  // + 80 = 260 ms ends it.
  expect(onBack).not.toHaveBeenCalled();
  vi.advanceTimersByTime(260);
  expect(onBack).toHaveBeenCalledTimes(back ? 1 : 0);
  // A press beyond 24 px is never followed, so the property isn't even set.
  expect(offset()).toBe(from > 24 ? '' : '0px');
});

// A swipe needs 10 px to the right and 1.5 times its vertical way: 6 needs 9, but 7 needs 10.5.
it.each([
  { x: 9, y: 0, moves: false },
  { x: 10, y: 6, moves: true },
  { x: 10, y: 7, moves: false },
])('a finger at $x, $y moves the surface: $moves', ({ x, y, moves }) => {
  vi.spyOn(pane, 'getBoundingClientRect').mockReturnValue({ width: 300 } as DOMRect);
  touch('pointerDown', 0);
  touch('pointerMove', x, y);
  expect(offset()).toBe(moves ? `${x}px` : '');
});

it('does not go back when the page changed while the surface slid out, or a second finger came', () => {
  vi.spyOn(pane, 'getBoundingClientRect').mockReturnValue({ width: 300 } as DOMRect);
  touch('pointerDown', 0);
  touch('pointerMove', 200);
  touch('pointerUp', 200);
  // This arrives after the release but before the limit, and must both reset the surface and drop
  // the pending call.
  fireEvent.popState(window);
  expect(offset()).toBe('0px');
  vi.advanceTimersByTime(260);

  touch('pointerDown', 0);
  touch('pointerMove', 200);
  // The second finger ends the swipe, so the first one's release finds nothing to finish.
  touch('pointerDown', 5, 0, 0, 2);
  touch('pointerUp', 200);
  vi.advanceTimersByTime(260);
  expect(onBack).not.toHaveBeenCalled();
});
