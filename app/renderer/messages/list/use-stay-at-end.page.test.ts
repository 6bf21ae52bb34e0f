import { fireEvent, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubLayout } from '../../testing/stub-layout';
import { useStayAtEnd } from './use-stay-at-end';

beforeEach(() => stubLayout());
afterEach(() => void vi.unstubAllGlobals());

const HEIGHT = 2_000;

test.each([
  ['nobody has touched it', () => {}, HEIGHT],
  ['the wheel was turned', (list: HTMLElement) => fireEvent.wheel(list), 700],
  // In some browsers the list then follows the mouse, with the button released.
  [
    'the middle button was clicked',
    (list: HTMLElement) => {
      fireEvent.pointerDown(list, { button: 1 });
      fireEvent.pointerUp(window, { button: 1 });
    },
    700,
  ],
])('a list that scrolls away from its end after %s', (_, touch, place) => {
  const list = Object.defineProperties(document.createElement('div'), {
    scrollHeight: { value: HEIGHT },
    clientHeight: { value: 500 },
  });
  const { rerender } = renderHook(() => useStayAtEnd({ current: list }, { current: list }));
  touch(list);
  for (const scrollTop of [1_000, 700]) {
    list.scrollTop = scrollTop;
    fireEvent.scroll(list);
  }
  // A message has come.
  rerender();
  expect(list.scrollTop).toBe(place);
});

test('a list left a little above its end moves there for a message only, not under a click', () => {
  const list = Object.defineProperties(document.createElement('div'), {
    scrollHeight: { value: HEIGHT, configurable: true },
    clientHeight: { value: 500, configurable: true },
  });
  const { rerender } = renderHook(
    ({ newest }) => useStayAtEnd({ current: list }, { current: list }, newest),
    { initialProps: { newest: 'one' } },
  );
  fireEvent.wheel(list);
  list.scrollTop = 1_450;
  fireEvent.scroll(list);
  // A pressed message gets the focus.
  rerender({ newest: 'one' });
  expect(list.scrollTop).toBe(1_450);
  // Somebody reacts to the last message.
  Object.defineProperty(list, 'scrollHeight', { value: HEIGHT + 30 });
  rerender({ newest: 'one' });
  expect(list.scrollTop).toBe(1_450);
  // A phone's keyboard must not cover what is being answered.
  Object.defineProperty(list, 'clientHeight', { value: 200 });
  rerender({ newest: 'one' });
  expect(list.scrollTop).toBe(1_750);
  Object.defineProperty(list, 'clientHeight', { value: 500 });
  // The browser leaves no room under the last message.
  list.scrollTop = HEIGHT + 30 - 500;
  rerender({ newest: 'one' });
  expect(list.scrollTop).toBe(1_450);
  rerender({ newest: 'two' });
  expect(list.scrollTop).toBe(HEIGHT + 30);
});
