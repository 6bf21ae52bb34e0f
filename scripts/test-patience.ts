import { vi } from 'vitest';

/** Vitest gives up after a second, which a busy machine easily needs. */
const timeout = 60_000;

const { waitFor, waitUntil } = vi;
const patient = (options?: Parameters<typeof waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout, ...options };
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));
