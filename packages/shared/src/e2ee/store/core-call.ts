import { type CallCore, type CoreReply, type CoreRequest, coreReadOps } from './store-operation';

/** Calls the MLS core within this process. Values are copied, as they would be between processes. */
export function callInProcess(invokeCore: (request: never) => Promise<unknown>): CallCore {
  return async ({ state, ...request }) => {
    const readOnly = coreReadOps.includes(request.op as string) || undefined;
    const copy: CoreRequest = JSON.parse(JSON.stringify({ ...request, readOnly }));
    if (state !== undefined) copy.state = state;
    const { state: next, ...reply } = (await invokeCore(copy as never)) as CoreReply;
    const answer: CoreReply = JSON.parse(JSON.stringify(reply));
    if (next !== undefined) answer.state = next;
    return answer;
  };
}
