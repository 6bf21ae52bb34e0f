import { onTestFinished, vi } from 'vitest';

/** For what listens as long as the page is open: after the test it hears no more of what happens there. */
export function listenDuringTest(start: () => void): void {
  const added = [window, document].map((target) => ({ target, spy: vi.spyOn(target, 'addEventListener') }));
  start();
  for (const { target, spy } of added) {
    const calls = [...spy.mock.calls];
    spy.mockRestore();
    onTestFinished(() => {
      for (const [type, listener, options] of calls) target.removeEventListener(type, listener, options);
    });
  }
}
