/*
 * Lays out a running meeting: connection, participants, chat and toolbar. What concerns the call
 * comes from the visit's store, while the open chat and its unread count are kept here, since chat
 * and toolbar share them. The chat reports unread messages upwards and the toolbar receives the
 * number; either of them can close the chat. If the chat reports revoked access, the room is left.
 */
import { Info } from 'lucide-react';
import { useRef, useState } from 'react';
import { AreaBoundary } from '../../ui/area-boundary';
import { Button } from '../../ui/button';
import { Tooltip } from '../../ui/tooltip';
import { MeetingChat } from '../chat/meeting-chat';
import type { MeetingVisit } from '../meeting-visit';
import { MeetingStage } from './meeting-stage';
import { MeetingToolbar } from './meeting-toolbar';
import { useMeetingRoom, useVisitState } from './room-context';
import styles from './screens.module.css';

export function MeetingScreen({ visit, link }: { visit: MeetingVisit; link: string }) {
  const room = useMeetingRoom();
  const count = useVisitState(visit, ({ people }) => people.length);
  const isReconnecting = useVisitState(visit, (state) => state.isReconnecting);
  // Joined to a string inside the selector: equal names then compare as equal, which an array made
  // anew on each run would not. The order is that of the people, not of the raised hands, and an
  // empty string draws no line.
  const askingToSpeak = useVisitState(visit, ({ people, raisedHands }) =>
    people
      .filter(({ identity }) => raisedHands.has(identity))
      .map(({ name }) => name)
      .join(', '),
  );
  // The chat is rendered while closed too and only told so through visible, so it can go on
  // reporting unread messages.
  const [chatOpen, setChatOpen] = useState(false);
  const [unreadCount, setUnreadCount] = useState(0);
  // Passed to the toolbar for its chat button, so that closing the chat from inside can return the
  // focus there instead of losing it with the hidden chat.
  const chatButton = useRef<HTMLButtonElement>(null);
  // React would write false out as the text "false", and a style for the bare attribute would
  // still match. Undefined leaves the attribute out.
  return (
    <div className={styles.meeting} data-chat={chatOpen || undefined}>
      <header className={styles.header}>
        <div>
          <h2>Участники встречи</h2>
          <p className={styles.connection} data-interrupted={isReconnecting || undefined}>
            {isReconnecting ? 'Восстанавливаем соединение…' : `${count} в разговоре`}
          </p>
        </div>
        <Tooltip text="Сведения о встрече">
          <Button look="icon" aria-label="Сведения о встрече" onClick={() => room.showPanel('info')}>
            <Info size={18} aria-hidden="true" />
          </Button>
        </Tooltip>
      </header>
      <div className={styles.body}>
        <div className={styles.people}>
          <AreaBoundary>
            <MeetingStage visit={visit} />
          </AreaBoundary>
          {/* With many people, their tiles may be out of sight. */}
          {askingToSpeak && <p className={styles.waiting}>Просят слово: {askingToSpeak}</p>}
          {count === 1 && (
            <p className={styles.waiting}>Пока здесь только вы. Остальные появятся, когда подключатся.</p>
          )}
        </div>
        <AreaBoundary>
          <MeetingChat
            link={link}
            leaveToken={visit.leaveToken}
            visible={chatOpen}
            onClose={() => {
              setChatOpen(false);
              chatButton.current?.focus();
            }}
            onUnread={setUnreadCount}
            onRevoked={() => room.leave('Доступ к встрече завершён')}
          />
        </AreaBoundary>
      </div>
      <MeetingToolbar
        visit={visit}
        chatOpen={chatOpen}
        unreadCount={unreadCount}
        chatButton={chatButton}
        onToggleChat={() => setChatOpen(!chatOpen)}
      />
    </div>
  );
}
