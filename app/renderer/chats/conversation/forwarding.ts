import type { Message } from '../../content/message';
import { UserError } from '../../core/user-error';
import { historyGoneText, interruptedText, protectedTargetText } from '../../core/user-error-message';
import type { AccountConversation } from './account-conversation';
import type { ChosenMessage, MessageCopy, NewChange, Rest } from './begun-changes';
import type { ConversationServices } from './conversation-services';

/** Whoever forwards a message again later wants it there once more: the first try may have arrived after all. */
const REPEATED_MS = 3_600_000;

/** Messages on their way to another chat. */
export interface Forward extends NewChange {
  readonly targetChatId: string;
}

/** Copies messages of one chat to others, plain or protected. */
export class Forwarding {
  /** The ids of copies that may have arrived although they failed, so that a repeated one cannot arrive twice. */
  private readonly unfinished = new Map<string, { readonly id: string; readonly at: number }>();

  constructor(
    private readonly source: Pick<AccountConversation, 'chatId' | 'plain' | 'history' | 'inOrder'>,
    private readonly services: ConversationServices,
  ) {}

  /** Notes what is needed to forward the message, perhaps by a later page. */
  choose(message: Message, targetChatId: string, senderName: string): ChosenMessage {
    const { id, senderId, text, contentFormat, attachments } = message;
    const { chatId, plain, history } = this.source;
    const stored = history.messages.find((one) => one.id === id);
    // The protected store has the others.
    const isTextNeeded = !!plain || (stored && stored.text !== text);
    const copyId =
      this.services.begunChanges.copyIdOf(chatId, targetChatId, id) ??
      this.unfinishedId(targetChatId, id) ??
      crypto.randomUUID();
    const copy = { id: copyId, senderId, senderName, hasFiles: !!attachments?.length };
    return { id, copy: { ...copy, ...(isTextNeeded && { text, contentFormat }) } };
  }

  private unfinishedId(targetChatId: string, messageId: string): string | undefined {
    const failed = this.unfinished.get(`${targetChatId}:${messageId}`);
    return failed && Date.now() - failed.at < REPEATED_MS ? failed.id : undefined;
  }

  /** Resolves once the copy is there. Its user may take it back in the other chat until it is on its way. */
  async forward(message: ChosenMessage, change: Forward, rest: Rest): Promise<void> {
    if (!message.copy) return;
    if (!rest.has(message)) throw new UserError(interruptedText);
    const key = `${change.targetChatId}:${message.id}`;
    this.unfinished.set(key, { id: message.copy.id, at: Date.now() });
    await this.send(message.id, message.copy, change, async () => rest.has(message));
    this.unfinished.delete(key);
  }

  private async send(
    id: string,
    copy: MessageCopy,
    { targetChatId, partnerId }: Forward,
    isWanted: () => Promise<boolean>,
  ): Promise<void> {
    const { chatId } = this.source;
    const { list, chatsApi, protectedChats, legacyHistory } = this.services;
    const wasPlain = !!this.source.plain;
    const isPlainNow = async (one: string) => (await list.cryptoMode(one)) === 'legacy_plain';
    const [isPlain, isTargetPlain] = await Promise.all([chatId, targetChatId].map(isPlainNow));
    if (wasPlain && (legacyHistory.purged || !isPlain)) throw new Error(historyGoneText);
    if (isTargetPlain) {
      if (!isPlain) throw new Error(protectedTargetText);
      // The service must have the corrections that the user sees.
      await this.source.inOrder(id, async () => {});
      await chatsApi.forwardMessage(chatId, id, targetChatId, copy.id);
      return;
    }
    const { senderId, senderName, text, contentFormat = 'plain' } = copy;
    const attribution = { senderId, senderDisplayName: senderName || 'Пользователь' };
    const seen = { textSource: text ?? '', contentFormat };
    if (!isPlain) {
      const details = { partnerId, corrected: text === undefined ? undefined : seen, isWanted };
      await protectedChats.forward(chatId, id, targetChatId, attribution, copy.id, details);
      return;
    }
    if (copy.hasFiles) throw new Error(protectedTargetText);
    const messageData = { forward: { snapshot: seen, attribution } };
    const data = { contentFormat, messageData, partnerId, isWanted };
    await protectedChats.sendCopy(targetChatId, copy.id, seen.textSource, data);
  }
}

export const isForwardable = ({ isDeleted, status, outbox, call }: Message) =>
  !isDeleted &&
  !call &&
  status !== 'sending' &&
  status !== 'error' &&
  (!outbox || outbox.state === 'accepted');
