import { pagesOfBuild } from './pages-of-build';

declare const self: ServiceWorkerGlobalScope;
declare const __NADRI_BUILD_ID__: string;
declare const __NADRI_KEPT_PAGES__: { pageScript: string; assets: string[] } | null;

/** Others are left alone: a sound that waits to be played would keep the worker from being replaced. */
const KEPT_ASSET = /^\/assets\/.+\.(?:js|css|woff2)$/;

const kept = __NADRI_KEPT_PAGES__;
const cacheName = pagesOfBuild(__NADRI_BUILD_ID__);

interface RoutedInstallEvent extends ExtendableEvent {
  addRoutes?(rules: { condition: object; source: 'fetch-event' | 'network' }[]): Promise<void>;
}

self.addEventListener('install', (event: RoutedInstallEvent) => {
  // Everything else bypasses the worker: a running request can delay its replacement for minutes.
  const routes = event.addRoutes?.([
    { condition: { requestMode: 'navigate' }, source: 'fetch-event' },
    ...['js', 'css', 'woff2'].map((type) => ({
      condition: { urlPattern: { pathname: `/assets/*.${type}` } },
      source: 'fetch-event' as const,
    })),
    { condition: { urlPattern: { pathname: '/*' } }, source: 'network' },
  ]);
  if (routes) event.waitUntil(routes);
  if (kept) event.waitUntil(keepPages(kept));
});

self.addEventListener('activate', (event) => {
  event.waitUntil(Promise.all([self.clients.claim(), dropUnusedBuilds()]));
});

self.addEventListener('message', (event) => {
  if (event.data?.type === 'NADRI_ACTIVATE') event.waitUntil(self.skipWaiting());
  if (event.data?.type === 'NADRI_PAGE_STARTED') {
    event.waitUntil(Promise.all([dropUnusedBuilds(), keepLostPages()]));
  }
});

self.addEventListener('fetch', (event) => {
  const { request } = event;
  const { origin, pathname } = new URL(request.url);
  if (!kept || request.method !== 'GET' || origin !== self.location.origin) return;
  // The page always comes from the build of its worker, or the two would not fit together.
  if (pathname === '/' && request.mode === 'navigate') event.respondWith(answer('/', request, cacheName));
  // Tabs of an earlier build still load their own.
  else if (KEPT_ASSET.test(pathname)) event.respondWith(answer(pathname, request));
});

async function answer(path: string, request: Request, cacheName?: string): Promise<Response> {
  return (await caches.match(path, { cacheName })) ?? fetch(request);
}

async function keepPages({ pageScript, assets }: NonNullable<typeof kept>): Promise<void> {
  const page = await load('/', { cache: 'no-cache' });
  // A newer build may have come out since this worker's script was loaded.
  if (!(await page.clone().text()).includes(pageScript)) throw new Error('The page is of another build');
  const responses = await Promise.all(
    assets.map(
      async (asset) => [`/${asset}`, (await caches.match(`/${asset}`)) ?? (await load(`/${asset}`))] as const,
    ),
  );
  const cache = await caches.open(cacheName);
  await Promise.all(responses.map(([path, response]) => cache.put(path, response)));
  // Last: it stands for all of them.
  await cache.put('/', page);
}

/** A full disk or its cleaner may have cost the browser the pages, but not the worker, which is installed only once. */
async function keepLostPages(): Promise<void> {
  if (!kept || (await caches.match('/', { cacheName }))) return;
  await keepPages(kept).catch((error) => console.warn('[web app] the pages are not kept', error));
}

async function load(path: string, options?: RequestInit): Promise<Response> {
  const response = await fetch(path, options);
  if (!response.ok) throw new Error(`${path} is not available (${response.status})`);
  return response;
}

/** Deletes the pages of builds that no tab runs any more. */
async function dropUnusedBuilds(): Promise<void> {
  const [names, { held = [] }] = await Promise.all([caches.keys(), navigator.locks.query()]);
  // No tab runs the next build yet.
  if (self.registration.installing || self.registration.waiting) return;
  const used = new Set([cacheName, ...held.map(({ name }) => name)]);
  const unused = names.filter((name) => name.startsWith(pagesOfBuild('')) && !used.has(name));
  await Promise.all(unused.map((name) => caches.delete(name)));
}
