import type { StoreOp, StoreOperations } from '@nadri/shared/e2ee/store/store-operations';

/** The account's protected store as an object: each operation is a method. */
export const storeClient = (invoke: (op: StoreOp, input: object) => Promise<unknown>): StoreOperations =>
  new Proxy({} as StoreOperations, {
    get:
      (_, op) =>
      (input: object = {}) =>
        invoke(op as StoreOp, input),
  });
