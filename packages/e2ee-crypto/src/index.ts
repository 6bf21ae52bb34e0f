import { createCore } from './core';
import { portablePrimitives } from './primitives-portable';

export type { CryptoCoreRequest, CryptoCoreResponse } from './core';

/** Carries out one request of the MLS core in this process, in any environment. */
export const invokeCore = createCore(portablePrimitives);
