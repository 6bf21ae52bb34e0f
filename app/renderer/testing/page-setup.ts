import { cleanup, configure } from '@testing-library/react';

/** What `findBy…` and `waitFor` wait for may take long on a busy machine. */
configure({ asyncUtilTimeout: 60_000 });

/** The files of one process share its document. What an earlier file left there has to end before its elements go. */
cleanup();
document.body.replaceChildren();

/** jsdom measures nothing. */
globalThis.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
};
