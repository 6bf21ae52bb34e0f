import type { ApplicationPayload } from '@nadri/shared/e2ee/history-types';
import type { OrderlyGroups } from './groups/orderly-groups';

/**
 * What the page's short-lived transport objects share: queues and running requests per account and chat, observations
 * of the server's clock, and the markers by which a screen learns that a contact's verification has changed.
 */

/** Steps of one key run one after another, whatever becomes of those before. */
export type Queue = Map<string, Promise<void>>;

export interface Flight<T> {
  readonly result: Promise<T>;
  /** Later callers may share the result as long as nothing that they wait for can have been read already. */
  joinable: boolean;
}

/** Files that are just going up, with the message that they belong to. */
export interface RunningUpload {
  readonly controller: AbortController;
  /** Nobody waits for them: files that a user sends now go first. */
  readonly isUnattended: boolean;
  /** Known once they are encrypted. */
  messageId?: string;
}

export class CryptoCoordination {
  /** By account: chat synchronisations. */
  readonly sync: Queue = new Map();
  /** By account, and by account and chat: deliveries of commits. */
  readonly commit: Queue = new Map();
  /** By account and chat: enrolments that are continued. */
  readonly enrollment: Queue = new Map();
  /** By account and chat. */
  readonly uploads = new Map<string, RunningUpload>();
  /** By account and chat: attachment sends and resumptions. */
  readonly attachments: Queue = new Map();
  /** By account: all its interrupted uploads, which go on one after another. */
  readonly resumptions = new Map<string, Promise<unknown>>();
  /** By account and chat: membership changes, leaf updates and welcome refreshes. */
  readonly membership: Queue = new Map();
  /** By account: publications of key packages. */
  readonly keyPackages: Queue = new Map();
  /** By account and chat of two that was begun here: the other person. */
  readonly partners = new Map<string, string>();
  /**
   * On the monotonic clock: by device, until when nobody waits for its keys; by chat and device, until when the chat goes on
   * without it although it has some.
   */
  readonly leftOutUntil = new Map<string, number>();
  /** By origin, account, device and welcome: acknowledgements already asked for. */
  readonly welcomeAcks = new Map<string, Promise<unknown>>();
  /** By origin, account and chat. */
  readonly syncFlights = new Map<string, Flight<ApplicationPayload[]>>();
  /** By account, and by account and chat: encrypted sends. */
  readonly sends: Queue = new Map();
  /** By origin and account. */
  readonly selfSyncFlights = new Map<string, Flight<void>>();
  /** By origin and account: the registration of the account's first device. */
  readonly registration = new Map<string, Promise<unknown>>();
  /** By account: changes of this device's signing key. */
  readonly rotations = new Map<string, Promise<unknown>>();
  /** By account: restores with a code. */
  readonly restores = new Map<string, Promise<unknown>>();
  /** By account. */
  readonly backups: Queue = new Map();
  /** By account: when the next one that nobody waits for is due, on the monotonic clock. */
  readonly nextBackups = new Map<string, number>();
  /** By device. */
  readonly orderlyGroups = new Map<string, OrderlyGroups>();

  isLeftOut(key: string): boolean {
    return performance.now() < (this.leftOutUntil.get(key) ?? 0);
  }
}

export interface CoordinationScope {
  __nadriCryptoCoordination?: Partial<CryptoCoordination>;
}

/** The page has one; a process that plays several devices keeps one for each. */
export function cryptoCoordination(scope: CoordinationScope): CryptoCoordination {
  const found = scope.__nadriCryptoCoordination;
  if (found instanceof CryptoCoordination) return found;
  const coordination = Object.assign(new CryptoCoordination(), found);
  scope.__nadriCryptoCoordination = coordination;
  return coordination;
}

/**
 * After that others go on: a service may leave a request for one chat without an answer. Whoever finds the store busy with an
 * event waits a little longer.
 */
const LONGEST_TURN_MS = 1_500;

/**
 * Not re-entrant: a step that enters the queue it is running in never ends. Steps that only should not be too many at a time
 * don't wait for one that takes long.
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

/** Whether the work ends, be it with a failure, while others can still wait for it. */
export async function isOverSoon(work: Promise<unknown>, limitMs = LONGEST_TURN_MS): Promise<boolean> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<boolean>((resolve) => {
    timer = setTimeout(() => resolve(false), limitMs);
  });
  const end = () => true;
  const isOver = await Promise.race([work.then(end, end), late]);
  clearTimeout(timer);
  return isOver;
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

interface ClockObservation {
  /** Milliseconds since the epoch, estimated for the moment of the observation. */
  serverTime: number;
  /** On the monotonic clock. */
  observedAt: number;
}

const page = globalThis as {
  __nadriDeviceProofClocks?: Map<string, ClockObservation>;
  location?: { href: string };
};

const OBSERVATION_LIFETIME_MS = 60_000;
/** A response that took longer says too little about the server's present time. */
const LONGEST_ROUND_TRIP_MS = 10_000;
/** The Date header counts whole seconds: on average half a second has passed since. */
const DATE_HEADER_MEAN_ERROR_MS = 500;

function secureOrigin(address: string): string | undefined {
  try {
    const { protocol, origin } = new URL(address, page.location?.href);
    return protocol === 'https:' ? origin : undefined;
  } catch {
    return undefined;
  }
}

export function observeServerClock(baseUrl: string, response: Response, startedAt: number): void {
  const origin = secureOrigin(baseUrl);
  if (!origin || secureOrigin(response.url) !== origin || response.redirected) return;
  if (response.status < 200 || response.status > 499) return;
  const observedAt = performance.now();
  const roundTrip = observedAt - startedAt;
  if (roundTrip < 0 || roundTrip > LONGEST_ROUND_TRIP_MS) return;
  const age = Number(response.headers.get('Age') ?? 0);
  if (!Number.isNaN(age) && age !== 0) return;
  const date = Date.parse(response.headers.get('Date') ?? '');
  if (Number.isNaN(date)) return;
  page.__nadriDeviceProofClocks ??= new Map();
  const serverTime = date + DATE_HEADER_MEAN_ERROR_MS + roundTrip / 2;
  page.__nadriDeviceProofClocks.set(origin, { serverTime, observedAt });
}

/** The time for a device proof: the server's as far as it is known, so that a wrong local clock does no harm. */
export function deviceProofNow(baseUrl: string): number {
  const observation = page.__nadriDeviceProofClocks?.get(secureOrigin(baseUrl) ?? '');
  if (observation) {
    const age = performance.now() - observation.observedAt;
    if (age >= 0 && age <= OBSERVATION_LIFETIME_MS) return Math.trunc(observation.serverTime + age);
  }
  return Date.now();
}

interface ContactMarkers {
  readonly listeners: Set<() => void>;
  readonly markers: Map<string, string>;
}

const contactMarkers = new WeakMap<object, Map<string, ContactMarkers>>();

/** Calls the listener when a contact's fingerprint, status or revision, or the set of pins, changes from its first known value. */
export function subscribeContactMarkers(runtime: object, userId: string, listener: () => void): () => void {
  const accounts = contactMarkers.get(runtime) ?? new Map<string, ContactMarkers>();
  contactMarkers.set(runtime, accounts);
  const entry = accounts.get(userId) ?? { listeners: new Set(), markers: new Map() };
  accounts.set(userId, entry);
  entry.listeners.add(listener);
  return () => {
    entry.listeners.delete(listener);
    if (!entry.listeners.size && accounts.get(userId) === entry) accounts.delete(userId);
  };
}

export function setContactMarker(runtime: object, userId: string, key: string, value: string): void {
  const entry = contactMarkers.get(runtime)?.get(userId);
  if (!entry) return;
  const previous = entry.markers.get(key);
  entry.markers.set(key, value);
  if (previous === undefined || previous === value) return;
  for (const listener of [...entry.listeners]) listener();
}
