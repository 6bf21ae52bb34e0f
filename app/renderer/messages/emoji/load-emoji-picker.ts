import { lazy } from 'react';
import { emojiCatalog } from '../../content/emoji/emoji-catalog';
import { loadEmojiIconSet } from '../../content/emoji/emoji-pictures';

const loadPicker = () => import('./emoji-picker');

/** Show it within `Suspense`. */
export const EmojiPicker = lazy(loadPicker);

/** Called after the first drawing of the page, so that the picker later opens at once, and offline too. */
export async function preloadEmojiPicker(): Promise<void> {
  await Promise.all([loadPicker(), loadEmojiIconSet(), emojiCatalog.ensure()]);
}
