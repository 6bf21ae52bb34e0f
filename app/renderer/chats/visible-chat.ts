import type { AccountPart } from '../core/account-part';

const PENDING_CHECK_MS = 1_500;
/** A click on a notification brings the window back with the chat from before, and only then opens its own. */
const GLANCE_MS = 500;

interface VisibleConversation {
  /** Its messages are on the screen. */
  readonly isShown: boolean;
  readonly state: { subscribe(listener: () => void): () => void };
  markRead(): Promise<void>;
  checkPendingSend(): Promise<void>;
}

/** The chat that the user looks at this moment: what comes in it is read at once. */
export class VisibleChat implements AccountPart {
  private current: string | null = null;
  private unsubscribe: (() => void) | null = null;

  constructor(private readonly conversationOf: (chatId: string) => VisibleConversation) {}

  get id(): string | null {
    return this.current;
  }

  /** Nobody reads the messages of a chat in whose place the window shows that the two may not write to each other. */
  isSeen(chatId: string): boolean {
    return chatId === this.current && this.conversationOf(chatId).isShown;
  }

  set(chatId: string | null): void {
    if (chatId === this.current) return;
    const isComingBack = !this.current;
    this.leave();
    this.current = chatId;
    if (!chatId) return;
    const conversation = this.conversationOf(chatId);
    // Receipts that were sent already are not sent again.
    const read = () => {
      if (conversation.isShown) void conversation.markRead();
    };
    const follow = () => {
      this.unsubscribe = conversation.state.subscribe(read);
      read();
    };
    if (isComingBack) {
      const glance = setTimeout(follow, GLANCE_MS);
      this.unsubscribe = () => clearTimeout(glance);
    } else {
      follow();
    }
    void conversation.checkPendingSend();
  }

  start(): () => void {
    const timer = setInterval(() => {
      if (this.current) void this.conversationOf(this.current).checkPendingSend();
    }, PENDING_CHECK_MS);
    return () => {
      clearInterval(timer);
      this.set(null);
    };
  }

  private leave(): void {
    this.unsubscribe?.();
    this.unsubscribe = null;
  }
}
