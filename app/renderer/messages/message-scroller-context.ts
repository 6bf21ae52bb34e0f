import { createContext, useContext } from 'react';

/** What the parts inside a message list may ask of it. */
export interface MessageScrollerActions {
  scrollToEnd(options: { behavior: ScrollBehavior }): void;
}

export const MessageScrollerContext = createContext<MessageScrollerActions | null>(null);

export function useMessageScroller(): MessageScrollerActions {
  const actions = useContext(MessageScrollerContext);
  if (!actions) throw new Error('This element belongs inside a message list');
  return actions;
}
