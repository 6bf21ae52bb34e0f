/*
 * Plays one chat at a simulated service, and windows that share it over a network which delays,
 * cuts off or repeats what passes. The chat holds the true messages; a window joins a real
 * conversation, event handling and read receipts to it, with their requests going through ask(). A
 * change replaces a row in the chat, which then tells its windows through hear(). A window adds
 * itself to the chat when it is made, is then driven by connect(), look() and lookAway(), and
 * needs stop() at the end, since its interval runs until then.
 */
import { RequestTimeoutError } from '@nadri/api-client';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { cryptoNetworkError, isCryptoNetworkError, onItsWay } from '../../../e2ee/transport-errors';
import { ChatEvents } from '../../chat-events';
import { ReadReceipts } from '../../read-receipts';
import { listed, minutes, PlayedService, record, row, timeOf, userId } from '../../testing/played-chats';
import { VisibleChat } from '../../visible-chat';
import { AccountConversation } from '../account-conversation';

const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** A chat at the service. Its messages are never changed, only replaced. */
export class PlayedChat {
  rows: HistoryMessage[] = minutes(1, 130).map((minute) => row(minute));
  /**
   * Goes up by one with each write or change, so that no two of them share a time. After the 130
   * rows, a first write() makes row 131.
   */
  private time = 130;
  private readAt = timeOf(130);
  readonly windows: PlayedWindow[] = [];

  constructor(readonly isProtected: boolean) {}

  get unreadCount(): number {
    return this.rows.filter(({ createdAt, deletedAt }) => createdAt > this.readAt && !deletedAt).length;
  }
  get pins(): string[] {
    return this.rows.flatMap(({ messageId, pinned }) => (pinned ? messageId : []));
  }
  find(id: string): HistoryMessage {
    return this.rows.find(({ messageId }) => messageId === id)!;
  }
  /**
   * Gives a row the form of the plain API's records. An emoji from two users becomes one reaction
   * with count 2, and `me` says whether the played user is among them. A deleted message keeps
   * neither text nor reactions.
   */
  recordOf({ messageId, sequence, textSource, deletedAt, editedAt, reactionUsers = {} }: HistoryMessage) {
    const reactions = Object.entries(reactionUsers).map(([emoji, ids]) => {
      const users = ids.map((id) => ({ id, displayName: id, avatarUrl: null }));
      return { emoji, count: ids.length, me: ids.includes(userId), users };
    });
    const state = deletedAt ? { isDeleted: true, text: null } : { text: textSource, reactions };
    return record(sequence, { id: messageId, ...state, ...(editedAt && { editedAt }) });
  }

  /**
   * Windows of a protected chat learn only that something has come and have to read the history to
   * see what; those of a plain chat get the details. Read marks go out in full to both.
   */
  private tell(name: string, event: object): void {
    for (const window of this.windows) {
      if (this.isProtected && name !== 'chat:read') window.hear('mls:event', { sequence: this.time });
      else window.hear(name, event);
    }
  }
  write(): void {
    this.time += 1;
    const written = row(this.time);
    this.rows = [...this.rows, written];
    this.tell('message:new', { ...this.recordOf(written), messageId: written.messageId });
  }
  /**
   * Builds the new row from the old one and swaps it in by identity, in a new array where the
   * other rows stay the same objects. A deleted message refuses every change, a second deletion
   * included.
   */
  change(kind: string, messageId: string, emoji = ''): void {
    const before = this.find(messageId);
    if (before.deletedAt) throw new Error('Message not found');
    this.time += 1;
    const now = timeOf(this.time);
    const { pinned: _, ...unpinned } = before;
    // Without this emoji's votes, `remove` is done, and `toggle` puts the user in as its one
    // voter.
    const { [emoji]: __, ...votes } = before.reactionUsers ?? {};
    const changes: Record<string, [event: string, after: () => HistoryMessage]> = {
      edit: ['message:updated', () => ({ ...before, textSource: `text of ${now}`, editedAt: now })],
      delete: ['message:deleted', () => ({ ...unpinned, deletedAt: now, reactionUsers: {} })],
      pin: ['message:pinned', () => ({ ...before, pinned: { userId, createdAt: now } })],
      unpin: ['message:unpinned', () => unpinned],
      toggle: ['reaction:added', () => ({ ...before, reactionUsers: { ...votes, [emoji]: [userId] } })],
      remove: ['reaction:removed', () => ({ ...before, reactionUsers: votes })],
    };
    const [event, after] = changes[kind]!;
    const changed = after();
    this.rows = this.rows.map((one) => (one === before ? changed : one));
    this.tell(event, { messageId, text: changed.textSource, contentFormat: 'plain', editedAt: now });
  }
  /**
   * The mark moves forward only: reading m100 after m120 changes nothing and tells nobody. Without
   * an id, everything up to now counts as read.
   */
  read(id?: string): void {
    const readAt = id ? this.find(id).createdAt : timeOf(this.time);
    if (readAt <= this.readAt) return;
    this.readAt = readAt;
    this.tell('chat:read', { userId, lastReadAt: readAt });
  }
}

/** One of the user's windows, with a device of its own. */
export class PlayedWindow {
  /** `bad`: some requests are never answered. `deaf`: neither do events come any more, and nobody has noticed. */
  network: 'good' | 'bad' | 'deaf' | 'cut' = 'bad';
  /** Which reactions and deletions are to be there, unless their user has been told of a failure. */
  readonly wishes = new Map<string, () => boolean>();
  readonly told: string[] = [];
  readonly conversation: AccountConversation;
  readonly visible = new VisibleChat(() => this.conversation);
  readonly played: PlayedService;
  private readonly listeners = new Map<string, (event: object) => void>();
  private heard = Promise.resolve();
  private lastAction: Promise<unknown> = Promise.resolve();
  /** An action that was interrupted, which the protected store repeats. */
  private held: (() => void) | null = null;
  lookAway = () => {};
  readonly stop: () => void;

  constructor(
    private readonly chat: PlayedChat,
    private readonly roll: (sides: number) => number,
  ) {
    this.played = new PlayedService(listed('chat', chat.isProtected ? 'e2ee_required' : 'legacy_plain'));
    const { played } = this;
    const { list, services, chatsApi, protectedChats, messagesApi } = played;
    // Taken before it is replaced below: the replacement calls it, and would call itself if it
    // looked it up then.
    const { getMessages } = messagesApi;
    const chats = () => [{ ...played.chats[0], unreadCount: chat.unreadCount }];
    const reactions = (id: string) => ({ reactions: chat.recordOf(chat.find(id)).reactions ?? [] });
    const pin = (id: string) => ({
      messageId: id,
      pinnedAt: timeOf(1),
      createdAt: timeOf(1),
      attachments: [],
    });
    // One answer with both reactions and pin serves five requests. The change is made when the
    // request arrives, so it stays made if the answer gets lost.
    const change = (kind: string) => (_: string, id: string, emoji?: string) =>
      this.ask(() => {
        chat.change(kind, id, emoji);
        return { ...reactions(id), pinnedMessage: pin(id) };
      });
    const read = () => this.ask(() => (played.history = chat.rows as never));
    Object.assign(chatsApi, {
      getChats: () => this.ask(() => ({ chats: chats(), legacyHistoryPurged: false })),
      getPinnedMessages: () => this.ask(() => ({ pinnedMessages: chat.pins.map(pin) })),
      getReactions: (_: string, id: string) => this.ask(() => reactions(id)),
      addReaction: change('toggle'),
      removeReaction: change('remove'),
      deleteMessage: change('delete'),
      pinMessage: change('pin'),
      unpinMessage: change('unpin'),
      markChatAsRead: (_: string, id?: string) => this.ask(() => chat.read(id)),
    });
    Object.assign(messagesApi, {
      getMessages: (...asked: Parameters<typeof getMessages>) =>
        this.ask(() => {
          // Rebuilt when the request arrives, so the page shows the chat as it is at that moment,
          // not as it was when the window asked.
          played.records = chat.rows.map((one) => chat.recordOf(one));
          return getMessages(...asked);
        }),
    });
    Object.assign(protectedChats, {
      history: read,
      incrementalHistory: read,
      latestMessage: async () => null,
      // Needs no network, because the device itself knows whether it holds an action.
      pendingStatus: async () => ({ pending: !!this.held }),
      action: (_: string, kind: string, id: string, fields?: { emoji: string; operation: string }) => {
        const act = () => this.act(() => chat.change(fields?.operation ?? kind, id, fields?.emoji));
        // Actions run one after another. `act` is passed twice so that the next one also starts
        // after a failure.
        const run = this.lastAction.then(act, act);
        this.lastAction = run;
        return run;
      },
    });
    const receipts = new ReadReceipts({ chatsApi: chatsApi as never, list });
    Object.assign(services, {
      markRead: (...receipt: Parameters<ReadReceipts['mark']>) => receipts.mark(...receipt),
      isConnected: () => this.network !== 'cut',
    });
    this.conversation = new AccountConversation('chat', services);
    const { conversation } = this;
    const on = (name: string, listener: never) => this.listeners.set(name, listener);
    const events = new ChatEvents({
      ...services,
      userId,
      realtime: { on, off() {}, connected: true, joinChat: async () => {} },
      conversations: { peek: () => conversation, values: () => [conversation] },
      notifier: { message() {}, protectedEvent() {}, chatRead() {}, clear() {} },
      isVisible: () => this.visible.isSeen('chat'),
      messageDeleted() {},
      now: Date.now,
    } as never);
    // Stands in for the screen: it collects the title of each new error, and reports a jump target
    // as found, but only after the current state change is through.
    conversation.state.subscribe(({ actionError, jumpTargetMessageId: target }, before) => {
      if (actionError && actionError !== before.actionError) this.told.push(actionError.title);
      if (target && target !== before.jumpTargetMessageId)
        setTimeout(() => conversation.jumped(target, true));
    });
    // A cut window skips its round. A deaf one doesn't: its requests still travel, and so it finds
    // out what the missing events would have told it.
    const idle = setInterval(async () => {
      if (this.network === 'cut') return;
      if (this.held) this.lastAction = this.lastAction.then(() => this.deliver()).catch(() => {});
      await receipts.resend();
      await list.refresh();
      if (this.visible.id) await conversation.refresh();
    }, 55_000);
    const stops = [events.start(), this.visible.start(), () => clearInterval(idle)];
    this.stop = () => {
      for (const stop of stops) stop();
    };
    chat.windows.push(this);
  }

  /** Nothing else goes out before what was interrupted. */
  private async act(change: () => void): Promise<void> {
    // If this fails, the new action has not been held yet, so it is neither made nor repeated
    // later.
    if (this.held) await this.deliver();
    let isTaken = false;
    // The service may have made the change although the answer was lost; a repeat then fetches the
    // answer only. Without the flag, a deletion made on the first try would fail with "Message not
    // found" on the second.
    this.held = () => {
      if (!isTaken) change();
      isTaken = true;
    };
    // What is still held will be repeated, and its error says so; what the service has refused
    // fails with the plain error.
    await this.deliver().catch((error) => {
      throw this.held ? onItsWay(error) : error;
    });
  }

  private async deliver(): Promise<void> {
    const { held, chat, played } = this;
    try {
      await this.ask(() => held?.());
      played.history = chat.rows as never;
      this.held = null;
    } catch (error) {
      // A refusal would come back with each repeat and hold up the actions behind it, so only a
      // network error keeps the action.
      if (!isCryptoNetworkError(error)) this.held = null;
      throw error;
    }
  }

  /** What an outage or the silence cuts off may have reached the service all the same. */
  private async ask<Answer>(answer: () => Answer): Promise<Awaited<Answer>> {
    // One way of a request, travelled before and after the answer is made. Unless the network is
    // good, a roll of 0 out of 15 means 30 seconds of silence and a failure. Otherwise it takes 5
    // to 2,000 ms and fails only if the network is cut by then. A failure on the first way leaves
    // the service untouched; on the second, the change has been made.
    const travel = async () => {
      const isSilent = this.network !== 'good' && this.roll(15) === 0;
      await sleep(isSilent ? 30_000 : [5, 40, 400, 2_000][this.roll(4)]!);
      if (!isSilent && this.network !== 'cut') return;
      if (this.chat.isProtected) throw cryptoNetworkError();
      throw isSilent ? new RequestTimeoutError() : new TypeError('Failed to fetch');
    };
    await travel();
    const answered = await answer();
    await travel();
    return answered;
  }

  /** Events keep their order, and some come twice. */
  hear(name: string, event: object): void {
    // The network is looked at after the 20 ms, so an event under way is lost when the connection
    // goes in between.
    this.heard = this.heard.then(async () => {
      await sleep(20);
      if (this.network === 'cut' || this.network === 'deaf') return;
      for (const _ of this.roll(8) ? [1] : [1, 2]) this.listeners.get(name)?.({ chatId: 'chat', ...event });
    });
  }

  connect(network: PlayedWindow['network']): void {
    // The ready event below goes through hear(), which drops it for a cut or deaf window; a cut
    // one thus notices the disconnect alone, and a deaf one nothing at all.
    if (network !== 'deaf') this.listeners.get('disconnect')?.({});
    this.network = network;
    this.hear('realtime:ready', {});
  }

  look(): void {
    const leave = this.conversation.show();
    this.visible.set('chat');
    // Call it before the next look(), which would overwrite it and leave the first `leave`
    // uncalled.
    this.lookAway = () => {
      leave();
      this.visible.set(null);
    };
  }
}
