import { useCallback, useEffect, useState } from 'react';
import type { ServiceFetch } from '../../content/fetch-attachment-blob';
import { useMediaServices } from '../media-services';

interface VideoSource {
  readonly source: string | null;
  readonly loading: boolean;
  readonly error: boolean;
  /** Gets another address; missing where addresses don't expire. */
  readonly renew?: () => void;
}

/** Exchanges a video's address for one that plays without the account's token, for a while. */
export async function authorizeVideo(url: string, fetch: ServiceFetch, signal: AbortSignal): Promise<string> {
  const { origin, pathname } = new URL(url);
  const address = `${origin}${pathname.replace(/\/playback$/, '')}/playback-authorization`;
  const response = await fetch(address, { credentials: 'include', cache: 'no-store', signal });
  if (!response.ok) throw new Error(`Video authorization failed (${response.status})`);
  const { playbackUrl } = (await response.json()) as { playbackUrl?: unknown };
  const source = typeof playbackUrl === 'string' ? new URL(playbackUrl, origin) : null;
  if (source?.origin !== origin) throw new Error('Invalid video URL');
  return source.href;
}

/** What a video element can play. The desktop's host adds the token to its requests, a browser doesn't. */
export function useVideoSource(url: string | null): VideoSource {
  const { inBrowser, fetch } = useMediaServices();
  const [authorized, setAuthorized] = useState<{ url: string; source: string | null } | null>(null);
  const [renewals, setRenewals] = useState(0);
  const renew = useCallback(() => setRenewals((count) => count + 1), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each renewal asks again
  useEffect(() => {
    if (!url || !inBrowser) return;
    const end = new AbortController();
    const settle = (source: string | null) => !end.signal.aborted && setAuthorized({ url, source });
    authorizeVideo(url, fetch, end.signal).then(settle, () => settle(null));
    return () => end.abort();
  }, [url, inBrowser, fetch, renewals]);
  if (!url || !inBrowser) return { source: url, loading: false, error: false };
  const own = authorized?.url === url ? authorized : null;
  return { source: own?.source ?? null, loading: !own, error: own?.source === null, renew };
}
