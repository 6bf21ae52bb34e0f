import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import { useStore } from 'zustand';
import type { Message } from '../../content/message';
import { pageSignals } from '../../core/page-signals';
import { serverNow } from '../../core/server-clock';
import { describeMessagePreview } from '../../messages/describe-message-preview';
import { senderNameOf, useMessageView } from '../../messages/message-view';
import type { Conversation } from '../conversation/conversation';

/** Earlier ones may still be waiting to be read. */
const KEPT_LINES = 20;

/** What others have written up to a time, with all messages of that moment. */
interface Heard {
  until: string;
  ids: ReadonlySet<string>;
}

/**
 * What others write while the chat is open, read aloud by screen readers. The list of messages also changes when it is
 * scrolled. Beside the page, so that nobody finds a message twice.
 */
export function NewMessages({ conversation }: { conversation: Conversation }) {
  const view = useMessageView();
  const messages = useStore(conversation.state, (state) => state.messages);
  const isCaughtUp = useStore(conversation.state, (state) => state.isCaughtUp);
  // Nothing is read aloud then.
  const isHidden = useSyncExternalStore(pageSignals.onReturn, pageSignals.isHidden);
  const [openedAt] = useState(() => new Date(serverNow()).toISOString());
  const heard = useRef<Heard | null>(null);
  const [lines, setLines] = useState<readonly { id: string; text: string }[]>([]);

  useEffect(() => {
    if (!isCaughtUp || isHidden) return;
    const others = messages.filter(({ senderId, call }) => senderId !== view.currentUser.id && !call);
    if (!heard.current) {
      const earlier = others.filter(({ createdAt }) => createdAt <= openedAt);
      // Without any, old ones may still be loaded, which nobody has just written.
      heard.current = earlier.length > 0 ? heardOf(earlier) : { until: openedAt, ids: new Set() };
    }
    const { until, ids } = heard.current;
    const fresh = others.filter(({ id, createdAt }) => createdAt >= until && !ids.has(id));
    if (fresh.length === 0) return;
    heard.current = heardOf(others);
    const added = fresh
      .filter(({ isDeleted }) => !isDeleted)
      .map((message) => {
        const name = senderNameOf(message, view);
        return { id: message.id, text: `${name && `${name}: `}${spoken(message)}` };
      });
    setLines((before) => [...before.slice(-KEPT_LINES), ...added]);
  }, [messages, isCaughtUp, isHidden, openedAt, view]);

  useEffect(() => {
    const deleted = new Set(messages.flatMap(({ id, isDeleted }) => (isDeleted ? id : [])));
    setLines((before) =>
      before.some(({ id }) => deleted.has(id)) ? before.filter(({ id }) => !deleted.has(id)) : before,
    );
  }, [messages]);

  return createPortal(
    <div role="log" aria-live="polite" aria-label="Новые сообщения" className="visually-hidden">
      {lines.map(({ id, text }) => (
        <p key={id}>{text}</p>
      ))}
    </div>,
    document.body,
  );
}

/** A voice note's file has a name that nobody gave it. */
function spoken(message: Message): string {
  const isVoiceNote = !message.text?.trim() && message.attachments?.[0]?.type === 'voice';
  return isVoiceNote ? 'Голосовое сообщение' : describeMessagePreview(message);
}

/** Of messages in their order. */
function heardOf(messages: readonly { id: string; createdAt: string }[]): Heard {
  const until = messages.at(-1)!.createdAt;
  return { until, ids: new Set(messages.filter(({ createdAt }) => createdAt === until).map(({ id }) => id)) };
}
