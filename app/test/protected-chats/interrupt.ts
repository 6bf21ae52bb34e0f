import type { Installation } from './installation';

/** Does something else before or after the first such step, while its caller waits. */
export function interrupt(device: Installation, moment: RegExp, meanwhile: () => Promise<unknown>): void {
  let isDone = false;
  const reach = async (name: string) => {
    if (isDone || !moment.test(name)) return;
    isDone = true;
    await meanwhile();
  };
  const late = async <T>(name: string, work: () => Promise<T>): Promise<T> => {
    await reach(`before ${name}`);
    const result = await work();
    await reach(`after ${name}`);
    return result;
  };
  const { runtime, services } = device;
  const { invokeCrypto } = runtime;
  const { fetch } = services;
  runtime.invokeCrypto = (userId, op, input) => late(`core.${op}`, () => invokeCrypto(userId, op, input));
  services.fetch = (url, init) => late(`${init.method} ${url}`, () => fetch(url, init));
}

/** What is written to such an address gets no response, whether the service hears it or not. Returns what ends that. */
export function breakOff({ services }: Installation, address: RegExp, isHeard = false): () => void {
  const { fetch } = services;
  services.fetch = async (url, init) => {
    if (init.method === 'GET' || !address.test(url)) return fetch(url, init);
    if (isHeard) await fetch(url, init);
    throw new TypeError('fetch failed');
  };
  return () => {
    services.fetch = fetch;
  };
}

export interface Stop {
  readonly reached: Promise<void>;
  goOn(): void;
}

/** Lets the device wait before or after the first such step. */
export function stopAt(device: Installation, moment: RegExp): Stop {
  let reach!: () => void;
  let goOn!: () => void;
  const reached = new Promise<void>((resolve) => (reach = resolve));
  const end = new Promise<void>((resolve) => (goOn = resolve));
  interrupt(device, moment, () => {
    reach();
    return end;
  });
  return { reached, goOn };
}
