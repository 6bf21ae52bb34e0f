import type { CoordinationScope, Queue } from './coordination';

/** Work on an account's devices and backups that all transport objects of a page share, by account. */
export interface RecoveryFlights {
  readonly rotations: Map<string, Promise<unknown>>;
  readonly restores: Map<string, Promise<unknown>>;
  readonly backups: Queue;
}

const flights = new WeakMap<CoordinationScope, RecoveryFlights>();

export function recoveryFlights(scope: CoordinationScope): RecoveryFlights {
  const known = flights.get(scope);
  if (known) return known;
  const created: RecoveryFlights = { rotations: new Map(), restores: new Map(), backups: new Map() };
  flights.set(scope, created);
  return created;
}
