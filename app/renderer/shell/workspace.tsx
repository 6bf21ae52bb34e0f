/*
 * Draws the window of a signed-in account: a side column with the chats and the account, and a
 * pane with notices. `Workspace` hands the account's chats client to `useChatList`, which fetches
 * the list, fetches it again on realtime events and joins the listed chats. `ChatEntries` turns
 * the resulting state into a spinner, a failure with a retry button, or rows. `useConnected`
 * follows the same shared `realtimeClient` on its own, so the connection mark does not depend on
 * the list. Account actions go straight to the shared `session`, and their progress is read from
 * `view`.
 */
import type { Chat, ChatsClient, User } from '@nadri/api-client';
import { LogOut, MessageSquare, RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { realtimeClient } from '../core/page-services';
import { userErrorMessage } from '../core/user-error-message';
import { Button } from '../ui/button';
import { Notice } from '../ui/notice';
import { Spinner } from '../ui/spinner';
import { UnreadCountBadge } from '../ui/unread-count-badge';
import type { Account } from './open-account';
import { session } from './session';
import type { SessionView } from './session-controller';
import styles from './workspace.module.css';

/**
 * Chats exist only in `ready` and a message only in `failed`, so a reader has to check `state`
 * first.
 */
type ChatList =
  { state: 'loading' } | { state: 'failed'; message: string } | { state: 'ready'; chats: Chat[] };

function useChatList(chatsApi: ChatsClient): { list: ChatList; refresh: () => void } {
  const [list, setList] = useState<ChatList>({ state: 'loading' });
  // A failed fetch replaces `loading` or an earlier failure, but not a list on screen: with 12
  // chats shown, a failing refetch leaves those 12 and no message. A retry does not return to
  // `loading`, so the failure notice stays until an answer comes. The function changes only with
  // `chatsApi`, which keeps the subscriptions below from being renewed on each render.
  const refresh = useCallback(() => {
    chatsApi.getChats().then(
      ({ chats }) => setList({ state: 'ready', chats }),
      (error) =>
        setList((shown) =>
          shown.state === 'ready' ? shown : { state: 'failed', message: userErrorMessage(error) },
        ),
    );
  }, [chatsApi]);
  // Loads once at the start, then after each of the four events. `realtime:ready` is among them
  // because events sent during an outage may not have arrived, and a full fetch makes up for that.
  useEffect(() => {
    refresh();
    const events = ['message:new', 'chat:updated', 'chat:removed', 'realtime:ready'] as const;
    for (const event of events) realtimeClient.on(event, refresh);
    // `off` needs the very function that was given to `on`; the effect depends on `refresh`, so
    // this closure still holds the right one.
    return () => {
      for (const event of events) realtimeClient.off(event, refresh);
    };
  }, [refresh]);
  // Runs for each new list object, so a successful refetch asks to join all its chats again, not
  // just the added ones. A failed refetch returns the same object and joins nothing. One refused
  // join is logged and stops neither the others nor the display.
  useEffect(() => {
    if (list.state !== 'ready') return;
    for (const { id } of list.chats) {
      realtimeClient
        .joinChat(id)
        .catch((error) => console.warn(`[realtime] failed to join chat ${id}`, error));
    }
  }, [list]);
  return { list, refresh };
}

function useConnected(): boolean {
  const [connected, setConnected] = useState(realtimeClient.connected);
  useEffect(() => {
    // Reads the client's own flag and not the event's name, so the state cannot drift from the
    // client whatever the order of events.
    const update = () => setConnected(realtimeClient.connected);
    realtimeClient.on('realtime:ready', update);
    realtimeClient.on('disconnect', update);
    // Catches a change that happened between the first render and the subscription, for which no
    // event would come any more.
    update();
    return () => {
      realtimeClient.off('realtime:ready', update);
      realtimeClient.off('disconnect', update);
    };
  }, []);
  return connected;
}

interface WorkspaceProps {
  view: SessionView;
  user: User;
  account: Account;
}

/**
 * The name falls back with `||`, so an empty `displayName` is passed over as well as a missing
 * one, down to the email. While disconnected, the small line shows the connecting text in place of
 * the email. The verification block stays as long as `emailVerifiedAt` is unset.
 */
export function Workspace({ view, user, account }: WorkspaceProps) {
  const { list, refresh } = useChatList(account.services.chatsApi);
  const connected = useConnected();
  return (
    <div className={styles.workspace}>
      <nav className={styles.side} aria-label="Чаты">
        <ChatEntries list={list} onRetry={refresh} />
        <footer className={styles.account}>
          <Avatar title={user.displayName || user.name || user.email} online={connected} />
          <div className={styles.who}>
            <strong>{user.displayName || user.name || user.email}</strong>
            <small>{connected ? user.email : 'Подключение…'}</small>
          </div>
          <Button look="icon" aria-label="Выйти" title="Выйти" onClick={() => session.logout()}>
            <LogOut size={18} aria-hidden="true" />
          </Button>
        </footer>
      </nav>
      <main className={styles.pane}>
        {view.connectionNotice && <Notice title="Соединение нестабильно">{view.connectionNotice}</Notice>}
        {!user.emailVerifiedAt && (
          <div className={styles.verification}>
            <Button
              busy={view.verificationEmailSending}
              disabled={view.verificationEmailSending}
              onClick={session.handleResendVerificationEmail}
            >
              Отправить письмо повторно
            </Button>
            <output>{view.verificationEmailNotice}</output>
          </div>
        )}
        <div className={styles.empty}>
          <MessageSquare size={40} aria-hidden="true" />
        </div>
      </main>
    </div>
  );
}

function ChatEntries({ list, onRetry }: { list: ChatList; onRetry: () => void }) {
  if (list.state === 'loading') {
    return (
      <output className={styles.centre} aria-label="Загрузка чатов">
        <Spinner />
      </output>
    );
  }
  if (list.state === 'failed') {
    return (
      <div className={styles.entries}>
        <Notice
          title="Не удалось загрузить чаты"
          action={
            <Button look="icon" aria-label="Повторить" title="Повторить" onClick={onRetry}>
              <RefreshCw size={17} aria-hidden="true" />
            </Button>
          }
        >
          {list.message}
        </Notice>
      </div>
    );
  }
  // The two checks above leave only `ready`, so `chats` can be read here. An empty list gets its
  // own text, to tell it from one that is still loading.
  if (list.chats.length === 0) return <p className={styles.centre}>Чатов пока нет</p>;
  return (
    <ul className={styles.entries}>
      {list.chats.map((chat) => (
        <li key={chat.id} className={styles.entry}>
          <Avatar title={chat.title} />
          <div className={styles.who}>
            <strong>{chat.title}</strong>
            <small>{chat.lastMessagePreview}</small>
          </div>
          <UnreadCountBadge count={chat.unreadCount ?? 0} />
        </li>
      ))}
    </ul>
  );
}

/**
 * Spreading the title splits it by code points, so a leading emoji is not cut into half a
 * surrogate pair; an empty title draws no letter. `online || undefined` removes the attribute when
 * false, where React would otherwise write `data-online="false"`, which a plain attribute selector
 * still matches.
 */
function Avatar({ title, online }: { title: string; online?: boolean }) {
  return (
    <span className={styles.avatar} data-online={online || undefined} aria-hidden="true">
      {[...title][0]?.toUpperCase()}
    </span>
  );
}
