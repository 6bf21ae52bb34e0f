import { API_ORIGIN } from '@nadri/shared/configuration';

interface ClockObservation {
  /** Milliseconds since the epoch, estimated for the moment of the observation. */
  serverTime: number;
  /** On the monotonic clock. */
  observedAt: number;
  /** The same moment by the clock of the computer. */
  localTime: number;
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
const RIGHT_CLOCK_ERROR_MS = 60_000;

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
  page.__nadriDeviceProofClocks.set(origin, { serverTime, observedAt, localTime: Date.now() });
}

const observationOf = (baseUrl: string) => page.__nadriDeviceProofClocks?.get(secureOrigin(baseUrl) ?? '');

/** The time for a device proof: the server's as far as it is known, so that a wrong local clock does no harm. */
export function deviceProofNow(baseUrl: string): number {
  const observation = observationOf(baseUrl);
  if (observation) {
    const age = performance.now() - observation.observedAt;
    if (age >= 0 && age <= OBSERVATION_LIFETIME_MS) return Math.trunc(observation.serverTime + age);
  }
  return Date.now();
}

/** For what lasts hours, such as a mute: the server's time also long after it was last seen. */
export function serverNow(): number {
  const now = Date.now();
  const observation = observationOf(API_ORIGIN);
  if (!observation) return now;
  const { serverTime, observedAt, localTime } = observation;
  // The monotonic clock may stop while the computer sleeps; the other one may have been set right since.
  const steadyTime = serverTime + performance.now() - observedAt;
  const isRight = Math.abs(now - steadyTime) < RIGHT_CLOCK_ERROR_MS;
  return Math.trunc(isRight ? steadyTime : now + serverTime - localTime);
}
