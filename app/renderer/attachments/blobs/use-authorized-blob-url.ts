import { useCallback, useSyncExternalStore } from 'react';
import { useMediaServices } from '../media-services';

export interface AuthorizedBlobState {
  readonly blobUrl: string | null;
  readonly loading: boolean;
  readonly error: boolean;
}

/**
 * An address that the page can show for one that only the account may read. Without `enabled` nothing is loaded, but
 * what is there already is shown.
 */
export function useAuthorizedBlobUrl(url: string | null | undefined, enabled = true): AuthorizedBlobState {
  const { blobs } = useMediaServices();
  const subscribe = useCallback(
    (changed: () => void) => (url && enabled ? blobs.hold(url, changed) : () => {}),
    [blobs, url, enabled],
  );
  const view = useSyncExternalStore(subscribe, () => (url ? blobs.peek(url) : undefined));
  const { blobUrl = null, error = false } = view ?? {};
  return { blobUrl, error, loading: !!url && !blobUrl && !error };
}
