import { callInProcess } from '@nadri/shared/e2ee/store/core-call';
import type { Core } from './core-processes';

/**
 * Runs the core in this very process, which then holds the account's keys: only for tests, where starting a process for
 * each request would take most of the time.
 */
export function coreHere(invokeCore: (request: never) => Promise<unknown>): Core {
  return { prepare: () => {}, invokeBinary: callInProcess(invokeCore), close: () => {} };
}
