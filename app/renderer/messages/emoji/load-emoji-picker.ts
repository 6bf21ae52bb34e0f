import { lazy } from 'react';
import { emojiCatalog } from '../../content/emoji/emoji-catalog';

const loadPicker = () => import('./emoji-picker');

/** Show it within `Suspense`. */
export const EmojiPicker = lazy(loadPicker);

/**
 * Called after the first drawing of the page, so that the picker later opens at once, and offline too. The pictures,
 * which take much more memory, come with the first emoji on the screen.
 */
export async function preloadEmojiPicker(): Promise<void> {
  await Promise.all([loadPicker(), emojiCatalog.ensure()]);
}
