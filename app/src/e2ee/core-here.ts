import { type CoreReply, type CoreRequest, coreReadOps } from '@nadri/shared/e2ee/store/store-operation';
import type { Core } from './core-processes';

/**
 * Answers in this very process, which then holds the account's keys: only for tests, where starting a process for
 * each request would take most of the time.
 */
export function coreHere(invokeCore: (request: never) => Promise<unknown>): Core {
  // As between processes, everything travels as a copy.
  const copy = (value: unknown) => JSON.parse(JSON.stringify(value));
  return {
    prepare: () => {},
    invokeBinary: async (request: CoreRequest): Promise<CoreReply> => {
      const readOnly = coreReadOps.includes(request.op) || undefined;
      return copy(await invokeCore(copy({ ...request, readOnly }) as never));
    },
    close: () => {},
  };
}
