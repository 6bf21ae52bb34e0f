import { createContext, useContext } from 'react';

/**
 * Whether a browser works without a connection; "saved" when it has opened the account that way. The window says so
 * once: what fails because of it needs no notice of its own.
 */
export type OfflineMode = 'offline' | 'saved' | null;

export const OfflineContext = createContext<OfflineMode>(null);

export const useOfflineMode = (): OfflineMode => useContext(OfflineContext);
