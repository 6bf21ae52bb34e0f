import type { MouseEvent } from 'react';

/** Whoever opens a chat with the mouse goes on to write. The keyboard may go on in the list, and a finger may only read. */
export const isMouseClick = ({ nativeEvent }: MouseEvent): boolean =>
  (nativeEvent as PointerEvent).pointerType === 'mouse';
