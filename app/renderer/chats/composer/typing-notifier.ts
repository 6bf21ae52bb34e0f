import type { RealtimeClient } from '../../core/realtime-client';

/** While the user types, the others are notified again at most this often. */
const TYPING_START_RESEND_MS = 1_000;
const TYPING_IDLE_STOP_MS = 2_000;

/** Notifies the members of one chat at a time that the user is typing there. */
export class TypingNotifier {
  private activeChatId: string | null = null;
  private lastStartAt = 0;
  private stopTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly realtime: Pick<RealtimeClient, 'typingStart' | 'typingStop'>,
    private readonly now: () => number = Date.now,
  ) {}

  activity(chatId: string, hasText: boolean): void {
    if (!hasText) {
      this.stop();
      return;
    }
    if (this.activeChatId !== chatId) this.stop();
    if (this.activeChatId === null || this.now() - this.lastStartAt >= TYPING_START_RESEND_MS) {
      this.realtime.typingStart(chatId);
      this.activeChatId = chatId;
      this.lastStartAt = this.now();
    }
    clearTimeout(this.stopTimer);
    this.stopTimer = setTimeout(() => this.stop(), TYPING_IDLE_STOP_MS);
  }

  stop(): void {
    const chatId = this.activeChatId;
    this.disconnected();
    if (chatId !== null) this.realtime.typingStop(chatId);
  }

  /** Without a connection the service ends it by itself. */
  disconnected(): void {
    clearTimeout(this.stopTimer);
    this.activeChatId = null;
    this.lastStartAt = 0;
  }
}
