/*
 * Shows the messages queued for a person before a chat with them exists, using the same rows, menu
 * and scroller as a real conversation. The outbox is the only source: its items become messages,
 * and a MessageView made here stands in for the one a conversation would provide. Once no matching
 * item is left, the children are drawn instead.
 */
import { type ReactNode, useMemo } from 'react';
import { useStore } from 'zustand';
import { messageKey } from '../../content/message';
import { useSignedIn } from '../../core/account-context';
import type { PersonReference } from '../../core/page-actions';
import { useOpenLink } from '../../core/use-open-link';
import { MessageScroller } from '../../messages/list/message-scroller';
import { MessageMenu } from '../../messages/message-menu';
import { type MessageActions, type MessageView, MessageViewContext } from '../../messages/message-view';
import { MessageRow } from '../../messages/row/message-row';
import { useChats } from '../chats';
import { mergeOutboxIntoMessages } from '../composer/outbox/merge-outbox';
import { ScrollToLatest } from '../conversation/scroll-to-latest';

const nothing = () => {};

/** What is on its way to somebody there is no chat with yet; without any, its children. */
export function FirstMessages({ person, children }: { person: PersonReference; children: ReactNode }) {
  const { outbox } = useChats();
  const { user, services, platform } = useSignedIn();
  const openLink = useOpenLink();
  const items = useStore(outbox.state, (state) => state.items);
  const messages = useMemo(() => {
    // An item leaves this list as soon as it has a chat id, even if it hasn't been sent.
    const first = items.filter(({ chatId, targetUserId }) => !chatId && targetUserId === person.userId);
    // Merged into an empty history, so each row comes from the outbox.
    return mergeOutboxIntoMessages([], first, user.id);
  }, [items, person.userId, user.id]);

  const view = useMemo((): MessageView => {
    // Before the chat exists, little can be done to its messages.
    const actions: MessageActions = {
      toggleSelection: nothing,
      reply: nothing,
      edit: nothing,
      togglePin: nothing,
      toggleReaction: nothing,
      chooseReaction: nothing,
      showReactionAuthors: nothing,
      forward: nothing,
      askToDelete: nothing,
      // Works on the outbox item the message carries and does nothing without one. A failed
      // removal is only logged, and the user sees no notice of it.
      discard: ({ outbox: item }) => {
        if (!item) return;
        outbox
          .discard(undefined, item.id)
          .catch((error) => console.warn('[chats] a first message was not deleted', error));
      },
      jumpToQuote: nothing,
      // Does nothing like its neighbours, but still returns a promise for callers that wait.
      writeTo: async () => {},
      copy: (text) => platform.copyText(text),
      openLink,
      // The result is dropped; a message without an outbox item is passed over.
      retry: ({ outbox: item }) => void (item && outbox.retry(item.id)),
    };
    // With sending, pinning and moderating all off, the view offers little beyond copying, links,
    // discarding and retrying.
    return {
      currentUser: { id: user.id, displayName: user.displayName ?? '', avatarUrl: user.avatarUrl ?? null },
      partnerName: person.displayName,
      isProtected: true,
      canSend: false,
      canPin: false,
      canModerate: false,
      displayNames: new Map(),
      // Gives the author back as it came, since no profiles are gathered here.
      currentProfile: (author) => author,
      profiles: services.usersApi,
      actions,
    };
  }, [user, person.displayName, services, platform, outbox, openLink]);

  // Must come before the scroller: the target below takes the last message and relies on there
  // being one.
  if (messages.length === 0) return children;
  return (
    <MessageViewContext value={view}>
      <MessageMenu
        findMessage={(id) => messages.find((message) => message.id === id)}
        isSelected={() => false}
        isPinned={() => false}
        pinBusyMessageId={null}
        quickReactions={() => []}
        forwardTargets={() => []}
      >
        <MessageScroller
          items={messages}
          keyOf={messageKey}
          idOf={({ id }) => id}
          renderItem={(message, index) => <MessageRow message={message} isNext={index > 0} />}
        >
          <ScrollToLatest targetId={messageKey(messages.at(-1)!)} onScrolled={nothing} />
        </MessageScroller>
      </MessageMenu>
    </MessageViewContext>
  );
}
