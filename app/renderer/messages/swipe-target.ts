const swipeExcludedControls = [
  'a',
  'button',
  'input',
  'textarea',
  'select',
  '[role="button"]',
  '[role="slider"]',
  '[data-media-control]',
  '[data-horizontal-gesture]',
].join(', ');

/** Controls keep their touches; only one that is itself the message's gesture surface shares them with the swipe. */
export function isSwipeExcludedTarget(element: Element): boolean {
  const control = element.closest(swipeExcludedControls);
  return control !== null && control !== element.closest('[data-message-gesture-surface]');
}
