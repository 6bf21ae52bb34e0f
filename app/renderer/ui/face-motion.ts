/** How far a face moves from its centre, in pixels. */
const TRAVEL = 2.5;
/** Smaller moves are invisible, and each one repaints every face. */
const STEP = 0.25;

export const BLINK_GROUPS = 6;
const BLINK_EVERY_MS = 900;
const BLINK_MS = 130;
/** Each blink repaints the window, so faces stop when the user is idle. */
const RESTS_AFTER_MS = 20_000;
const ACTIVITIES = ['pointermove', 'keydown', 'focus'];

let faces = 0;
let stop = () => {};

/**
 * Lets all generated faces look towards the pointer and blink. One listener, one timer and two style rules serve
 * them all: an endless animation in each face, or a variable on the page's root, would keep the processor busy.
 * Returns a function to call when a face is removed.
 */
export function animateFaces(): () => void {
  if (faces++ === 0) stop = start();
  return () => {
    if (--faces === 0) stop();
  };
}

function start(): () => void {
  const motionAllowed = window.matchMedia?.('(prefers-reduced-motion: no-preference)');
  if (!motionAllowed) return () => {};
  const style = document.createElement('style');
  style.textContent = `@media (prefers-reduced-motion: no-preference) {
    @media (pointer: fine) { [data-face] { translate: 0 0 } }
    [data-blinks="0"] { scale: 1 }
  }`;
  document.head.append(style);
  const [looks, blinks] = (style.sheet!.cssRules[0] as CSSMediaRule).cssRules;
  const look = (looks as CSSMediaRule).cssRules[0] as CSSStyleRule;
  const blink = blinks as CSSStyleRule;

  const towards = (position: number, size: number) =>
    Math.round((((position / size) * 2 - 1) * TRAVEL) / STEP) * STEP;
  let shown = '';
  function followPointer({ clientX, clientY }: PointerEvent) {
    const next = `${towards(clientX, window.innerWidth)}px ${towards(clientY, window.innerHeight)}px`;
    if (next === shown) return;
    shown = next;
    look.style.translate = next;
  }

  let lastActivity = performance.now();
  const noteActivity = () => {
    lastActivity = performance.now();
  };
  let group = 0;
  let opening: ReturnType<typeof setTimeout> | undefined;
  const blinking = setInterval(() => {
    const isResting = document.hidden || performance.now() - lastActivity > RESTS_AFTER_MS;
    if (isResting || !motionAllowed.matches) return;
    group = (group + 1) % BLINK_GROUPS;
    blink.selectorText = `[data-blinks="${group}"]`;
    blink.style.scale = '1 0.1';
    opening = setTimeout(() => {
      blink.style.scale = '1';
    }, BLINK_MS);
  }, BLINK_EVERY_MS);

  window.addEventListener('pointermove', followPointer, { passive: true });
  for (const event of ACTIVITIES) window.addEventListener(event, noteActivity, { passive: true });
  return () => {
    window.removeEventListener('pointermove', followPointer);
    for (const event of ACTIVITIES) window.removeEventListener(event, noteActivity);
    clearInterval(blinking);
    clearTimeout(opening);
    style.remove();
  };
}
