import type { CoordinationScope, Queue } from '../coordination';

/** Work on an account's devices and backups that all transport objects of a page share, by account. */
export interface RecoveryFlights {
  readonly rotations: Map<string, Promise<unknown>>;
  readonly restores: Map<string, Promise<unknown>>;
  readonly backups: Queue;
  /** By account and chat: the groups that were in order when they were last looked through. */
  readonly orderlyGroups: Map<string, OrderlyGroup>;
}

export interface OrderlyGroup {
  /** What the list of chats said of the group then. */
  line: string;
  /** On the monotonic clock. */
  trustedUntil: number;
}

const flights = new WeakMap<CoordinationScope, RecoveryFlights>();

export function recoveryFlights(scope: CoordinationScope): RecoveryFlights {
  const known = flights.get(scope);
  if (known) return known;
  const created = {
    rotations: new Map(),
    restores: new Map(),
    backups: new Map(),
    orderlyGroups: new Map(),
  };
  flights.set(scope, created);
  return created;
}
