/*
 * Builds the set of callbacks through which message rows act on their conversation, the composer,
 * the platform and the page's dialogs. Values that may change between renders are kept in a ref
 * and read when a callback runs, while the lasting objects are dependencies of the memo.
 */
import type { Reaction } from '@nadri/api-client';
import { useMemo, useRef } from 'react';
import { linkedProfilesOf } from '../../content/linked-profiles';
import { useSignedIn } from '../../core/account-context';
import { usePageActions } from '../../core/page-actions';
import { useOpenLink } from '../../core/use-open-link';
import { type KnownPeople, type MessageActions, quoteOf, senderNameOf } from '../../messages/message-view';
import { useChats } from '../chats';
import type { Conversation } from '../conversation/conversation';

interface MessageDialogs {
  chooseReaction(messageId: string): void;
  showReactionAuthors(messageId: string, reaction: Reaction): void;
  askToDelete(messageIds: readonly string[]): void;
}

/** Connects the rows of a conversation with what carries out their wishes. Stays the same, so that rows don't redraw. */
export function useMessageActions(
  conversation: Conversation,
  people: KnownPeople,
  dialogs: MessageDialogs,
): MessageActions {
  const chats = useChats();
  const page = usePageActions();
  const { services, platform } = useSignedIn();
  const openLink = useOpenLink();
  const latest = useRef({ page, people, dialogs });
  // Written at each render, so that a callback made long ago still sees the current people, page
  // and dialogs. Listing these as dependencies would rebuild the callbacks whenever one of them
  // changed.
  latest.current = { page, people, dialogs };

  return useMemo(() => {
    // Looked up at each call, for the chat of this conversation.
    const composer = () => chats.composer({ chatId: conversation.chatId });
    return {
      toggleSelection: (id) => conversation.toggleSelection(id),
      reply: (message) => composer().startReply(message.id, quoteOf(message, latest.current.people)),
      edit: (message) => composer().startEdit(message),
      copy: (text) => platform.copyText(text),
      togglePin: (id) => void conversation.togglePin(id),
      toggleReaction: (id, emoji) => void conversation.toggleReaction(id, emoji),
      // The failure is reported in the conversation forwarded from, not in the target chat.
      forward: (id, chatId) =>
        void conversation
          .forward([id], chatId, (message) => senderNameOf(message, latest.current.people))
          .catch((error) => conversation.showActionError('Не удалось переслать сообщение', error)),
      jumpToQuote: (quote) => void conversation.jumpToQuote(quote),
      retry: (message) => void conversation.retrySend(message),
      openLink,
      // An unknown username does nothing. The page and people are read after the wait, so they are
      // those of that moment. The user's own name opens their profile, since there is nobody to
      // write to.
      async writeTo(username) {
        const profile = await linkedProfilesOf(services.usersApi).load(username);
        if (!profile) return;
        const { openPerson, openProfile } = latest.current.page;
        if (profile.id === latest.current.people.currentUser.id) openProfile(profile.id);
        else
          openPerson({ userId: profile.id, displayName: profile.displayName, avatarUrl: profile.avatarUrl });
      },
      chooseReaction: (id) => latest.current.dialogs.chooseReaction(id),
      showReactionAuthors: (id, reaction) => latest.current.dialogs.showReactionAuthors(id, reaction),
      askToDelete: (ids) => latest.current.dialogs.askToDelete(ids),
      discard: (message) => void conversation.discardUnsent(message),
    };
  }, [chats, conversation, services, platform, openLink]);
}
