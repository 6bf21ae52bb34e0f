/*
 * Plays touch events on SwipeToReply and checks when it replies, that the message returns to its
 * place, and whether the click afterwards reaches the row around it. The stubbed matchMedia
 * matches every query, as a phone layout needs.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SwipeToReply } from './swipe-to-reply';

beforeEach(() => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

// Each case lists the positions of the moves, then the start. From 300 to 240 is 60 pixels, more
// than the 48 that are enough at any speed. From 300 to 262 is 38, which needs speed, and the
// repeated 262 brings the speed to 0 before the finger lifts.
test.each<[string, number[], number, boolean]>([
  ['far to the left', [280, 240], 300, true],
  ['not far enough, at rest in the end', [280, 262, 262], 300, false],
  ['to the right', [320, 360], 300, false],
  ['from the edge of the window, which means "back"', [10, -40], 20, false],
])('a finger that moves %s', (_name, path, start, replies) => {
  const onReply = vi.fn();
  const onClick = vi.fn();
  render(
    // biome-ignore lint/a11y: stands for the row around it
    <div onClick={onClick}>
      <SwipeToReply enabled onReply={onReply}>
        Привет
      </SwipeToReply>
    </div>,
  );
  const message = screen.getByText('Привет');
  const finger = (clientX: number) => ({ pointerId: 1, pointerType: 'touch', clientX, clientY: 100 });
  fireEvent.pointerDown(message, finger(start));
  for (const x of path) fireEvent.pointerMove(message, finger(x));
  fireEvent.pointerUp(message, finger(path.at(-1)!));
  expect(onReply).toHaveBeenCalledTimes(replies ? 1 : 0);
  expect(message.style.transform).toBe('');
  // The click that ends a swipe belongs to it.
  fireEvent.click(message);
  // Repeats the component's limits: 10 pixels to the left make a swipe, unless it starts within 24
  // pixels of the edge. The second case gets no reply, yet its click is swallowed.
  const wasSwiped = start - Math.min(...path) >= 10 && start > 24;
  expect(onClick).toHaveBeenCalledTimes(wasSwiped ? 0 : 1);
});

test('a scroll stays a scroll', () => {
  const onReply = vi.fn();
  render(
    <SwipeToReply enabled onReply={onReply}>
      Привет
    </SwipeToReply>,
  );
  const message = screen.getByText('Привет');
  const finger = (clientX: number, clientY: number) => ({
    pointerId: 1,
    pointerType: 'touch',
    clientX,
    clientY,
  });
  fireEvent.pointerDown(message, finger(300, 100));
  // Moving 20 pixels down and only 4 to the left gives up the swipe, so the 96 pixels to the left
  // that follow count for nothing.
  fireEvent.pointerMove(message, finger(296, 120));
  fireEvent.pointerMove(message, finger(200, 120));
  fireEvent.pointerUp(message, finger(200, 120));
  expect(onReply).not.toHaveBeenCalled();
});
