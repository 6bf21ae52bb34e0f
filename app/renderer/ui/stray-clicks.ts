interface Press {
  /** What lay under the pointer, from the inside out. */
  readonly path: readonly EventTarget[];
  readonly purpose: string | null | undefined;
  readonly time: number;
  readonly x: number;
  readonly y: number;
  /** Counted only for fingers: of a mouse, the browser counts the clicks. */
  readonly taps: number;
}

const DOUBLE_TAP_MS = 500;
const DOUBLE_TAP_PX = 24;
const CONTROL = 'a, button, input, label, select, summary, textarea, [role], [tabindex]';

/** What the button under the pointer does. One that opens something closes it with the next click. */
function purposeOf(target: EventTarget | null): string | null | undefined {
  if (!(target instanceof Element)) return undefined;
  const button = target.closest<HTMLElement>('[data-purpose], button[aria-expanded]');
  return button?.dataset['purpose'] ?? button?.getAttribute('aria-expanded');
}

function countTaps({ pointerType, timeStamp, clientX, clientY }: PointerEvent, last?: Press): number {
  const isRepeated =
    pointerType === 'touch' &&
    last &&
    timeStamp - last.time < DOUBLE_TAP_MS &&
    Math.hypot(clientX - last.x, clientY - last.y) < DOUBLE_TAP_PX;
  return isRepeated ? last.taps + 1 : 1;
}

/**
 * The second click of a double click is meant for what the first one has pressed. Whatever has come under the pointer
 * since then doesn't get it, nor does a button whose `data-purpose` or `aria-expanded` has changed.
 */
export function refuseStrayClicks(): void {
  /** The latest ones, the newest last. */
  let presses: readonly Press[] = [];

  const remember = (event: PointerEvent) => {
    const press: Press = {
      path: event.composedPath(),
      purpose: purposeOf(event.target),
      time: event.timeStamp,
      x: event.clientX,
      y: event.clientY,
      taps: countTaps(event, presses.at(-1)),
    };
    presses = [...presses.slice(-2), press];
  };

  const refuse = (event: MouseEvent) => {
    const { target, detail } = event;
    const last = presses.at(-1);
    // Keys and screen readers click without a press, and a label passes its click on to its field.
    if (detail === 0 || !(target instanceof Element) || !last?.path.includes(target)) return;
    const count = Math.max(detail, last.taps);
    // It may have opened its menu already: some open while their button is still held down.
    if (count === 1 && !target.closest('[data-purpose]')) return;
    const first = presses.at(-count) ?? presses[0]!;
    if (first.path.includes(target.closest(CONTROL) ?? target) && first.purpose === purposeOf(target)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  // A finger that scrolls doesn't tap.
  const forget = () => {
    presses = presses.slice(0, -1);
  };

  window.addEventListener('pointerdown', remember, true);
  window.addEventListener('pointercancel', forget, true);
  // It would take the focus from what the first click has opened.
  window.addEventListener('mousedown', refuse, true);
  window.addEventListener('click', refuse, true);
  window.addEventListener('dblclick', refuse, true);
}
