import { PAGE_ORIGIN } from '../bridge/page-server';
import type { DevTools, ProtocolFields } from './devtools';

type HeaderSource = () => Record<string, string>;

/**
 * Everything the engine asks us before it sends a request. The engine keeps one list of patterns only, so all rules
 * live here.
 */
export class RequestRules {
  #headers = new Map<string, HeaderSource>();

  constructor(
    private readonly devTools: DevTools,
    /** A frame is about to load a page of ours; its document is not sent before this returns, and never after false. */
    private readonly onPageRequest: (frameId: string, url: URL) => boolean,
  ) {
    devTools.on('Fetch.requestPaused', (request, session) => this.#decide(request, session));
  }

  apply(): Promise<unknown> {
    const patterns = [
      { urlPattern: '*', resourceType: 'Document' },
      ...[...this.#headers.keys()].map((prefix) => ({
        urlPattern: `${prefix.replace(/[*?\\]/g, '\\$&')}*`,
      })),
    ];
    return this.devTools.send('Fetch.enable', { patterns });
  }

  async setHeaders(urlPrefix: string, headers: HeaderSource): Promise<void> {
    const isNew = !this.#headers.has(urlPrefix);
    this.#headers.set(urlPrefix, headers);
    if (isNew) await this.apply();
  }

  #decide({ requestId, request, resourceType, frameId }: ProtocolFields, session: string | undefined): void {
    const answer = (method: string, params: ProtocolFields = {}) =>
      // The page may have gone meanwhile, and its request with it.
      this.devTools.send(method, { requestId, ...params }, session).catch(() => {});
    const url: string = request.url;
    const mayLoad =
      resourceType !== 'Document' ||
      (url.startsWith(`${PAGE_ORIGIN}/`) && this.onPageRequest(frameId, new URL(url)));
    if (!mayLoad) return void answer('Fetch.failRequest', { errorReason: 'Aborted' });
    const added = this.#addedHeaders(url);
    if (Object.keys(added).length === 0) return void answer('Fetch.continueRequest');
    const replaced = new Set(Object.keys(added).map((name) => name.toLowerCase()));
    const kept = Object.entries(request.headers).filter(([name]) => !replaced.has(name.toLowerCase()));
    const headers = [...kept, ...Object.entries(added)].map(([name, value]) => ({ name, value }));
    answer('Fetch.continueRequest', { headers });
  }

  #addedHeaders(url: string): Record<string, string> {
    const added: Record<string, string> = {};
    for (const [prefix, source] of this.#headers) {
      if (!url.startsWith(prefix)) continue;
      try {
        Object.assign(added, source());
      } catch (error) {
        console.error('Request headers are missing:', error instanceof Error ? error.message : error);
      }
    }
    return added;
  }
}
