import { isPageOnline } from './page-environment';

/** Whether the page has somebody to work for. */
export interface PageSignals {
  isHidden(): boolean;
  isOnline(): boolean;
  /** Calls the listener when the page is looked at again or the connection comes back. */
  onReturn(listener: () => void): () => void;
}

export const pageSignals: PageSignals = {
  isHidden: () => document.visibilityState === 'hidden',
  isOnline: isPageOnline,
  onReturn(listener) {
    window.addEventListener('online', listener);
    window.addEventListener('focus', listener);
    document.addEventListener('visibilitychange', listener);
    return () => {
      window.removeEventListener('online', listener);
      window.removeEventListener('focus', listener);
      document.removeEventListener('visibilitychange', listener);
    };
  },
};
