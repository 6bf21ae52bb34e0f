const { location } = globalThis as { location?: { href: string; origin: string } };

/** By address: how many requests for it are under way in this page. */
const reading = new Map<string, number>();

/** "no-store" costs nothing there, and another tab may have asked for the same. */
const isAtOwnOrigin = (address: string): boolean =>
  !!location && new URL(address, location.href).origin === location.origin;

/**
 * Page engines let a request wait for an equal one under way, and that one may never be answered. "no-store" prevents it,
 * but costs another round trip at other origins: there it is only for requests that would wait.
 */
export async function readApart(
  address: string,
  read: (cache: { cache?: 'no-store' }) => Promise<Response>,
): Promise<Response> {
  const running = reading.get(address) ?? 0;
  reading.set(address, running + 1);
  try {
    return await read(running > 0 || isAtOwnOrigin(address) ? { cache: 'no-store' } : {});
  } finally {
    const left = reading.get(address)! - 1;
    if (left > 0) reading.set(address, left);
    else reading.delete(address);
  }
}
