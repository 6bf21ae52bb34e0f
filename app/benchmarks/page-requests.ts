import type { Page } from 'playwright-core';

const NO_LIMITS = { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };

export interface PageRequest {
  readonly method: string;
  /** With an asterisk in place of each id. */
  readonly path: string;
}

/** Calls the listener with each request of the page to the service. Returns a function that ends this. */
export async function onPageRequest(
  page: Page,
  serviceOrigin: string,
  listener: (request: PageRequest) => void,
): Promise<() => Promise<void>> {
  const devTools = await page.context().newCDPSession(page);
  devTools.on('Network.requestWillBeSent', ({ request }) => {
    const { origin, pathname } = new URL(request.url);
    if (origin !== serviceOrigin) return;
    listener({ method: request.method, path: pathname.replace(/[0-9a-f]{8}-[0-9a-f-]{27}/g, '*') });
  });
  // The engine's connection leaves out a mere "Network.enable".
  await devTools.send('Network.emulateNetworkConditions', NO_LIMITS);
  return () => devTools.detach();
}
