import { type ChatsClient, createChatsClient } from '@nadri/api-client';
import { noMessages } from '../../renderer/chats/composer/testing/played-window';
import { Writing } from '../../renderer/chats/composer/writing';
import { AccountChatList } from '../../renderer/chats/list/account-chat-list';
import { SeenChats } from '../../renderer/chats/list/seen-chats';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { createProtectedChats } from '../../renderer/e2ee/protected-chats';
import { SelfGroupTransport } from '../../renderer/e2ee/self-group-transport';
import type { Installation } from './installation';

/** The page's storage, which outlives the application. */
class PageStorage extends Map<string, string> {
  get length(): number {
    return this.size;
  }
  key = (index: number) => [...this.keys()][index] ?? null;
  getItem = (key: string) => this.get(key) ?? null;
  setItem = (key: string, value: string) => void this.set(key, value);
  removeItem = (key: string) => void this.delete(key);
}

const storages = new WeakMap<Installation, PageStorage>();

/** Where somebody sits and writes: composers, drafts and outbox of one run of an application. */
export class Desk {
  readonly writing: Writing;
  readonly chatsApi: ChatsClient;
  private readonly stop: () => void;
  private readonly listeners = new Set<() => void>();

  constructor(private readonly installation: Installation) {
    const { runtime, services, userId, client } = installation;
    const storage = storages.get(installation) ?? new PageStorage();
    storages.set(installation, storage);
    const { fetch } = services;
    this.chatsApi = createChatsClient(
      client.origin,
      {},
      {
        fetch: (url, init) => {
          const headers = { ...(init.headers as object), Authorization: `Bearer ${client.accessToken}` };
          return fetch(url, { ...init, headers });
        },
      },
    );
    const open = <T>(type: new (...args: ConstructorParameters<typeof CryptoTransport>) => T) =>
      new type(runtime, userId, client.origin, services);
    const protectedChats = createProtectedChats(() => open(CryptoTransport));
    const list = new AccountChatList({
      chatsApi: this.chatsApi,
      protectedChats,
      legacyHistory: { purged: false, purge: async () => {} },
      seenChats: new SeenChats(storage, userId),
      newestCall: async () => null,
      now: Date.now,
    });
    this.writing = new Writing({
      userId,
      runtime,
      storage,
      chatsApi: this.chatsApi,
      protectedChats,
      selfGroup: () => open(SelfGroupTransport),
      modes: list,
      realtime: { on: () => {}, off: () => {}, typingStart: () => {}, typingStop: () => {} },
      signals: {
        isHidden: () => false,
        isOnline: () => true,
        onReturn: (listener) => {
          this.listeners.add(listener);
          return () => this.listeners.delete(listener);
        },
      },
      uploads: { enqueue: () => '', acknowledge: () => {} },
      uploadPart: async () => '',
      messages: () => noMessages,
      newestMessages: async () => [],
      channelName: () => undefined,
      refreshChat: () => {},
      partnerOf: () => undefined,
      notePartner: () => {},
      isTyping: () => false,
    });
    this.stop = this.writing.start();
  }

  composer(chatId: string) {
    return this.writing.composers.composer({ chatId });
  }

  text(chatId: string): string {
    return this.composer(chatId).state.getState().text;
  }

  get waiting(): string[] {
    const { items } = this.writing.outbox.state.getState();
    return items.filter(({ state }) => state !== 'accepted').map(({ text }) => text);
  }

  /** The connection is back. */
  reconnect(): void {
    for (const listener of this.listeners) listener();
  }

  /** Ends the application, with everything that is under way, and starts it again. */
  restart(): Desk {
    this.stop();
    this.installation.restart();
    return new Desk(this.installation);
  }

  close(): void {
    this.stop();
  }
}
