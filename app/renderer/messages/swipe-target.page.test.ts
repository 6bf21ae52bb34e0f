/*
 * Checks where a swipe may start, taking the i element in each piece of markup as the touched one.
 */
import { expect, test } from 'vitest';
import { isSwipeExcludedTarget } from './swipe-target';

// The last two differ in which element is the surface: a button that is one itself allows the
// swipe, a button inside one doesn't.
test.each([
  ['<p><i>x</i></p>', false],
  ['<a href="#"><i>x</i></a>', true],
  ['<div role="slider"><i>x</i></div>', true],
  ['<button data-message-gesture-surface><i>x</i></button>', false],
  ['<div data-message-gesture-surface><button><i>x</i></button></div>', true],
])('a swipe that starts within %s', (html, excluded) => {
  document.body.innerHTML = html;
  expect(isSwipeExcludedTarget(document.querySelector('i')!)).toBe(excluded);
});
