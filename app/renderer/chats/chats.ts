import { createContext, useContext } from 'react';
import type { Composer, ComposerTarget } from './composer/composer';
import type { Drafts } from './composer/drafts/drafts';
import type { Outbox } from './composer/outbox/outbox';
import type { UnconfirmedMessages } from './composer/unconfirmed-messages';
import type { Conversation } from './conversation/conversation';
import type { ChatList } from './list/chat-list';
import type { ChatMaterials } from './materials/chat-materials';
import type { ReadingPositions } from './reading-positions';

/** The account's chats as screens see them. */
export interface Chats {
  readonly list: ChatList;
  /** The same object for the same chat as long as anybody shows it or it is among those last used. */
  conversation(chatId: string): Conversation;
  composer(target: ComposerTarget): Composer;
  readonly unconfirmed: Pick<UnconfirmedMessages, 'state' | 'forgetLost'>;
  /** Texts on their way out. Those of a chat are among its messages already. */
  readonly outbox: Pick<Outbox, 'state' | 'retry' | 'discard'>;
  readonly drafts: Pick<Drafts, 'state'>;
  /** In a browser only. */
  readonly readingPositions?: Pick<ReadingPositions, 'placeIn'> | undefined;
  /** What was shared in a chat, for one dialog. */
  materials(chatId: string): ChatMaterials;
  /** `onWaiting` is told what it waits for, and null when that is over. */
  leaveGroup(chatId: string, onWaiting?: (text: string | null) => void): Promise<void>;
}

export const ChatsContext = createContext<Chats | null>(null);

export function useChats(): Chats {
  const chats = useContext(ChatsContext);
  if (!chats) throw new Error('This element belongs inside the workspace');
  return chats;
}
