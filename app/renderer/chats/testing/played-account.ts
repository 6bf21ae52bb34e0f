/*
 * Plays a whole account for tests: a service with three chats, and windows that run the real
 * openChats against it. Writing a message stores it in its chat and tells each window an event; a
 * window's requests go through the connection it inherits, which is given the account's answer
 * method. Protected text isn't in the events: a window fetches it and keeps it in rows of its own,
 * which survive a restart. The roll function is shared by the windows' connections.
 */
import type { Chat } from '@nadri/api-client';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { vi } from 'vitest';
import { Notifications } from '../../e2ee/notifications';
import { PlayedConnection } from '../../testing/played-connection';
import { PlayedStore } from '../composer/testing/played-store';
import { isChatMuted } from '../list/muting';
import { type AccountChats, openChats } from '../open-chats';
import { aChat } from './fake-chat-list';
import { row } from './played-chats';

/** Played time, and a page without loudspeakers. */
export function playTime(): void {
  // Dates follow the played clock too, so the times of messages move only as the test moves them.
  vi.useFakeTimers();
  for (const name of ['warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
  for (const name of ['play', 'pause'] as const) {
    // Needs a page environment that has media elements, and resolves as a real play does.
    vi.spyOn(HTMLMediaElement.prototype, name).mockImplementation(async () => {});
  }
}

/** Also as the service's event of a protected message. */
export interface PlayedMessage {
  readonly id: string;
  readonly clientEventId: string;
  readonly kind: 'application';
  readonly sequence: number;
  readonly text: string;
  readonly createdAt: string;
}

/** A chat at the service: one in which others write to the user. */
export class PlayedChat {
  readonly messages: PlayedMessage[] = [];
  /**
   * How many messages, counted from the first, the user has read: with 5 messages and 3 read, the
   * list shows 2 unread.
   */
  readCount = 0;
  /**
   * Spread last in present, so what the user has set wins over the chat's defaults.
   */
  settings: Partial<Chat> = { pinnedAt: null, mutedUntil: null, muteIndefinitely: false, muted: false };

  constructor(
    readonly id: string,
    readonly isPlain: boolean,
  ) {}

  /** As the list is to show it; the service itself can't read protected messages. */
  present(isReadable: boolean): Chat {
    // Undefined in a chat without messages, which then has neither a preview nor a time.
    const last = this.messages.at(-1);
    return aChat({
      id: this.id,
      type: 'group',
      cryptoMode: this.isPlain ? 'legacy_plain' : 'e2ee_required',
      lastMessagePreview: (isReadable && last?.text) || null,
      lastMessageAt: last?.createdAt ?? null,
      unreadCount: this.messages.length - this.readCount,
      ...this.settings,
    });
  }
}

/** The account's chats at the service, and the windows in which the user has them open. */
export class PlayedAccount {
  /**
   * Only the chat named plain is unprotected; the two others take the path of protected events.
   */
  readonly chats = ['plain', 'safe', 'club'].map((id) => new PlayedChat(id, id === 'plain'));
  readonly windows: PlayedWindow[] = [];

  constructor(readonly roll: (sides: number) => number) {}

  tell(event: string, payload: object): void {
    for (const window of this.windows) window.hear(event, payload);
  }

  write({ id: chatId, messages, isPlain }: PlayedChat): void {
    // Taken before the push, so numbers start at 1 and equal the place in the array plus one. The
    // windows' readNews relies on this.
    const sequence = messages.length + 1;
    const id = `${chatId} ${sequence}`;
    const createdAt = new Date().toISOString();
    const message = { id, clientEventId: id, sequence, text: `text ${sequence}`, createdAt };
    messages.push({ ...message, kind: 'application' });
    // An unprotected message travels whole in its event, but a protected one only as its chat and
    // number, so the window has to ask for the events to get its text.
    if (isPlain) this.tell('message:new', { ...message, senderId: 'boris', messageId: id, chatId });
    else this.tell('mls:event', { chatId, sequence });
    if (!isPlain) this.tell('chat:updated', { chatId });
  }

  list(isReadable = false): Chat[] {
    const chats = this.chats.map((chat) => chat.present(isReadable || chat.isPlain));
    // ISO times sort as text. Chats without messages compare as empty strings and come last, in
    // the order in which they were created.
    return chats.sort((one, other) => (other.lastMessageAt ?? '').localeCompare(one.lastMessageAt ?? ''));
  }

  answer(name: string, chatId: string, detail: unknown): unknown {
    // Comes before the lookup because this request names no chat; the others must name one that
    // exists.
    if (name === 'getChats') return { chats: this.list(), legacyHistoryPurged: false };
    const chat = this.chats.find(({ id }) => id === chatId)!;
    const { messages, isPlain } = chat;
    // Changes the settings before telling the windows, so a window that asks again on the event
    // gets the new ones.
    const set = (settings: Partial<Chat>) => {
      Object.assign(chat.settings, settings);
      this.tell('chat:updated', { chatId });
      return settings;
    };
    // Functions and not values, so that only the requested one runs: several of them change the
    // chat and send events.
    const answers: Record<string, () => unknown> = {
      getChat: () => ({ chat: chat.present(isPlain) }),
      pinChat: () => set({ pinnedAt: new Date().toISOString() }),
      unpinChat: () => set({ pinnedAt: null }),
      // Muted is set here whatever the request says, as it comes after the request's fields.
      updateChatNotificationSettings: () => set({ ...(detail as Partial<Chat>), muted: true }),
      clearChatNotificationSettings: () => set({ mutedUntil: null, muteIndefinitely: false, muted: false }),
      markChatAsRead: () => this.read(chat, detail),
      policy: () => ({ enabled: !isChatMuted(chat.settings) }),
      events: () => messages,
      // Newest first. The map makes a new array, so reversing it leaves the chat's own order
      // alone.
      getMessages: () => page(messages.map((one) => ({ ...one, senderId: 'boris' })).reverse()),
    };
    // A request without an entry here is answered with an empty page.
    return (answers[name] ?? (() => page([])))();
  }

  /** Without a message, all of the chat. */
  private read(chat: PlayedChat, messageId: unknown): object {
    const { id: chatId, messages } = chat;
    // The place of the message plus one; an unknown id gives 0 and changes nothing.
    const count = messageId ? messages.findIndex(({ id }) => id === messageId) + 1 : messages.length;
    // Reading only moves forward: after the fourth message was read, a late mark for the second
    // gives 2 and is ignored. It also ends here for an empty chat, so the message looked up below
    // exists.
    if (count <= chat.readCount) return {};
    chat.readCount = count;
    this.tell('chat:read', { chatId, userId: 'anna', lastReadAt: messages[count - 1]!.createdAt });
    return {};
  }
}

const page = (messages: object[]) => ({ messages, hasMore: false, nextCursor: null, pinnedMessages: [] });

/** One of the user's windows, on a device of its own. */
export class PlayedWindow extends PlayedConnection {
  /** The chat on its screen. */
  shown: string | null = null;
  /** Ids of the messages that it has announced. */
  readonly announced: string[] = [];
  chats: AccountChats;
  stop = () => {};
  private close = () => {};
  /** What this device has of protected chats. */
  private readonly rows = new Map<string, HistoryMessage[]>();

  constructor(private readonly account: PlayedAccount) {
    super(
      (sides) => account.roll(sides),
      (...request) => account.answer(...request),
    );
    // The window joins the account before it opens, so it can't miss an event told meanwhile.
    account.windows.push(this);
    this.chats = this.open();
  }

  /** The application is closed and started again. */
  restart(): void {
    // The order matters: the conversation is closed through the old chats before they stop, and
    // the listeners are emptied before open lets the new page add its own. The rows and the
    // announced ids stay, as they belong to the device and the test.
    this.show(null);
    this.stop();
    this.listeners = [];
    this.chats = this.open();
  }

  private open(): AccountChats {
    // Any method name becomes a request of that name with its first two arguments; assignments are
    // accepted and ignored.
    const api = new Proxy({} as never, {
      get: (_, name: string) => (id: string, detail: unknown) => this.ask(name, id, detail),
      set: () => true,
    });
    // An arrow function, because inside the connected getter below, this is the realtime object
    // and not the window.
    const isCut = () => this.isCut;
    const chats: AccountChats = openChats({
      user: { id: 'anna', username: 'anna' },
      services: { chatsApi: api, messagesApi: api },
      protectedChats: this.playProtected(),
      platform: {
        getNotificationSoundUrl: async () => '',
        showNotification: async ({ eventId }: { eventId: string }) => {
          // What the last page had begun has ended with it.
          if (chats === this.chats) this.announced.push(eventId);
        },
      },
      realtime: {
        get connected() {
          return !isCut();
        },
        on: this.on,
        // Nothing is unsubscribed here; restart empties the listeners instead.
        off() {},
        joinChat: async () => {},
      },
      signals: { isHidden: () => false, isOnline: () => !this.isCut, onReturn: () => () => {} },
      runtime: { invokeCrypto: new PlayedStore().invokeCrypto, getToken: () => null },
      selfGroup: () => ({ read: async () => ({ state: null, value: null }) }),
      channels: { find: () => undefined, refresh: async () => {} },
    } as never);
    this.stop = chats.start();
    // Told after start, when the chats have had the chance to listen. A window that is cut off
    // opens without it.
    if (!this.isCut) this.hear('realtime:ready', {});
    return chats;
  }

  show(chatId: string | null): void {
    // Leaves the previous conversation first, so at most one is shown in a window.
    this.close();
    this.close = chatId ? this.chats.conversation(chatId).show() : () => {};
    this.chats.setVisibleChat(chatId);
    this.shown = chatId;
  }

  protected follow(name: string): void {
    if (name === 'realtime:ready') void this.lookAfterGroups();
  }

  /** The account does it with each connection, and now and then. */
  private async lookAfterGroups(): Promise<void> {
    // One chat after another; a request that fails is passed over, so the remaining chats are
    // still read and cryptoReady still follows.
    for (const { id, isPlain } of this.account.chats) if (!isPlain) await this.readNews(id).catch(() => {});
    this.chats.cryptoReady();
  }

  private async readNews(id: string): Promise<HistoryMessage[]> {
    const events = (await this.ask('events', id)) as PlayedMessage[];
    // Read after the answer has arrived, and with no further wait before the rows are stored, so
    // two readings at once can't add the same message twice.
    const known = this.rows.get(id) ?? [];
    const toRow = ({ id: messageId, sequence, text: textSource, createdAt }: PlayedMessage) =>
      row(sequence, { messageId, textSource, createdAt, senderUserId: 'boris' });
    // Rows and events share their order, so the number of known rows is where the news begins:
    // with 3 known of 5, the events 4 and 5 are added.
    const rows = [...known, ...events.slice(known.length).map(toRow)];
    // Without news the stored array stays the same object.
    if (rows.length > (this.rows.get(id) ?? []).length) this.rows.set(id, rows);
    return this.rows.get(id) ?? [];
  }

  private playProtected(): object {
    // What the device has by itself, without a request; read below asks the service first and
    // fails when that request fails.
    const local = async (id: string) => this.rows.get(id) ?? [];
    const read = (id: string) => this.readNews(id);
    const last = async (id: string) => (await local(id)).at(-1) ?? null;
    // The chat's id is the fourth piece of the path, as the leading slash makes an empty first
    // one: '/x/y/safe/policy' gives 'safe'.
    const request = async (_: string, path: string) =>
      this.ask(path.endsWith('policy') ? 'policy' : 'events', path.split('/')[3]!);
    // The real class over played parts, so its decision whether to announce a message is tested
    // along with the chats.
    const notifications = new Notifications(
      { userId: 'anna', request, services: { isOnline: () => false } } as never,
      { rosters: { ownRoster: async () => ({ devices: [] }) } } as never,
      { latestMessage: read, history: local } as never,
    );
    const operations: Record<string, unknown> = {
      protectedAmong: async () => [],
      checkPartners: async () => ({ partners: {}, doubles: [] }),
      localPreviews: async (ids: string[]) =>
        Object.fromEntries(await Promise.all(ids.map(async (id) => [id, await last(id)]))),
      // Fetches the news before looking at the last row, unlike the previews, which show only what
      // the device already has.
      latestMessage: (id: string) => read(id).then(() => last(id)),
      history: read,
      incrementalHistory: read,
      localHistory: local,
      recentHistory: local,
      pendingStatus: async () => ({ pending: false }),
      unsentMessages: async () => [],
      notification: notifications.notification.bind(notifications),
    };
    // Operations that aren't listed resolve to undefined, so the chats can call them without an
    // entry here.
    return new Proxy(operations, { get: (own, name: string) => own[name] ?? (async () => {}) });
  }
}
