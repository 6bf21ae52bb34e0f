import { createContext, type ReactNode } from 'react';

/** What follows the newest message. */
export const AfterMessagesContext = createContext<ReactNode>(null);
