/*
 * A conversation for tests whose store follows selections, jumps and action errors, while the
 * requests a real one would make are noted in the asked array and resolve at once. A jump takes
 * two steps: jumpTo or jumpToQuote sets the target, and the list is expected to call jumped, which
 * clears it again.
 */
import { createStore } from 'zustand/vanilla';
import { type Conversation, type ConversationState, emptyConversation } from '../conversation/conversation';

/** Selects and jumps by itself, and notes everything else that it is asked to do. */
export function fakeConversation(
  state: Partial<ConversationState> = {},
): Conversation & { asked: unknown[][] } {
  const asked: unknown[][] = [];
  const note =
    <Answer>(name: string, answer: Answer) =>
    async (...input: unknown[]) => {
      asked.push([name, ...input]);
      return answer;
    };
  // Loaded and unprotected unless the test's state, spread last, says otherwise.
  const store = createStore<ConversationState>(() => ({
    ...emptyConversation,
    cryptoMode: 'legacy_plain',
    loaded: true,
    ...state,
  }));
  return {
    asked,
    chatId: 'chat',
    state: store,
    show: () => () => {},
    load: note('load', undefined),
    refresh: note('refresh', undefined),
    loadOlder: note('loadOlder', undefined),
    fillGap: note('fillGap', undefined),
    // Reports success for any id, without looking whether the message is in the state.
    async jumpTo(messageId) {
      store.setState({ jumpTargetMessageId: messageId });
      return true;
    },
    async jumpToQuote({ id }) {
      store.setState({ jumpTargetMessageId: id });
    },
    // Noted as well as carried out, so a test can check the found flag; the message is highlighted
    // even when that is false.
    jumped(messageId, found) {
      asked.push(['jumped', messageId, found]);
      store.setState({ jumpTargetMessageId: null, highlightedMessageId: messageId });
    },
    scrolledToLatest: () => store.setState({ scrollToLatestTarget: null }),
    markRead: note('markRead', undefined),
    toggleSelection(messageId) {
      const { selectedMessageIds: ids } = store.getState();
      const others = ids.filter((id) => id !== messageId);
      // A shorter list means that the id was selected: with [a, b], toggling b leaves [a], and
      // toggling c gives [a, b, c].
      store.setState({ selectedMessageIds: others.length < ids.length ? others : [...ids, messageId] });
    },
    clearSelection: () => store.setState({ selectedMessageIds: [] }),
    toggleReaction: note('toggleReaction', undefined),
    togglePin: note('togglePin', undefined),
    deleteMessages: note('deleteMessages', []),
    forward: note('forward', undefined),
    retrySend: note('retrySend', undefined),
    discardUnsent: note('discardUnsent', undefined),
    showActionError: (title) => store.setState({ actionError: { title } }),
    clearActionError: () => store.setState({ actionError: null }),
  };
}
