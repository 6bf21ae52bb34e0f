import { within } from '../core/time-limit';

/** Steps of one key run one after another, whatever becomes of those before. */
export type Queue = Map<string, Promise<void>>;

export interface Flight<T> {
  readonly result: Promise<T>;
  /** Later callers may share the result as long as nothing that they wait for can have been read already. */
  joinable: boolean;
}

/** After that others go on: the service may never answer a request for one chat. `DeviceLink` waits longer for a busy store. */
const LONGEST_TURN_MS = 1_500;

/**
 * Not re-entrant: a step that enters the queue it is running in never ends. Unless `isStrict`, the next step begins even before
 * one that takes long has ended.
 */
export async function runInOrder<T>(
  queue: Queue,
  key: string,
  step: () => Promise<T>,
  isStrict = true,
): Promise<T> {
  const earlier = queue.get(key) ?? Promise.resolve();
  const result = earlier.then(step);
  const tail = earlier.then(
    async () => void (await (isStrict ? result.catch(() => {}) : isOverSoon(result))),
  );
  queue.set(key, tail);
  try {
    return await result;
  } finally {
    if (queue.get(key) === tail) queue.delete(key);
  }
}

/** Whether the work ends within the limit, be it with a failure. */
export function isOverSoon(work: Promise<unknown>, limitMs = LONGEST_TURN_MS): Promise<boolean> {
  const end = () => true;
  return within(limitMs, work.then(end, end)).catch(() => false);
}

/** Lets other chats go on while the service is slow to respond in this one. */
export type GiveWay = <T>(work: Promise<T>) => Promise<T>;

/** A turn in a queue that can be left and taken again. */
export class Turn {
  private end = () => {};

  private constructor(private readonly enter: (step: () => Promise<void>) => Promise<void>) {}

  static async take<T>(
    enter: (step: () => Promise<void>) => Promise<void>,
    step: (turn: Turn) => Promise<T>,
  ): Promise<T> {
    const turn = new Turn(enter);
    await turn.begin();
    try {
      return await step(turn);
    } finally {
      turn.end();
    }
  }

  private begin(): Promise<void> {
    return new Promise((begin, fail) => {
      const hold = (end: () => void) => {
        this.end = end;
        begin();
      };
      this.enter(() => new Promise(hold)).catch(fail);
    });
  }

  /** Lets others go on in between when the work takes long. */
  async giveWay<T>(
    work: Promise<T>,
    leave: () => Promise<unknown> = async () => {},
    comeBack: () => Promise<unknown> = async () => {},
  ): Promise<T> {
    if (await isOverSoon(work)) return work;
    await leave();
    this.end();
    await Promise.allSettled([work]);
    await this.begin();
    await comeBack();
    return work;
  }
}

/** Callers that arrive while a run is under way get its outcome. */
export function shareRun<T>(
  runs: Map<string, Promise<unknown>>,
  key: string,
  run: () => Promise<T>,
): Promise<T> {
  const running = runs.get(key);
  if (running) return running as Promise<T>;
  const started = run().finally(() => {
    if (runs.get(key) === started) runs.delete(key);
  });
  runs.set(key, started);
  return started;
}

/**
 * Shares a run that can still be joined. A caller that comes too late waits for its end and starts a new one, which all that
 * waited share. `run` calls `close` right before it reads what later callers may have changed.
 */
export async function joinFlight<T>(
  flights: Map<string, Flight<T>>,
  key: string,
  run: (close: () => void) => Promise<T>,
): Promise<T> {
  const current = flights.get(key);
  if (current?.joinable) return current.result;
  if (current) {
    await current.result.catch(() => {});
    const next = flights.get(key);
    if (next && next !== current) return next.result;
  }
  let joinable = true;
  const close = () => {
    joinable = false;
  };
  const flight: Flight<T> = {
    result: Promise.resolve()
      .then(() => run(close))
      .finally(() => {
        if (flights.get(key) === flight) flights.delete(key);
      }),
    get joinable() {
      return joinable;
    },
  };
  flights.set(key, flight);
  return flight.result;
}
