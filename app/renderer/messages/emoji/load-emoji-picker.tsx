import { type ComponentProps, lazy, type ReactNode, Suspense, useState } from 'react';
import { emojiCatalog } from '../../content/emoji/emoji-catalog';

const loadPicker = () => import('./emoji-picker');

const newPicker = () =>
  lazy(() =>
    loadPicker().catch((error) => {
      // React never loads the same one again.
      picker = newPicker();
      throw error;
    }),
  );
let picker = newPicker();

interface EmojiPickerProps extends ComponentProps<typeof picker> {
  /** Stands in its place while it is loaded. */
  placeholder: ReactNode;
}

/** Show it within an `AreaBoundary`, whose retry loads it again: a browser may have no connection just then. */
export function EmojiPicker({ placeholder, ...props }: EmojiPickerProps) {
  const [Picker] = useState(() => picker);
  return (
    <Suspense fallback={placeholder}>
      <Picker {...props} />
    </Suspense>
  );
}

/**
 * Called after the first drawing of the page, so that the picker later opens at once, and offline too. The pictures,
 * which take much more memory, come with the first emoji on the screen.
 */
export async function preloadEmojiPicker(): Promise<void> {
  await Promise.all([loadPicker(), emojiCatalog.ensure()]);
}
