import type { MouseEvent } from 'react';
import { hasScreenKeyboard } from './phone-layout';

/**
 * Whoever opens a chat with the mouse goes on to write. The keyboard may go on in the list, and a finger or pen may only
 * read.
 */
export const isOpenedToWrite = ({ nativeEvent }: MouseEvent): boolean =>
  (nativeEvent as PointerEvent).pointerType === 'mouse' && !hasScreenKeyboard();
