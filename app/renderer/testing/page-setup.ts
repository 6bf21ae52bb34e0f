import { cleanup, configure } from '@testing-library/react';
import { vi } from 'vitest';

/** What `findBy…` and `waitFor` wait for may take long on a busy machine. */
configure({ asyncUtilTimeout: 60_000 });

/** The files of one process share its page. What an earlier file left there has to end before its elements go. */
vi.useRealTimers();
vi.unstubAllGlobals();
vi.restoreAllMocks();
cleanup();
document.body.replaceChildren();
localStorage.clear();
sessionStorage.clear();

/** jsdom measures nothing. */
globalThis.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
};
