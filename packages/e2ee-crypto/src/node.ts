import { createCore } from './core';
import { nodePrimitives } from './primitives-node';

/** As `invokeCore` of the package's main module, several times faster; needs Node. */
export const invokeCore = createCore(nodePrimitives);
