import { callHistoryLabel } from '@nadri/shared/calls/call-record';
import { messagePreviewText } from '@nadri/shared/chat/message-content';
import type { Message } from '../../content/message';
import { ProtectedMessages } from '../../content/protected-messages';
import type { ChatHistory, KnownHistory } from '../../e2ee/history';
import { CallHistoryStore } from './call-history-store';
import type { ConversationServices } from './conversation-services';
import { History } from './history';

/** More than a window shows. */
const RECENT_MESSAGES = 100;

/** Messages that only the members' devices can read: all of them come from this device's own store. */
export class ProtectedHistory extends History {
  private readonly reader: ProtectedMessages;
  private known: KnownHistory = { revision: null, rows: [] };
  /** What the messages are made of. */
  private rows: ChatHistory = [];
  private written: readonly Message[] = [];
  /** They are no part of the protected history: the service has them. */
  private readonly calls: CallHistoryStore;
  private callReading: Promise<void> | undefined;

  constructor(chatId: string, services: ConversationServices, changed: () => void) {
    super(chatId, services, changed);
    const { user, baseUrl, messagesApi, readByOthers } = services;
    this.calls = new CallHistoryStore(chatId, messagesApi);
    this.reader = new ProtectedMessages({ chatId, baseUrl, user });
    this.reader.readByOther(readByOthers.get(chatId));
  }

  async read(): Promise<unknown> {
    const { protectedChats, isOnline } = this.services;
    const { chatId } = this;
    const isFirst = !this.state.loaded;
    if (isFirst) await this.readRecent().catch(() => {});
    // A first message that still waits must not keep the others from being read.
    let failure: unknown;
    if (isFirst && isOnline()) {
      await protectedChats.resumeEnrollment(chatId, 'first message').catch((error) => {
        failure = error;
      });
    }
    const rows = await (isFirst
      ? protectedChats.history(chatId, undefined, this.known)
      : protectedChats.incrementalHistory(chatId, this.known));
    this.take(rows);
    return failure ?? rows.failure;
  }

  /** What the user wants to see first is on this device already. */
  private async readRecent(): Promise<void> {
    const recent = await this.services.protectedChats.recentHistory(this.chatId, RECENT_MESSAGES, this.known);
    if (recent.length === 0) return;
    this.take(recent);
    await this.readLocal();
  }

  /** Shows what this device has, without asking the service. */
  async readLocal(): Promise<void> {
    const rows = await this.services.protectedChats.localHistory(this.chatId, this.known);
    if (rows.length > 0 || this.state.loaded) this.take(rows);
  }

  /** Nothing waits for its keys, or for the user to believe them. */
  get isComplete(): boolean {
    return !this.rows.pendingMaterial && !this.withheldSince;
  }

  override get withheldSince(): string | undefined {
    return this.known.withheldSince;
  }

  private isTaken(rows: ChatHistory): boolean {
    const { rows: taken, state } = this;
    return (
      state.loaded &&
      rows.pendingMaterial === taken.pendingMaterial &&
      rows.length === taken.length &&
      rows.every((row, index) => row === taken[index])
    );
  }

  private take(rows: ChatHistory): void {
    if (this.isTaken(rows)) return;
    const last = this.show(rows);
    const preview = last && {
      lastMessagePreview: messagePreviewText(last.text, last.attachments),
      lastMessageAt: last.createdAt,
    };
    this.services.list.setLocalHistory(this.chatId, rows.pendingMaterial ? preview : (preview ?? null));
  }

  /** Returns the last message that is not deleted. */
  private show(rows: ChatHistory): Message | undefined {
    this.rows = rows;
    const written = this.reader.read(rows);
    const isSame =
      written.length === this.written.length &&
      written.every((message, index) => message === this.written[index]);
    const last = written.findLast(({ isDeleted }) => !isDeleted);
    const localHistoryState = last ? 'ready' : rows.pendingMaterial ? 'locked' : 'empty';
    // No part of the messages, which may be the same as before.
    const pins = this.reader.pins(rows, written);
    const arePinsSame = JSON.stringify(pins) === JSON.stringify(this.state.pinnedMessages);
    if (!isSame) this.written = written;
    this.update(
      { loaded: true, localHistoryState, ...(!arePinsSame && { pinnedMessages: pins }) },
      isSame ? this.messages : mergeCalls(written, this.calls.list()),
    );
    return last;
  }

  readByOther(lastReadAt: string): void {
    this.reader.readByOther(lastReadAt);
    // The list knows of newer messages when nobody reads the chat here.
    if (this.rows.length > 0) this.show(this.rows);
  }

  connectionLost(): void {
    this.callReading = undefined;
  }

  // Calls

  /** Reads the calls that are missing. Rejects when the service does. */
  async readCalls(): Promise<void> {
    const { list, isOnline } = this.services;
    if (list.find(this.chatId)?.type !== 'direct' || !isOnline()) return;
    this.callReading ??= this.loadCalls();
    await this.callReading;
  }

  private async loadCalls(): Promise<void> {
    const before = this.calls.list();
    try {
      await this.calls.load().finally(() => this.showCalls(before));
    } catch (error) {
      // The chat itself is gone.
      if ((error as { status?: number }).status === 404) return;
      this.callReading = undefined;
      throw error;
    }
  }

  receiveCall(call: Message): void {
    const before = this.calls.list();
    this.calls.observe([call]);
    this.showCalls(before);
  }

  private showCalls(before: readonly Message[]): void {
    const calls = this.calls.list();
    if (calls === before) return;
    this.update({}, mergeCalls(this.written, calls));
    const last = calls.at(-1);
    if (!last?.call) return;
    const { list, user } = this.services;
    list.noteCall(this.chatId, {
      lastMessagePreview: callHistoryLabel(last.call, user.id),
      lastMessageAt: last.createdAt,
    });
  }
}

/** Each call stands before the first message that is later; the messages keep their own order. */
function mergeCalls(messages: readonly Message[], calls: readonly Message[]): readonly Message[] {
  const merged: Message[] = [];
  let next = 0;
  for (const message of messages) {
    while (next < calls.length && calls[next]!.createdAt < message.createdAt) merged.push(calls[next++]!);
    merged.push(message);
  }
  return [...merged, ...calls.slice(next)];
}
