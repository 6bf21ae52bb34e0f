import { vi } from 'vitest';

/**
 * The files of one process share what it has loaded. Each gets its own modules, with their state and its mocks, and none the
 * clock that an earlier one has left.
 */
vi.resetModules();
vi.useRealTimers();
vi.unstubAllGlobals();
vi.restoreAllMocks();

/** Vitest gives up after a second, which a busy machine easily needs. */
const timeout = 60_000;

const { waitFor, waitUntil } = vi;
const patient = (options?: Parameters<typeof waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout, ...options };
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));
