import type { FastifyInstance } from 'fastify';
import { SECOND } from './time';

/** A failure for the next matching requests. */
export interface Fault {
  /** Every method when absent. */
  method?: string;
  /** A pattern for the path without its query. */
  path: string;
  /** How many requests are affected; one when absent. */
  times?: number;
  /** Waits before the work is done. */
  delayMs?: number;
  /** Responds immediately with this status, without doing the work. */
  status?: number;
  /** Does the work, then drops the response like a broken connection. */
  dropAnswer?: boolean;
}

const LONGEST_DELAY = 60 * SECOND;

/** Failures on demand, for tests. Only available in a service that was started with faults allowed. */
export class Faults {
  #waiting: (Fault & { left: number })[] = [];

  add(fault: Fault): void {
    this.#waiting.push({ ...fault, left: fault.times ?? 1 });
  }

  clear(): void {
    this.#waiting = [];
  }

  /** Other processes post a fault to /faults, or to the paths of `cuts` to break connections. */
  install(http: FastifyInstance, cuts: Record<string, () => void>): void {
    http.post('/faults', { config: { public: true } }, async (request) => {
      this.add(request.body as Fault);
      return {};
    });
    for (const [name, cut] of Object.entries(cuts)) {
      http.post(`/faults/${name}`, { config: { public: true } }, async () => {
        cut();
        return {};
      });
    }
    const dropped = new WeakSet<object>();
    http.addHook('onRequest', async (request, reply) => {
      const fault = this.#take(request.method, request.url.split('?', 1)[0] ?? '');
      if (!fault) return;
      if (fault.delayMs) {
        await new Promise((resolve) => setTimeout(resolve, Math.min(fault.delayMs ?? 0, LONGEST_DELAY)));
      }
      if (fault.dropAnswer) dropped.add(request);
      if (fault.status) return reply.code(fault.status).send({ statusCode: fault.status });
    });
    http.addHook('onSend', async (request, reply, payload) => {
      if (dropped.has(request)) reply.raw.destroy();
      return payload;
    });
  }

  #take(method: string, path: string): Fault | undefined {
    const fault = this.#waiting.find(
      (one) => (!one.method || one.method === method) && new RegExp(one.path).test(path),
    );
    if (fault && --fault.left <= 0) this.#waiting = this.#waiting.filter((one) => one !== fault);
    return fault;
  }
}
