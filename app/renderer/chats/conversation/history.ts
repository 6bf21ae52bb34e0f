import type { Message } from '../../content/message';
import type { ConversationState } from './conversation';
import type { ConversationServices } from './conversation-services';

/** The part of a conversation's state that comes from its history. */
export type HistoryState = Pick<
  ConversationState,
  | 'loaded'
  | 'historyCursor'
  | 'hasMoreHistory'
  | 'loadingOlderHistory'
  | 'historyGaps'
  | 'localHistoryState'
  | 'pinnedMessages'
>;

/**
 * The messages of a chat as the service or this device has them. A conversation replaces its history when the chat
 * becomes protected: what still arrives for the old one reaches an object that nobody shows.
 */
export abstract class History {
  /** Oldest first, without what is only on its way. */
  messages: readonly Message[] = [];
  state: HistoryState = {
    loaded: false,
    historyCursor: null,
    hasMoreHistory: false,
    loadingOlderHistory: false,
    historyGaps: [],
    localHistoryState: null,
    pinnedMessages: [],
  };

  constructor(
    protected readonly chatId: string,
    protected readonly services: ConversationServices,
    private readonly changed: () => void,
  ) {}

  /** When the first message was sent that the user can't see yet. */
  get withheldSince(): string | undefined {
    return undefined;
  }

  protected update(state: Partial<HistoryState>, messages = this.messages): void {
    this.messages = messages;
    this.state = { ...this.state, ...state };
    this.changed();
  }

  /** Reads the newest messages. Resolves with the failure when only some of them could be read. */
  abstract read(): Promise<unknown>;
  abstract receiveCall(call: Message): void;
  /** Somebody else has read the chat up to this time. */
  abstract readByOther(lastReadAt: string): void;
  /** Events may be missing from now on, until the history has been read again. */
  abstract connectionLost(): void;
}
