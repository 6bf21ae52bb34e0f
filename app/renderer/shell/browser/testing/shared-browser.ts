/*
 * Plays two people who take turns in one browser, against a service kept in memory, and notes in
 * leaks what one could see of the other. A written message reaches an open page as a realtime
 * event and, if the service holds a matching record, the browser as a push; the real push
 * controller, registration and navigation react to both. The roll function picks the delays, so
 * actions overlap in many orders. Sessions are compared by identity, which keeps late answers and
 * events of an ended one apart from its successor.
 */
import type { WebPushClient } from '@nadri/api-client';
import type { PushMessage } from '@nadri/shared/push/push-message';
import { createStore } from 'zustand/vanilla';
import { pageSignals } from '../../../core/page-signals';
import { WebPushController } from '../../../platform/browser/push/web-push-controller';
import { PushNavigation } from '../push-navigation';
import { PushRegistration } from '../push-registration';
import { PlayedBrowser } from './played-browser';

const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
const WEEK_MS = 7 * 86_400_000;

/** Somebody who uses the browser, with the one chat in which others write to them. */
export class Person {
  /**
   * Also the id of the person's chat and the tag of its notifications, so a tag found in leaks
   * tells whose it was.
   */
  readonly id: string;
  unreadCount = 0;
  lastMessageAt = new Date(0).toISOString();

  constructor(letter: string) {
    this.id = letter.repeat(36);
  }
}

interface Session {
  readonly owner: Person;
  isOver: boolean;
}

/** Two people with one browser, and the service. */
export class SharedBrowser {
  readonly people = [new Person('a'), new Person('b')] as const;
  /**
   * The address is replaced before the page opens, so that code starting there finds it in
   * location.
   */
  readonly browser = new PlayedBrowser((address) => {
    history.replaceState(null, '', address);
    this.openPage();
  });
  /** It outlives the page. */
  session: Session | null = null;
  webPush = new WebPushController();
  /** What somebody saw of the other one. */
  readonly leaks: string[] = [];
  /** Of the notifications, at the service. */
  private record: { session: Session; endpoint: string; messagesEnabled: boolean } | null = null;
  private pushes = 0;
  /** Of the account that is open in the page. */
  private client = {} as WebPushClient;
  /**
   * While this is set, a message to the signed-in person is read at once and no push is sent for
   * it.
   */
  private isReading = false;
  /**
   * Holds off closePage, set and a second signOut until the running one has ended.
   */
  private isLeaving = false;
  private listeners: [name: string, listener: (event: object) => void][] = [];
  /**
   * The first entry closes the page itself and the later ones belong to the account; closeAccount
   * relies on that order.
   */
  private closing: (() => void)[] = [];

  /**
   * The roll must return a whole number from 0 to sides - 1, since it is used as an index into the
   * delays.
   */
  constructor(private readonly roll: (sides: number) => number) {
    this.openPage();
  }

  /**
   * The answer is worked out between two trips. If the network is cut on the way back, the caller
   * sees a failure although the service has already made the change. Rolls of 0 and 3 make a
   * request of 5 + 2000 = 2005 ms.
   */
  private async ask<Answer>(session: Session, answer: () => Answer): Promise<Answer> {
    const travel = async () => {
      await sleep([5, 40, 400, 2_000][this.roll(4)]!);
      // Looked at only when the trip ends, so a cut that came and went meanwhile does no harm to
      // the request.
      if (this.browser.isCut) throw new TypeError('Failed to fetch');
    };
    await travel();
    if (session.isOver) throw new Error('Unauthorized');
    // The copy keeps the page from sharing objects with the service: a refreshed chat holds the
    // unread count of that moment, not the live one.
    const result = structuredClone(answer());
    await travel();
    return result;
  }

  /**
   * Bound to one session for good, so a client kept by late work still asks as its old session and
   * is refused once that is over.
   */
  private clientOf(session: Session): WebPushClient {
    const ask = <Answer>(answer: () => Answer) => this.ask(session, answer);
    // A record made by another session counts as none, even if the same person signed in for both.
    const own = () => (this.record?.session === session ? this.record : null);
    const present = () => {
      const { endpoint: id, messagesEnabled } = own() ?? {};
      return { subscription: id ? { id, messagesEnabled, enabled: true, invalidatedAt: null } : null };
    };
    const change = (changes: object) => {
      Object.assign(own()!, changes);
      return present();
    };
    // The service keeps a single record. The same session keeps its preference and changes only
    // the endpoint; another session replaces the record and starts with messages enabled.
    const register = (_: string, { endpoint }: { endpoint: string }) =>
      ask(() => {
        this.record = own() ?? { session, endpoint, messagesEnabled: true };
        return change({ endpoint });
      });
    return {
      getConfig: () => ask(() => ({ enabled: true, publicKey: 'key' })),
      getCurrent: () => ask(present),
      register,
      updatePreferences: (_: string, changes: object) => ask(() => change(changes)),
      remove: () =>
        ask(() => {
          if (own()) this.record = null;
        }),
    } as unknown as WebPushClient;
  }

  write(person: Person): void {
    person.unreadCount += 1;
    person.lastMessageAt = new Date().toISOString();
    this.tell(person, 'chat:updated');
    if (this.isReading && this.session?.owner === person) {
      this.read();
      return;
    }
    const { session, endpoint = '', messagesEnabled } = this.record ?? {};
    // An open page alone doesn't stop a push; only reading the chat does, above.
    if (session?.owner !== person || session.isOver || !messagesEnabled) return;
    this.pushes += 1;
    const message: PushMessage = {
      pushInteractionId: `notification-${this.pushes}`,
      eventId: `event-${this.pushes}`,
      notificationType: 'encrypted_message',
      title: 'Nadri',
      body: 'Новое сообщение',
      notificationTag: person.id,
      target: { kind: 'chat', chatId: person.id },
      sequence: this.pushes,
      messageCreatedAt: person.lastMessageAt,
      expiresAt: new Date(Date.now() + WEEK_MS).toISOString(),
    };
    const arrive = () => {
      // Somebody else who signs in so quickly is rare.
      if (!session.isOver) this.browser.push(endpoint, message);
    };
    // Messages can overtake each other: of two written together with rolls 3 and 0, the second
    // arrives after 50 ms and the first after 30 seconds.
    setTimeout(arrive, [50, 500, 5_000, 30_000][this.roll(4)]);
  }

  /** On another device. */
  readElsewhere(person: Person): void {
    if (person.unreadCount > 0) this.tell(person, 'chat:read');
    person.unreadCount = 0;
  }

  /** Pages hear of their own account's chats alone. */
  private tell(person: Person, name: string): void {
    const event = { chatId: person.id, userId: person.id, lastReadAt: person.lastMessageAt };
    const { session } = this;
    // The session is checked again after the delay, so an event that is under way during a
    // sign-out isn't heard by the next account.
    if (session?.owner === person) setTimeout(() => session === this.session && this.hear(name, event), 20);
  }

  private hear(name: string, event: object = {}): void {
    // Events missed during a cut are not kept; the realtime:ready that follows it makes the page
    // refresh instead.
    if (this.browser.isCut) return;
    for (const [wanted, listener] of this.listeners) if (wanted === name) listener(event);
  }

  openPage(): void {
    if (this.browser.isPageOpen) return;
    // Memory of the page is lost with it, so the controller is new. It must be set before the
    // browser opens the page, whose start function uses it.
    this.webPush = new WebPushController();
    this.closing = [this.browser.openPage(() => this.webPush.start())];
    if (this.session) this.enter(this.session);
  }

  closePage(): void {
    if (this.isLeaving) return;
    this.closeAccount();
    for (const close of this.closing.splice(0)) close();
  }

  private closeAccount(): void {
    // Leaves the first entry, which closes the page, because an account can end while the page
    // stays.
    for (const close of this.closing.splice(1)) close();
    // A new array, not an emptied one: services of the old account still hold the old array, and
    // what they add there late is never heard.
    this.listeners = [];
    this.isReading = false;
  }

  signIn(owner: Person): void {
    if (this.session || this.browser.isCut || !this.browser.isPageOpen) return;
    this.session = { owner, isOver: false };
    this.enter(this.session);
  }

  private enter(session: Session): void {
    const { webPush, listeners } = this;
    const { owner } = session;
    this.client = this.clientOf(session);
    const state = createStore(() => ({ chats: [owner], chatListError: null as string | null }));
    const refresh = () =>
      this.ask(session, () => owner).then(
        (chat) => state.setState({ chats: [chat], chatListError: null }),
        () => state.setState({ chatListError: 'failed' }),
      );
    const trust = createStore(() => ({ deviceTrusted: false }));
    const find = () => state.getState().chats[0];
    const openNotifiedChat = async (id: string) => {
      // Noted before the session check, so a wrong chat counts even if the account has already
      // ended.
      if (id !== owner.id) this.leaks.push(`opened ${id}`);
      if (session === this.session) this.read();
      return true;
    };
    const services = {
      userId: owner.id,
      webPush,
      webPushApi: this.client,
      realtime: {
        on: (...entry: (typeof listeners)[number]) => listeners.push(entry),
        off() {},
        connected: true,
      },
      signals: pageSignals,
      trust: { state: trust },
      list: { state, refresh, find },
      chatsApi: { getChat: () => this.ask(session, () => ({ chat: owner })) },
      protectedChats: {
        bindPushInstallation: () => this.ask(session, () => {}),
        recentHistory: async () => [],
      },
      chats: { list: { find } },
      links: { openNotifiedChat },
      navigation: { state: { getState: () => ({ selectedChatId: null }) }, awaitPush() {} },
    } as never;
    // Added before the services start, so the list's refresh is the first to hear each of these
    // events.
    listeners.push(['chat:updated', refresh], ['chat:read', refresh], ['realtime:ready', refresh]);
    this.closing.push(new PushRegistration(services).start(), new PushNavigation(services).start());
    // Trust is given only after the start, so the services meet a device that becomes trusted
    // while they run.
    trust.setState({ deviceTrusted: true });
    this.hear('realtime:ready');
  }

  /** The user looks at their chat. */
  read(): void {
    const { session } = this;
    if (!session || !this.browser.isPageOpen) return;
    this.isReading = true;
    void this.webPush.closeShownChat(session.owner.id);
    // The service marks the chat as read just as for another device, and answers the page with
    // chat:read. A failed request is dropped.
    void this.ask(session, () => this.readElsewhere(session.owner)).catch(() => {});
  }

  lookAway(): void {
    this.isReading = false;
  }

  /** What the user does in the settings. */
  set(change: (webPush: WebPushController, client: WebPushClient) => Promise<void>): void {
    // Hardly anybody does something there while they sign out.
    const isPossible = this.session && this.browser.isPageOpen && !this.isLeaving;
    if (isPossible) void change(this.webPush, this.client);
  }

  /**
   * Unbinds notifications while the session can still make requests, then asks the service to end
   * it. If that request fails, the person stays signed in and the binding is restored.
   */
  async signOut(): Promise<void> {
    const { session, webPush, client } = this;
    if (!session || !this.browser.isPageOpen || this.isLeaving) return;
    this.isLeaving = true;
    try {
      await webPush.unbind(client);
      const isDone = await this.ask(session, () => true).catch(() => false);
      if (!isDone) void webPush.rebind(client);
      else if (session === this.session) {
        // Skipped if the session was ended from another device during the wait. Any notification
        // that remains afterwards counts as a leak, because the next person would see it.
        this.endSession();
        this.leaks.push(...this.browser.notifications.map(({ tag }) => `left ${tag}`));
      }
    } catch {
      // The user reads that it has failed.
    }
    this.isLeaving = false;
  }

  /** From another device. */
  endSession(): void {
    // Requests and pushes under way hold the session object itself, so they need the flag;
    // clearing the field wouldn't stop them.
    if (this.session) this.session.isOver = true;
    this.session = null;
    this.closeAccount();
  }

  changeNetwork(): void {
    this.browser.isCut = !this.browser.isCut;
    // Heard only when the network comes back: after a cut, hear returns at once.
    this.hear('realtime:ready');
  }
}
