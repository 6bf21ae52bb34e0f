import {
  type AttachmentItem,
  type PreparedAttachment,
  prepareEncryptedAttachment,
} from '../content/prepare-encrypted-attachment';
import { clientObservation } from '../core/client-observation';
import { guardedLocalStorage } from '../core/guarded-storage';
import { isPageOnline } from '../core/page-environment';
import type { CoordinationScope } from './coordination';
import type { ChatsToSetUp } from './new-chats';

/** A record as the service sends it; each caller names the fields it reads. */
// biome-ignore lint/suspicious/noExplicitAny: the service's responses differ by request
export type ServiceAnswer = Record<string, any>;

export interface PreviewResource {
  url: string;
  contentType: string;
  bytes: Uint8Array;
}

/** What protected chats use of the platform adapter. */
export interface CryptoRuntime {
  readonly capabilities: { readonly kind: string; readonly standalone?: boolean };
  /** The only road to the account's protected state. */
  invokeCrypto(userId: string, operation: string, input?: Record<string, unknown>): Promise<unknown>;
  getToken(): string | null | undefined;
  fetchPreviewResource?(url: string, image: boolean): Promise<PreviewResource | null | undefined>;
}

/** Locks that hold across the windows of a browser. */
export interface ExclusiveLocks {
  request<T>(name: string, step: () => Promise<T>): Promise<T>;
}

/** What the transport uses of the place it runs in. */
export interface TransportServices {
  fetch(url: string, init: RequestInit): Promise<Response>;
  readonly locks?: ExclusiveLocks;
  /** Holds what all transport objects of one device share. */
  readonly scope: CoordinationScope;
  /** Stays for the next start. */
  readonly storage?: Pick<Storage, 'getItem' | 'setItem'>;
  observeClient(): unknown;
  isOnline(): boolean;
  /** Whom the user has before them in a chat of two. `others` take part in the chat. */
  partnerOf?(chatId: string, others?: readonly string[]): string | null | undefined;
  /** Chats that the user may set up. */
  readonly chatsToSetUp?: ChatsToSetUp | undefined;
  /** Asks for a new access token; true when there is one. */
  refreshToken?(): Promise<boolean>;
  /** Measures and encrypts a file, for which it needs the page's media elements. */
  prepareAttachment(chatId: string, item: AttachmentItem): Promise<PreparedAttachment>;
  /** In a browser, forgets what it keeps of the account for reading offline. */
  endOfflineSession?(userId: string): void;
}

export const pageServices: TransportServices = {
  fetch: (url, init) => fetch(url, init),
  get locks() {
    return (globalThis.navigator as { locks?: ExclusiveLocks } | undefined)?.locks;
  },
  scope: globalThis as CoordinationScope,
  storage: guardedLocalStorage,
  observeClient: clientObservation,
  isOnline: isPageOnline,
  prepareAttachment: prepareEncryptedAttachment,
};
