/*
 * Keeps a meeting's chat up to date by polling and sends the user's messages, publishing both in
 * one store. `refresh` runs a chain of polls, each asking for what follows `lastSequence` and
 * setting the timer for the next. `send` works beside it, and a poll may confirm a message before
 * its own answer does. Closing aborts the shared signal, which steps check after waiting so that
 * nothing late changes the state.
 */
import {
  amount,
  id,
  listOf,
  number,
  type Read,
  readAnswer,
  record,
  text,
  time,
} from '@nadri/api-client/reading';
import { createStore } from 'zustand/vanilla';
import { userErrorMessage } from '../../core/user-error-message';
import { limitedSignal, meetingRequest, statusOf } from '../meeting-request';
import { type MeetingChatOutgoing, sendMeetingChatMessage } from './send-chat-message';

const INTERVAL_MS = 2_000;
const INTERVAL_AFTER_FULL_PAGE_MS = 50;
const INTERVAL_AFTER_FAILURE_MS = 5_000;
/**
 * Not sent with the request: a page of exactly this length is taken as a sign that more may
 * follow.
 */
const PAGE_SIZE = 100;
const LARGEST_IMAGE = 5 * 1024 * 1024;
export const CHAT_IMAGE_TYPES = ['image/jpeg', 'image/png', 'image/webp'];

/** The statuses for a leave token that is no longer valid. */
const REVOKED = [401, 403, 404, 410];
/**
 * A failure without a status becomes 0, which is not in the list, so a lost connection does not
 * end the chat.
 */
const isRevoked = (error: unknown) => REVOKED.includes(statusOf(error) ?? 0);

const message = record({
  id,
  /** Later messages have higher ones. */
  sequence: number,
  senderId: text,
  senderName: text,
  createdAt: time,
  text,
  /** In bytes; 0 without an image. */
  imageSize: amount,
});
export interface MeetingChatMessage extends Read<typeof message> {}

const page = listOf(message);

interface ChatState {
  readonly messages: readonly MeetingChatMessage[];
  readonly loading: boolean;
  readonly pollError: string | null;
  readonly unreadCount: number;
  readonly text: string;
  readonly file: File | null;
  readonly sending: boolean;
  readonly sendError: string | null;
}

interface ChatServices {
  readonly link: string;
  readonly leaveToken: string;
  /** The service no longer accepts the leave token. */
  revoked(): void;
}

/** The chat of one participation in a meeting. Nothing of it is stored on the device. */
export class ChatSession {
  readonly state = createStore<ChatState>(() => ({
    messages: [],
    loading: true,
    pollError: null,
    unreadCount: 0,
    text: '',
    file: null,
    sending: false,
    sendError: null,
  }));
  /** Kept after a failure, until the user changes what it contains. */
  private outgoing: MeetingChatOutgoing | null = null;
  private isVisible = false;
  private isPolling = false;
  /**
   * The highest sequence read so far, from which the next poll goes on.
   */
  private lastSequence = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private closing = new AbortController();

  constructor(private readonly services: ChatServices) {}

  /** Returns a function that ends the chat. */
  start(): () => void {
    this.closing = new AbortController();
    void this.refresh();
    return () => this.close();
  }

  /** The part of the leave token before the dot. */
  get ownId(): string {
    // `anna.secret` gives `anna`, which is compared with `senderId`.
    return this.services.leaveToken.split('.', 1)[0]!;
  }

  get canRetry(): boolean {
    // A refused picture sets `sendError` too, but by itself leaves no outgoing message to retry.
    return this.outgoing !== null && this.state.getState().sendError !== null;
  }

  setVisible(isVisible: boolean): void {
    this.isVisible = isVisible;
    if (isVisible) this.set({ unreadCount: 0 });
  }

  readonly refresh = async (): Promise<void> => {
    const { signal } = this.closing;
    // One poll at a time, since `send` also calls this.
    if (this.isPolling || signal.aborted) return;
    // When called before the timer fires, this poll takes its place; otherwise two chains would
    // run side by side.
    clearTimeout(this.timer);
    this.isPolling = true;
    const pause = await this.read(signal);
    this.isPolling = false;
    if (!signal.aborted) this.timer = setTimeout(() => void this.refresh(), pause);
  };

  /** Returns how long to wait before the next time. */
  private async read(signal: AbortSignal): Promise<number> {
    const { link, leaveToken: token } = this.services;
    try {
      const options = { token, signal: limitedSignal(signal) };
      const news = await readAnswer(
        page,
        meetingRequest(`/${link}/chat?after=${this.lastSequence}`, options),
      );
      if (!signal.aborted) this.add(news);
      // 100 messages lead to a pause of 50 ms, 99 to one of 2000 ms.
      return news.length === PAGE_SIZE ? INTERVAL_AFTER_FULL_PAGE_MS : INTERVAL_MS;
    } catch (error) {
      // `refresh` sets no timer after closing, so this value goes unused.
      if (signal.aborted) return 0;
      if (isRevoked(error)) this.revoke();
      else this.set({ loading: false, pollError: 'Не удалось обновить чат. Проверяем соединение…' });
      return INTERVAL_AFTER_FAILURE_MS;
    }
  }

  private add(news: readonly MeetingChatMessage[]): void {
    this.set({ loading: false, pollError: null });
    if (news.length === 0) return;
    // Takes the last entry as the highest, and never moves back.
    this.lastSequence = Math.max(this.lastSequence, news.at(-1)!.sequence);
    // The answer to the user's own message may be late or lost.
    if (news.some(({ id }) => id === this.outgoing?.id)) this.emptyDraft();
    const { messages, unreadCount } = this.state.getState();
    // A later entry with the same id replaces the earlier one but keeps its place in the map,
    // hence the sorting by sequence below.
    const byId = new Map([...messages, ...news].map((message) => [message.id, message]));
    const fromOthers = news.filter(({ senderId }) => senderId !== this.ownId).length;
    this.set({
      messages: [...byId.values()].sort((one, other) => one.sequence - other.sequence),
      unreadCount: this.isVisible ? 0 : unreadCount + fromOthers,
    });
  }

  setText(text: string): void {
    this.changeDraft({ text });
  }

  pickImage(file: File | undefined): void {
    if (!file || this.state.getState().sending) return;
    // A refused file leaves the draft and any failed message as they were.
    if (file.size > LARGEST_IMAGE || !CHAT_IMAGE_TYPES.includes(file.type)) {
      this.set({ sendError: 'Выберите JPG, PNG или WebP не больше 5 МБ.' });
    } else {
      this.changeDraft({ file });
    }
  }

  removeImage(): void {
    this.changeDraft({ file: null });
  }

  private changeDraft(change: Partial<Pick<ChatState, 'text' | 'file'>>): void {
    // The draft stays as it is during sending, so it still matches `outgoing` if that fails.
    if (this.state.getState().sending) return;
    // Changed content must go out under a new id.
    this.outgoing = null;
    this.set({ ...change, sendError: null });
  }

  async send(): Promise<void> {
    const { text, file, sending } = this.state.getState();
    const { signal } = this.closing;
    if (sending || (!text.trim() && !file)) return;
    // After a failure the kept message is reused with its id, so that `add` can recognise it even
    // if an earlier attempt did arrive.
    this.outgoing ??= { id: crypto.randomUUID(), text, file };
    const { outgoing } = this;
    this.set({ sending: true, sendError: null });
    const { link, leaveToken } = this.services;
    try {
      await sendMeetingChatMessage(link, leaveToken, outgoing, signal);
      // A poll may have confirmed this message already and the user may be writing the next, which
      // `emptyDraft` would wipe out.
      if (signal.aborted || this.outgoing !== outgoing) return;
      this.emptyDraft();
      void this.refresh();
    } catch (error) {
      if (signal.aborted) return;
      // Checked before the comparison below, because a refused token ends the chat even when the
      // message is no longer the current one.
      if (isRevoked(error)) this.revoke();
      else if (this.outgoing !== outgoing) return;
      else this.set({ sending: false, sendError: userErrorMessage(error) });
    }
  }

  private emptyDraft(): void {
    this.outgoing = null;
    // Clearing `sending` here also unlocks the draft when a poll confirms the message first.
    this.set({ sending: false, text: '', file: null, sendError: null });
  }

  private revoke(): void {
    // Closing first makes other pending steps return early, so they do not report the end again.
    this.close();
    this.services.revoked();
  }

  private close(): void {
    clearTimeout(this.timer);
    this.closing.abort();
  }

  private set(change: Partial<ChatState>): void {
    this.state.setState(change);
  }
}
