import { createContext, useContext } from 'react';

/** What the parts inside a message list may ask of it. */
export interface MessageScrollerActions {
  scrollToEnd(options: { behavior: ScrollBehavior }): void;
  /** Brings the message to the middle and mounts its row. False when the list doesn't have it. */
  scrollToMessage(messageId: string): boolean;
  /** Whatever comes into the list next, the message stays where it is on the screen. */
  holdInPlace(messageId: string): void;
}

export const MessageScrollerContext = createContext<MessageScrollerActions | null>(null);

export function useMessageScroller(): MessageScrollerActions {
  const actions = useContext(MessageScrollerContext);
  if (!actions) throw new Error('This element belongs inside a message list');
  return actions;
}
