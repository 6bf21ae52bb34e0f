import { BUILD_ID } from '../core/client-observation';
import { pagesOfBuild } from './service-worker/pages-of-build';

/** Keeps what this tab may still load from being deleted with the next version, until the tab closes. */
export function holdPages(): void {
  void navigator.locks?.request(pagesOfBuild(BUILD_ID), { mode: 'shared' }, () => {
    // A replaced build is still held while the page that asked for the new one reloads.
    navigator.serviceWorker?.controller?.postMessage({ type: 'NADRI_PAGE_STARTED' });
    return new Promise(() => {});
  });
}
