import { onTestFinished, vi } from 'vitest';

/** For what listens as long as its page is open. The returned function closes the page: it hears no more of what happens. */
export function listenInPage(start: () => void, targets: EventTarget[] = [window, document]): () => void {
  const spies = targets.map((target) => vi.spyOn(target, 'addEventListener'));
  start();
  const added = spies.flatMap(({ mock }, index) =>
    mock.calls.map((call) => ({ target: targets[index]!, call })),
  );
  for (const spy of spies) spy.mockRestore();
  return () => {
    for (const { target, call } of added) target.removeEventListener(...call);
  };
}

export function listenDuringTest(start: () => void): void {
  onTestFinished(listenInPage(start));
}
