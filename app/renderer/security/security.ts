import { createContext, useContext, useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { PageSignals } from '../core/page-signals';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeContactMarkers } from '../e2ee/contact-markers';
import { waitForCryptoQuiet } from '../e2ee/crypto-activity';
import type { ProtectedChats } from '../e2ee/protected-chats';
import { QrLoginTransport } from '../e2ee/qr-login-transport';
import { storeClient } from '../e2ee/store-client';
import type { CryptoRuntime, TransportServices } from '../e2ee/transport-services';
import type { PlatformAdapter } from '../platform/platform';
import { DeviceTrust } from './device-trust';
import type { DeviceTrustState } from './trust-state';

interface SecuritySurroundings {
  readonly userId: string;
  readonly runtime: CryptoRuntime;
  readonly transportServices: TransportServices;
  readonly protectedChats: ProtectedChats;
  readonly signals: PageSignals;
  readonly platform: PlatformAdapter;
  readonly realtime: RealtimeClient;
  /** More of the protected history may have become readable. */
  historyChanged(): void;
}

/** What the account's security screens work with. */
export interface Security {
  readonly userId: string;
  readonly platform: PlatformAdapter;
  readonly protectedChats: ProtectedChats;
  readonly trust: DeviceTrust;
  /** How many dialogs are open over which nothing else may open by itself. */
  readonly blockingDialogs: ReturnType<typeof createBlockingDialogs>;
  /** Screens make their own, since a transport keeps notes of what it is doing. */
  createTransport(): QrLoginTransport;
  quiet(isOver: () => boolean): Promise<void>;
  /** Calls the listener when a contact's keys or their verification have changed. */
  onContactsChanged(listener: () => void): () => void;
}

const createBlockingDialogs = () => createStore(() => 0);

export function openSecurity(surroundings: SecuritySurroundings): Security {
  const { userId, runtime, transportServices, platform, protectedChats, realtime } = surroundings;
  const createTransport = () => new QrLoginTransport(runtime, userId, transportServices);
  const quiet = (isOver: () => boolean) => waitForCryptoQuiet(userId, isOver);
  const trust = new DeviceTrust({
    createTransport,
    store: storeClient((operation, input) => runtime.invokeCrypto(userId, operation, { ...input })),
    realtime,
    platform,
    signals: surroundings.signals,
    quiet,
    historyChanged: surroundings.historyChanged,
    reloadPage: () => location.reload(),
  });
  return {
    userId,
    platform,
    protectedChats,
    trust,
    blockingDialogs: createBlockingDialogs(),
    createTransport,
    quiet,
    onContactsChanged: (listener) => subscribeContactMarkers(runtime, userId, listener),
  };
}

export const SecurityContext = createContext<Security | null>(null);

export function useSecurity(): Security {
  const security = useContext(SecurityContext);
  if (!security) throw new Error('This element belongs inside the workspace');
  return security;
}

export const useTrust = <Value>(selector: (state: DeviceTrustState) => Value): Value =>
  useStore(useSecurity().trust.state, selector);

/** Keeps invitations and the like waiting while the dialog is open. */
export function useBlockingDialog(isOpen: boolean): void {
  const { blockingDialogs } = useSecurity();
  useEffect(() => {
    if (!isOpen) return;
    blockingDialogs.setState((count) => count + 1, true);
    return () => blockingDialogs.setState((count) => count - 1, true);
  }, [isOpen, blockingDialogs]);
}
