export interface StoreRequest {
  id: number;
  userId: string;
  op: string;
  /** As JSON: what is undefined in the page must not get into the record. */
  input: string;
}

export type StoreReply = { id: number; result: Record<string, unknown> } | { id: number; error: string };

/** Old archives are looked for at most this often. */
export const SWEEP_INTERVAL_MS = 5 * 60_000;

/** Its script is one of the smaller ones: on a slower line the page itself would not be there. */
const START_LIMIT_MS = 60_000;

interface Waiting {
  resolve(result: Record<string, unknown>): void;
  reject(error: Error): void;
}

/** The page's side of the protected store, which runs in a worker from the first request on. */
export class CryptoStoreClient {
  private worker: Worker | undefined;
  private nextId = 1;
  private readonly waiting = new Map<number, Waiting>();

  invoke(userId: string, op: string, input: Record<string, unknown> = {}): Promise<Record<string, unknown>> {
    return new Promise((resolve, reject) => {
      const id = this.nextId++;
      const request: StoreRequest = { id, userId, op, input: JSON.stringify(input) };
      this.worker ??= this.start();
      this.waiting.set(id, { resolve, reject });
      this.worker.postMessage(request);
    });
  }

  private start(): Worker {
    const worker = new Worker(new URL('./store-worker.ts', import.meta.url), { type: 'module' });
    // Its script could not be loaded: the next request tries it again.
    const fail = (reason: string) => {
      console.error('[crypto] The protected store has failed', reason);
      clearTimeout(startLimit);
      worker.terminate();
      this.worker = undefined;
      for (const { reject } of this.waiting.values()) reject(new Error('Secure storage unavailable'));
      this.waiting.clear();
    };
    const startLimit = setTimeout(() => fail('It has not started'), START_LIMIT_MS);
    worker.addEventListener('message', ({ data }: MessageEvent<StoreReply>) => {
      clearTimeout(startLimit);
      const waiting = this.waiting.get(data.id);
      this.waiting.delete(data.id);
      if ('result' in data) waiting?.resolve(data.result);
      else waiting?.reject(new Error(data.error));
    });
    worker.addEventListener('error', ({ message }) => fail(message));
    return worker;
  }
}
