/** How far a face moves from its centre, in pixels. */
const TRAVEL = 2.5;

let faces = 0;
let stopFollowing = () => {};

/**
 * Lets all generated faces look towards the pointer. One listener and one style rule serve them all: a variable
 * on the page's root would recompute the style of every element on each move. Returns a function for when a face goes.
 */
export function followPointer(): () => void {
  if (faces++ === 0) stopFollowing = startFollowing();
  return () => {
    if (--faces === 0) stopFollowing();
  };
}

function startFollowing(): () => void {
  const style = document.createElement('style');
  style.textContent =
    '@media (pointer: fine) and (prefers-reduced-motion: no-preference) { [data-follows-pointer] { translate: 0 0 } }';
  document.head.append(style);
  const rule = (style.sheet?.cssRules[0] as CSSMediaRule | undefined)?.cssRules[0] as
    | CSSStyleRule
    | undefined;
  let frame = 0;

  function look({ clientX, clientY }: PointerEvent) {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      const x = ((clientX / window.innerWidth) * 2 - 1) * TRAVEL;
      const y = ((clientY / window.innerHeight) * 2 - 1) * TRAVEL;
      rule?.style.setProperty('translate', `${x.toFixed(1)}px ${y.toFixed(1)}px`);
    });
  }

  window.addEventListener('pointermove', look, { passive: true });
  return () => {
    window.removeEventListener('pointermove', look);
    cancelAnimationFrame(frame);
    style.remove();
  };
}
