const { location } = globalThis as { location?: { href: string; origin: string } };

/** By address: how many requests for it are under way in this page. */
const reading = new Map<string, number>();

/** For these "no-store" costs nothing, and other tabs of the browser may have asked for the same. */
const isOfPage = (address: string): boolean =>
  !!location && new URL(address, location.href).origin === location.origin;

/**
 * Browsers let a request wait for an equal one under way, which may hang. "no-store" prevents that; at another origin it costs
 * a second round trip, so that it is not for every request.
 */
export async function readApart(
  address: string,
  read: (cache: { cache?: 'no-store' }) => Promise<Response>,
): Promise<Response> {
  const running = reading.get(address) ?? 0;
  reading.set(address, running + 1);
  try {
    return await read(running > 0 || isOfPage(address) ? { cache: 'no-store' } : {});
  } finally {
    const left = reading.get(address)! - 1;
    if (left > 0) reading.set(address, left);
    else reading.delete(address);
  }
}
