import type { MessagesClient } from '@nadri/api-client';
import { listOf, readAnswer, record } from '@nadri/api-client/reading';
import type { Message } from '../../content/message';
import { type PinnedMessage, pinnedMessage, readMessagePage } from '../../content/plain-messages';
import type { HistoryGap } from './conversation';
import { History } from './history';
import { closeGaps, mergeMessagePage, mergeMessages, rangeOf } from './message-pages';

const PAGE_SIZE = 50;

/** Messages that the service can read: loaded page by page, and kept up to date by events. */
export class PlainHistory extends History {
  /** Up to this time nothing is missing but what the gaps name. */
  private completeUntil: string | null = null;
  /** Every new message has come as an event since then. */
  private isFollowing = false;
  /** For each page on its way, the changes made since it was requested. */
  private readonly missedByPages = new Set<((message: Message) => Message)[]>();

  /** What events have changed while a page was on its way is newer than the page. */
  private async readPage(options?: Parameters<MessagesClient['getMessages']>[1]) {
    const missed: ((message: Message) => Message)[] = [];
    this.missedByPages.add(missed);
    try {
      const { messages, ...answer } = await this.services.messagesApi.getMessages(this.chatId, options);
      const page = readMessagePage(messages).map((message) =>
        missed.reduce((changed, change) => change(changed), message),
      );
      return { ...answer, page };
    } finally {
      this.missedByPages.delete(missed);
    }
  }

  /** Puts the newest page under what is on screen: a user who reads far back keeps the place. */
  async read(): Promise<void> {
    const { completeUntil } = this;
    this.isFollowing = this.services.isConnected();
    const { page, hasMore, nextCursor } = await this.readPage();
    const range = rangeOf(page);
    const { loaded, historyGaps } = this.state;
    const changes: Partial<History['state']> = { loaded: true };
    let { messages } = this;
    if (!loaded) {
      // What events have brought meanwhile is newer than the page.
      const newer = messages.filter(({ createdAt }) => !range || createdAt >= range.oldest);
      messages = mergeMessages(page, newer);
      Object.assign(changes, { historyCursor: nextCursor, hasMoreHistory: hasMore });
    } else if (range) {
      // The chat was empty before, or nothing older is loaded.
      const isFirst = !messages.some(({ createdAt }) => createdAt < range.oldest);
      messages = mergeMessages(messages, page);
      const isMissing = !isFirst && hasMore && completeUntil !== null && range.oldest > completeUntil;
      const left = closeGaps(historyGaps, range);
      const hole = { before: range.oldest, until: completeUntil ?? '' };
      Object.assign(changes, {
        historyGaps: isMissing ? [...left, hole] : left,
        ...(isFirst && { historyCursor: nextCursor, hasMoreHistory: hasMore }),
      });
    }
    const newest = rangeOf(messages)?.newest ?? '';
    this.completeUntil = this.isFollowing ? newest : (range?.newest ?? '');
    this.update(changes, messages);
  }

  /** Rejects when the service does. */
  async readPins(): Promise<void> {
    const { pinnedMessages: before } = this.state;
    const { pinnedMessages } = await readAnswer(
      record({ pinnedMessages: listOf(pinnedMessage) }),
      this.services.chatsApi.getPinnedMessages(this.chatId),
    );
    // Changed meanwhile, so the response may be older.
    if (before !== this.state.pinnedMessages) return this.readPins();
    this.update({ pinnedMessages });
  }

  // Events

  private changeMatching(
    matches: (message: Message) => boolean,
    change: (message: Message) => Message,
  ): void {
    const changeOne = (message: Message) => (matches(message) ? change(message) : message);
    for (const missed of this.missedByPages) missed.push(changeOne);
    const messages = this.messages.map(changeOne);
    if (messages.some((message, index) => message !== this.messages[index])) this.update({}, messages);
  }

  edited(messageId: string, fields: Partial<Message>): void {
    this.changeMatching(
      ({ id }) => id === messageId,
      (message) => ({ ...message, ...fields }),
    );
  }

  receive(message: Message): void {
    const isNext = this.completeUntil !== null && message.createdAt > this.completeUntil;
    if (this.isFollowing && isNext) this.completeUntil = message.createdAt;
    this.add(message);
  }

  /** A message of which nothing is known but that it exists: others may be missing before it. */
  add(message: Message): void {
    this.update({}, mergeMessages(this.messages, [message]));
  }

  receiveCall(call: Message): void {
    this.receive(call);
  }

  connectionLost(): void {
    this.isFollowing = false;
  }

  /** The message stays as a deleted one, also where others quote it. */
  deleted(messageId: string): void {
    this.unpinned(messageId);
    this.changeMatching(
      ({ id, replyQuote }) => id === messageId || replyQuote?.id === messageId,
      (message) => {
        const { replyQuote } = message;
        if (replyQuote?.id !== messageId) return asDeleted(message);
        const { id, senderId } = replyQuote;
        return { ...message, replyQuote: { id, senderId, text: null, isDeleted: true } };
      },
    );
  }

  delivered(messageIds: readonly string[]): void {
    const ids = new Set(messageIds);
    this.changeMatching(
      ({ id, senderId, status }) => senderId === this.services.user.id && status === 'sent' && ids.has(id),
      (message) => ({ ...message, status: 'delivered' }),
    );
  }

  readByOther(lastReadAt: string): void {
    const time = Date.parse(lastReadAt);
    this.changeMatching(
      ({ senderId, createdAt, status }) =>
        senderId === this.services.user.id && status !== 'read' && Date.parse(createdAt) <= time,
      (message) => ({ ...message, status: 'read' }),
    );
  }

  pinned(pin: PinnedMessage): void {
    // Deleted before the service had answered.
    if (this.messages.some(({ id, isDeleted }) => isDeleted && id === pin.messageId)) return;
    const others = this.state.pinnedMessages.filter(({ messageId }) => messageId !== pin.messageId);
    this.update({ pinnedMessages: [pin, ...others] });
  }

  unpinned(messageId: string): void {
    // Always a new list, since one that is being read may still contain the message.
    this.update({ pinnedMessages: this.state.pinnedMessages.filter((pin) => pin.messageId !== messageId) });
  }

  // Farther back

  /** Rejects when the service does. */
  async loadOlder(): Promise<void> {
    const { historyCursor, hasMoreHistory, loadingOlderHistory } = this.state;
    if (!historyCursor || !hasMoreHistory || loadingOlderHistory) return;
    this.update({ loadingOlderHistory: true });
    try {
      const { page, nextCursor, hasMore } = await this.readPage({ before: historyCursor, limit: PAGE_SIZE });
      // Since a jump farther back, or after the list was cut, the page no longer touches its oldest message.
      if (this.state.historyCursor === historyCursor) {
        const messages = mergeMessages(this.messages, page);
        this.update({ historyCursor: nextCursor, hasMoreHistory: hasMore }, messages);
      }
    } finally {
      this.update({ loadingOlderHistory: false });
    }
  }

  /** Loads what follows the messages before the gap, or what leads to those after it. Rejects when the service does. */
  async fillGap(gap: HistoryGap, fromStart: boolean): Promise<void> {
    const last = fromStart && this.messages.findLast(({ createdAt }) => createdAt <= gap.until);
    await (last ? this.loadAround(last.id) : this.fillGapFromEnd(gap));
  }

  private async fillGapFromEnd({ before, until }: HistoryGap): Promise<void> {
    const { page, hasMore } = await this.readPage({ before, limit: PAGE_SIZE });
    const { historyGaps } = this.state;
    const others = historyGaps.filter((one) => one.before !== before || one.until !== until);
    // Closed meanwhile, or cut off together with what lay behind it.
    if (others.length === historyGaps.length) return;
    const range = rangeOf(page);
    const isHoleLeft = hasMore && range !== null && range.oldest > until;
    this.update(
      { historyGaps: isHoleLeft ? [...others, { before: range.oldest, until }] : others },
      mergeMessages(this.messages, page),
    );
  }

  /** Loads a message that may lie far back, with those around it. Rejects when the service does. */
  async loadAround(messageId: string): Promise<void> {
    const { page, nextCursor, hasMore } = await this.readPage({ around: messageId, limit: PAGE_SIZE });
    if (!page.some(({ id }) => id === messageId)) return;
    const oldest = rangeOf(this.messages)?.oldest;
    const isOldest = !oldest || (rangeOf(page)?.oldest ?? oldest) < oldest;
    const merged = mergeMessagePage({ messages: this.messages, gaps: this.state.historyGaps }, page);
    this.update(
      {
        historyGaps: merged.gaps,
        ...(isOldest && { historyCursor: nextCursor, hasMoreHistory: hasMore }),
      },
      merged.messages,
    );
  }

  /** Keeps the newest messages only. */
  trim(count: number): void {
    const messages = this.messages.slice(-count);
    const oldest = messages[0]!.createdAt;
    const historyGaps = this.state.historyGaps
      .filter(({ before }) => before > oldest)
      .map((gap) => (gap.until < oldest ? { ...gap, until: oldest } : gap));
    this.update({ historyCursor: oldest, hasMoreHistory: true, historyGaps }, messages);
  }
}

export const asDeleted = (message: Message): Message => ({
  ...message,
  text: null,
  isDeleted: true,
  reactions: [],
  attachments: [],
});
