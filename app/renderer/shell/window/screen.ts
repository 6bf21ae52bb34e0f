import { isUnderModalLayer, subscribeToLayers } from '../../ui/layers';
import { isPhoneLayout, PHONE_LAYOUT } from '../../ui/phone-layout';

/** "tablet" and "phone" show the list or the chat, not both; a phone also has its own header and search. */
export type Layout = 'wide' | 'tablet' | 'phone';

/** What the window looks like to the user. */
export interface Screen {
  layout(): Layout;
  /** The window is in front and nothing modal lies over the page. */
  isInView(): boolean;
  /** Calls the listener when either may have changed. Returns a function that unsubscribes it. */
  subscribe(listener: () => void): () => void;
}

const COMPACT = '(max-width: 767px), (max-height: 479px) and (max-width: 1023px)';

export const pageScreen: Screen = {
  layout() {
    if (isPhoneLayout()) return 'phone';
    return matchMedia(COMPACT).matches ? 'tablet' : 'wide';
  },
  isInView: () => document.visibilityState === 'visible' && document.hasFocus() && !isUnderModalLayer(),
  subscribe(listener) {
    const end = new AbortController();
    const { signal } = end;
    for (const query of [PHONE_LAYOUT, COMPACT])
      matchMedia(query).addEventListener('change', listener, { signal });
    for (const event of ['focus', 'blur']) window.addEventListener(event, listener, { signal });
    document.addEventListener('visibilitychange', listener, { signal });
    const unsubscribe = subscribeToLayers(listener);
    return () => {
      end.abort();
      unsubscribe();
    };
  },
};
