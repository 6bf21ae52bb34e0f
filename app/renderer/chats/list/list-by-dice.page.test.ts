import type { Chat } from '@nadri/api-client';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayedStore } from '../composer/testing/played-store';
import { type AccountChats, openChats } from '../open-chats';
import { aChat } from '../testing/fake-chat-list';
import { row } from '../testing/played-chats';

beforeEach(() => {
  vi.useFakeTimers();
  for (const name of ['warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
  for (const name of ['play', 'pause'] as const) {
    vi.spyOn(HTMLMediaElement.prototype, name).mockImplementation(async () => {});
  }
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** The same numbers for the same seed. */
function playDice(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}

interface Entry {
  id: string;
  text: string;
  createdAt: string;
}

/** A chat at the service: one in which others write to the user. */
class PlayedChat {
  readonly entries: Entry[] = [];
  readCount = 0;
  settings: Partial<Chat> = { pinnedAt: null, mutedUntil: null, muteIndefinitely: false, muted: false };

  constructor(
    readonly id: string,
    readonly isPlain: boolean,
  ) {}

  /** As the list is to show it; the service itself can't read protected messages. */
  present(isReadable: boolean): Chat {
    const last = this.entries.at(-1);
    return aChat({
      id: this.id,
      type: 'group',
      cryptoMode: this.isPlain ? 'legacy_plain' : 'e2ee_required',
      lastMessagePreview: (isReadable && last?.text) || null,
      lastMessageAt: last?.createdAt ?? null,
      unreadCount: this.entries.length - this.readCount,
      ...this.settings,
    });
  }
}

class PlayedService {
  readonly chats = [
    new PlayedChat('plain', true),
    new PlayedChat('safe', false),
    new PlayedChat('club', false),
  ];
  readonly windows = new Set<PlayedWindow>();

  tell(event: string, payload: object): void {
    for (const window of this.windows) window.hear(event, payload);
  }

  write({ id: chatId, entries, isPlain }: PlayedChat): void {
    const sequence = entries.length + 1;
    const entry = {
      id: `${chatId} ${sequence}`,
      text: `text ${sequence}`,
      createdAt: new Date().toISOString(),
    };
    entries.push(entry);
    if (isPlain) this.tell('message:new', { ...entry, senderId: 'boris', messageId: entry.id, chatId });
    else this.tell('mls:event', { chatId, sequence });
    if (!isPlain) this.tell('chat:updated', { chatId });
  }

  list(isReadable = false): Chat[] {
    const chats = this.chats.map((chat) => chat.present(isReadable || chat.isPlain));
    return chats.sort((one, other) => (other.lastMessageAt ?? '').localeCompare(one.lastMessageAt ?? ''));
  }

  answer(name: string, chatId: string, detail: unknown): unknown {
    if (name === 'getChats') return { chats: this.list(), legacyHistoryPurged: false };
    const chat = this.chats.find(({ id }) => id === chatId)!;
    const { entries, isPlain } = chat;
    const set = (settings: Partial<Chat>) => {
      Object.assign(chat.settings, settings);
      this.tell('chat:updated', { chatId });
      return settings;
    };
    if (name === 'getChat') return { chat: chat.present(isPlain) };
    if (name === 'pinChat') return set({ pinnedAt: new Date().toISOString() });
    if (name === 'unpinChat') return set({ pinnedAt: null });
    if (name === 'updateChatNotificationSettings') return set({ ...(detail as Partial<Chat>), muted: true });
    if (name === 'clearChatNotificationSettings') return set({ muteIndefinitely: false, muted: false });
    if (name === 'markChatAsRead') {
      const count = detail ? entries.findIndex(({ id }) => id === detail) + 1 : entries.length;
      if (count <= chat.readCount) return {};
      chat.readCount = count;
      this.tell('chat:read', { chatId, userId: 'anna', lastReadAt: entries[count - 1]!.createdAt });
    }
    if (name === 'events') return entries;
    const messages =
      name === 'getMessages' ? entries.map((one) => ({ ...one, senderId: 'boris' })).reverse() : [];
    return { messages, hasMore: false, nextCursor: null, pinnedMessages: [] };
  }
}

/** One of the user's windows, on a device of its own. */
class PlayedWindow {
  isCut = false;
  readonly announced: string[] = [];
  readonly chats: AccountChats;
  readonly stop: () => void;
  close = () => {};
  private heard = Promise.resolve();
  private readonly listeners: [name: string, listener: (event: object) => void][] = [];
  /** What this device has of protected chats. */
  private readonly rows = new Map<string, HistoryMessage[]>();

  constructor(
    private readonly service: PlayedService,
    private readonly roll: (sides: number) => number,
  ) {
    const api = new Proxy({} as never, {
      get: (_, name: string) => (id: string, detail: unknown) => this.ask(name, id, detail),
      set: () => true,
    });
    const isCut = () => this.isCut;
    this.chats = openChats({
      user: { id: 'anna', username: 'anna' },
      services: { chatsApi: api, messagesApi: api },
      protectedChats: this.playProtected(),
      platform: {
        getNotificationSoundUrl: async () => '',
        showNotification: async ({ eventId }: { eventId: string }) => this.announced.push(eventId),
      },
      realtime: {
        get connected() {
          return !isCut();
        },
        on: (name: string, listener: (event: object) => void) => this.listeners.push([name, listener]),
        off() {},
        joinChat: async () => {},
      },
      signals: { isHidden: () => false, isOnline: () => !this.isCut, onReturn: () => () => {} },
      runtime: { invokeCrypto: new PlayedStore().invokeCrypto, getToken: () => null },
      selfGroup: () => ({ read: async () => ({ state: null, value: null }) }),
      channels: { find: () => undefined, refresh: async () => {} },
    } as never);
    this.stop = this.chats.start();
    service.windows.add(this);
  }

  private async ask(name: string, id: string, detail?: unknown): Promise<unknown> {
    const travel = async () => {
      await sleep([5, 40, 400, 2_000][this.roll(4)]!);
      if (this.isCut) throw new TypeError('Failed to fetch');
    };
    await travel();
    const answer = structuredClone(this.service.answer(name, id, detail));
    await travel();
    return answer;
  }

  private playProtected(): object {
    const local = async (id: string) => this.rows.get(id) ?? [];
    const read = (id: string) => this.readNews(id);
    const last = async (id: string) => (await local(id)).at(-1) ?? null;
    const operations: Record<string, unknown> = {
      protectedAmong: async () => [],
      checkPartners: async () => ({ partners: {}, doubles: [] }),
      localPreviews: async (ids: string[]) =>
        Object.fromEntries(await Promise.all(ids.map(async (id) => [id, await last(id)]))),
      latestMessage: (id: string) => read(id).then(() => last(id)),
      history: read,
      incrementalHistory: read,
      localHistory: local,
      recentHistory: local,
      pendingStatus: async () => ({ pending: false }),
      unsentMessages: async () => [],
      notification: async (chatId: string, sequence: number) => ({
        eventId: (await read(chatId))[sequence - 1]!.messageId,
      }),
    };
    return new Proxy(operations, { get: (own, name: string) => own[name] ?? (async () => {}) });
  }

  /** Events keep their order; those of an outage are lost. */
  hear(name: string, event: object): void {
    this.heard = this.heard.then(async () => {
      await sleep(20);
      if (this.isCut && name !== 'disconnect') return;
      for (const [wanted, listener] of this.listeners) if (wanted === name) listener(event);
      if (name === 'realtime:ready') void this.lookAfterGroups();
    });
  }

  /** The account does it with each connection, and now and then. */
  private async lookAfterGroups(): Promise<void> {
    for (const { id, isPlain } of this.service.chats) if (!isPlain) await this.readNews(id).catch(() => {});
    this.chats.cryptoReady();
  }

  private async readNews(id: string): Promise<HistoryMessage[]> {
    const entries = (await this.ask('events', id)) as Entry[];
    const known = this.rows.get(id) ?? [];
    const rows = entries.map(
      (one, index) => known[index] ?? { ...row(index + 1), ...one, messageId: one.id, textSource: one.text },
    );
    if (rows.length > (this.rows.get(id) ?? []).length) this.rows.set(id, rows);
    return this.rows.get(id) ?? [];
  }
}

/** The user in two windows and others do what they might, as the dice fall. */
async function play(seed: number) {
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
  const service = new PlayedService();
  const windows = [new PlayedWindow(service, roll), new PlayedWindow(service, roll)];
  for (const window of windows) window.hear('realtime:ready', {});
  await pause(10_000);
  const steps: Record<string, (chat: PlayedChat, window: PlayedWindow) => unknown> = {
    write: (chat) => service.write(chat),
    look({ id }, window) {
      window.close();
      window.close = window.chats.conversation(id).show();
      window.chats.setVisibleChat(id);
    },
    lookAway(_, window) {
      window.chats.setVisibleChat(null);
      window.close();
    },
    pin: ({ id }, { chats }) => chats.list.togglePinned(id),
    mute: ({ id }, { chats }) => chats.list.mute(id, 'forever'),
    unmute: ({ id }, { chats }) => chats.list.unmute(id),
    changeNetwork(_, window) {
      window.isCut = !window.isCut;
      window.hear(window.isCut ? 'disconnect' : 'realtime:ready', {});
    },
  };
  const done: string[] = [];
  for (let count = 0; count < 20; count += 1) {
    const name = any([...Object.keys(steps), 'write', 'write', 'look']);
    const [chat, place, ms] = [any(service.chats), roll(2), any([0, 60, 700, 3_000])];
    done.push(`${name} ${chat.id} ${place} ${ms}`);
    void steps[name]!(chat, windows[place]!);
    await pause(ms);
  }
  for (const window of windows) if (window.isCut) steps['changeNetwork']!(service.chats[0]!, window);
  await pause(130_000);
  for (const { stop } of windows) stop();
  return { done, service, windows };
}

test('whatever happens, all windows show in the end the same chats, and nothing is announced twice', async () => {
  for (let seed = 1; seed <= 60; seed += 1) {
    const { done, service, windows } = await play(seed);
    for (const { chats, announced } of windows) {
      const { chats: list, chatListError: error } = chats.list.state.getState();
      expect({ seed, done, list, error }).toEqual({ seed, done, list: service.list(true), error: null });
      expect(announced).toEqual([...new Set(announced)]);
    }
  }
});
