import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AccountPart } from '../core/account-part';
import type { RealtimeClient } from '../core/realtime-client';
import { subscribeRealtime } from '../core/realtime-subscription';

export interface PeopleState {
  readonly onlineUserIds: ReadonlySet<string>;
  /** Who is typing, by chat, in the order in which they began. Never the user. */
  readonly typingUsers: Readonly<Record<string, readonly string[]>>;
}

/** Everybody asks at once when the service is back, and it may not answer all of them in time. */
const ASK_AGAIN_AFTER_MS = 15_000;

const NOBODY: PeopleState = { onlineUserIds: new Set(), typingUsers: {} };

export interface PeopleServices {
  readonly userId: string;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off' | 'presenceList' | 'connected'>;
  /** The service reports only on people whom the user has a chat with. */
  readonly list: Pick<
    StoreApi<{ readonly chats: readonly { readonly directUserId?: string }[] }>,
    'subscribe'
  >;
}

/** Who is there and who is typing, for as long as there is a connection. */
export class People implements AccountPart {
  readonly state = createStore<PeopleState>(() => NOBODY);
  /** Who came or went after the list was requested: newer than the list. */
  private changedWhileListing: Map<string, boolean> | null = null;
  private nextTry: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly services: PeopleServices) {}

  start(): () => void {
    const { realtime, userId, list } = this.services;
    const clear = () => {
      clearTimeout(this.nextTry);
      this.changedWhileListing = null;
      this.state.setState(NOBODY);
    };
    const ready = () => {
      clear();
      void this.refresh();
    };
    const unsubscribe = subscribeRealtime(realtime, {
      'presence:user_online': (event) => this.setOnline(event.userId, true),
      'presence:user_offline': (event) => {
        this.setOnline(event.userId, false);
        for (const chatId of Object.keys(this.state.getState().typingUsers)) {
          this.setTyping(chatId, event.userId, false);
        }
      },
      'typing:start': (event) => {
        if (event.userId !== userId) this.setTyping(event.chatId, event.userId, true);
      },
      'typing:stop': (event) => this.setTyping(event.chatId, event.userId, false),
      disconnect: clear,
      'realtime:ready': ready,
    });
    const unsubscribeList = list.subscribe(({ chats }, { chats: before }) => {
      if (chats === before || !realtime.connected) return;
      const known = new Set(before.map(({ directUserId }) => directUserId));
      if (chats.some(({ directUserId }) => !known.has(directUserId))) void this.refresh();
    });
    if (realtime.connected) ready();
    return () => {
      unsubscribe();
      unsubscribeList();
      clear();
    };
  }

  /** The service doesn't tell who was already online when they joined a group. */
  async refresh(): Promise<void> {
    clearTimeout(this.nextTry);
    const changed = new Map<string, boolean>();
    this.changedWhileListing = changed;
    const answer = await this.services.realtime.presenceList().catch(() => null);
    if (changed !== this.changedWhileListing) return;
    if (!answer) {
      this.nextTry = setTimeout(() => void this.refresh(), ASK_AGAIN_AFTER_MS);
      return;
    }
    this.changedWhileListing = null;
    const onlineUserIds = new Set(answer.onlineUserIds);
    for (const [userId, online] of changed) {
      if (online) onlineUserIds.add(userId);
      else onlineUserIds.delete(userId);
    }
    this.state.setState({ onlineUserIds });
  }

  private setOnline(userId: string, online: boolean): void {
    this.changedWhileListing?.set(userId, online);
    this.state.setState(({ onlineUserIds }) => {
      if (onlineUserIds.has(userId) === online) return {};
      const changed = new Set(onlineUserIds);
      if (online) changed.add(userId);
      else changed.delete(userId);
      return { onlineUserIds: changed };
    });
  }

  private setTyping(chatId: string, userId: string, typing: boolean): void {
    this.state.setState(({ typingUsers }) => {
      const users = typingUsers[chatId] ?? [];
      if (users.includes(userId) === typing) return {};
      const { [chatId]: _, ...others } = typingUsers;
      const changed = typing ? [...users, userId] : users.filter((id) => id !== userId);
      return { typingUsers: changed.length > 0 ? { ...others, [chatId]: changed } : others };
    });
  }
}
