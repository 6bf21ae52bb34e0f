import { vi } from 'vitest';

class Observer {
  observe(_target?: Element) {}
  unobserve() {}
  disconnect() {}
}

/** What the tests' browser lacks, since it lays nothing out. `vi.unstubAllGlobals` takes it back. */
export function stubLayout(): void {
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {} }));
  vi.stubGlobal('ResizeObserver', Observer);
  vi.stubGlobal('IntersectionObserver', Observer);
  Element.prototype.scrollTo = () => {};
}

/**
 * Gives elements a height, for lists that draw only what is in view. `vi.unstubAllGlobals` and `vi.restoreAllMocks` take
 * it back.
 */
export function playHeights(heightOf: (element: Element) => number): void {
  vi.spyOn(HTMLElement.prototype, 'offsetParent', 'get').mockReturnValue(document.body);
  vi.stubGlobal(
    'ResizeObserver',
    class extends Observer {
      constructor(private readonly report: (sizes: object[]) => void) {
        super();
      }
      override observe(target?: Element) {
        const contentRect = { width: 300, height: heightOf(target!) };
        queueMicrotask(() => this.report([{ target, contentRect }]));
      }
    },
  );
}
