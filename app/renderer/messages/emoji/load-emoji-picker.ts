import { type ComponentProps, createElement, lazy } from 'react';
import { emojiCatalog } from '../../content/emoji/emoji-catalog';

const loadPicker = () => import('./emoji-picker');

const NEXT_TRY_MS = 1_000;

/** React never asks again for what has failed to load, and would at once for something new in its place. */
const newPicker = () =>
  lazy(() =>
    loadPicker().catch((error) => {
      setTimeout(() => {
        Picker = newPicker();
      }, NEXT_TRY_MS);
      throw error;
    }),
  );
let Picker = newPicker();

/** Show it within `Suspense`, and within an `AreaBoundary`: a browser may fail to load it. */
export const EmojiPicker = (props: ComponentProps<typeof Picker>) => createElement(Picker, props);

/**
 * Called after the first drawing of the page, so that the picker later opens at once, and offline too. The pictures,
 * which take much more memory, come with the first emoji on the screen.
 */
export async function preloadEmojiPicker(): Promise<void> {
  await Promise.all([loadPicker(), emojiCatalog.ensure()]);
}
