import { useCallback, useSyncExternalStore } from 'react';
import { useMediaServices } from '../media-services';

export interface AuthorizedBlobState {
  readonly blobUrl: string | null;
  readonly loading: boolean;
  readonly error: boolean;
}

/**
 * An object URL for an address that needs the account's token. Without `enabled` nothing is loaded, but a loaded
 * file is still shown.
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
