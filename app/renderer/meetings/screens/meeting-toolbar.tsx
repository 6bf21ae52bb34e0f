/*
 * Draws the row of meeting controls and passes presses on to the room, or to the caller for the
 * chat. What the buttons show comes back from the stores: the visit's for microphone, camera,
 * screen, people and hands, the room's for whether it is busy. Each value has its own narrow
 * selector, so the toolbar isn't redrawn for unrelated changes. The buttons go through one helper
 * that settles their label, spoken name and tooltip, and a key handler on the root adds Home and
 * End.
 */
import { Toolbar } from '@base-ui/react/toolbar';
import {
  Hand,
  MessageSquare,
  Mic,
  MicOff,
  PhoneOff,
  ScreenShare,
  SlidersHorizontal,
  UserPlus,
  Users,
  Video,
  VideoOff,
} from 'lucide-react';
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { Tooltip } from '../../ui/tooltip';
import { MEETING_CHAT_ID } from '../chat/meeting-chat';
import type { MeetingVisit } from '../meeting-visit';
import styles from './meeting-toolbar.module.css';
import { useMeetingRoom, useRoomState, useVisitState } from './room-context';

interface MeetingToolbarProps {
  visit: MeetingVisit;
  chatOpen: boolean;
  unreadCount: number;
  /**
   * Owned by the caller, who can reach the chat button through it while the toolbar is mounted.
   */
  chatButton: React.RefObject<HTMLButtonElement | null>;
  onToggleChat: () => void;
}

/**
 * While the room is busy, starting the camera or a screen share is marked as unavailable, but
 * stopping either is not. The mark is aria-disabled, which only announces the state: the click
 * handler still runs and the room receives the call. The real disabled attribute is used just for
 * screen sharing where it can't work at all.
 */
export function MeetingToolbar({
  visit,
  chatOpen,
  unreadCount,
  chatButton,
  onToggleChat,
}: MeetingToolbarProps) {
  const room = useMeetingRoom();
  const busy = useRoomState((state) => state.busy);
  const microphone = useVisitState(visit, (state) => state.microphone);
  const cameraOn = useVisitState(visit, (state) => state.cameraOn);
  const isSharing = useVisitState(visit, (state) => state.screenShareOn);
  // Selects the number and not the list, so a change within a person, such as speaking, doesn't
  // redraw the toolbar.
  const count = useVisitState(visit, ({ people }) => people.length);
  // Relies on the user being the first in people. With another order the button would show and
  // name the state of someone else's hand.
  const handRaised = useVisitState(visit, ({ raisedHands, people }) =>
    raisedHands.has(people[0]?.identity ?? ''),
  );
  // Only 'on' counts as heard. 'muted' offers to switch the microphone on, and any other value
  // offers to try again.
  const isHeard = microphone === 'on';
  const hand = handRaised ? 'Опустить руку' : 'Поднять руку';
  // The spoken name of the chat button. With 3 unread messages it is "Чат: 3 новых", while the
  // visible label is "Чат (3)".
  const chat = unreadCount > 0 ? `Чат: ${unreadCount} новых` : 'Чат';

  return (
    <Toolbar.Root className={styles.toolbar} aria-label="Управление встречей" onKeyDown={goToEnd}>
      <Tool
        icon={isHeard ? <Mic /> : <MicOff />}
        label="Микрофон"
        tip={
          isHeard
            ? 'Выключить микрофон'
            : microphone === 'muted'
              ? 'Включить микрофон'
              : 'Повторить включение микрофона'
        }
        look={isHeard ? undefined : 'warning'}
        aria-pressed={isHeard}
        // A microphone that is there can be muted at any time.
        aria-disabled={(busy && !visit.hasMicrophone) || undefined}
        onClick={() => room.toggleMicrophone()}
      />
      <Tool
        icon={<SlidersHorizontal />}
        label="Устройства"
        name="Устройства звука"
        onClick={() => room.showPanel('audio')}
      />
      <Tool
        icon={cameraOn ? <Video /> : <VideoOff />}
        label={cameraOn ? 'Камера вкл.' : 'Камера выкл.'}
        name="Камера"
        tip={cameraOn ? 'Выключить камеру' : 'Включить камеру'}
        aria-pressed={cameraOn}
        aria-disabled={(busy && !cameraOn) || undefined}
        onClick={() => room.toggleCamera()}
      />
      <Tool
        icon={<ScreenShare />}
        label={isSharing ? 'Остановить показ' : 'Экран'}
        name="Показ экрана"
        tip={
          !room.canShareScreen
            ? 'Показ экрана недоступен в этом браузере'
            : isSharing
              ? 'Остановить показ экрана'
              : 'Показать экран'
        }
        aria-pressed={isSharing}
        aria-disabled={(busy && !isSharing) || undefined}
        disabled={!room.canShareScreen}
        onClick={() => room.toggleScreenShare()}
      />
      <Tool
        icon={<Hand />}
        label={hand}
        aria-pressed={handRaised}
        aria-disabled={busy || undefined}
        onClick={room.toggleHand}
      />
      <Toolbar.Separator className={styles.separator} />
      <Tool
        icon={<UserPlus />}
        label="Пригласить"
        name="Пригласить людей"
        onClick={() => room.showPanel('invite')}
      />
      <Tool
        icon={<Users />}
        label={`Люди ${count}`}
        name={`Участники: ${count}`}
        tip="Участники"
        onClick={() => room.showPanel('people')}
      />
      <Tool
        ref={chatButton}
        icon={<MessageSquare />}
        label={unreadCount > 0 ? `Чат (${unreadCount})` : 'Чат'}
        name={chat}
        tip="Чат встречи"
        aria-expanded={chatOpen}
        aria-controls={MEETING_CHAT_ID}
        data-unread={unreadCount > 0 || undefined}
        onClick={onToggleChat}
      />
      <Tool
        icon={<PhoneOff />}
        label="Выйти"
        name="Выйти из встречи"
        look="danger"
        onClick={() => room.leave()}
      />
    </Toolbar.Root>
  );
}

/** The arrow keys are the kit's. */
function goToEnd(event: KeyboardEvent<HTMLElement>): void {
  // Other keys pass through untouched, so the toolbar's own arrow handling still gets them.
  if (event.key !== 'Home' && event.key !== 'End') return;
  event.preventDefault();
  // Disabled buttons can't take the focus and would swallow the jump, so they are left out. Those
  // with only aria-disabled stay in and can be reached.
  const tools = [...event.currentTarget.querySelectorAll<HTMLElement>('button:not(:disabled)')];
  // The list is in document order, so index 0 is the first button and -1 the last.
  tools.at(event.key === 'Home' ? 0 : -1)?.focus();
}

/**
 * className is left out because the remaining props are spread after the helper's own class and
 * would replace it.
 */
interface ToolProps extends Omit<ComponentProps<typeof Toolbar.Button>, 'className'> {
  icon: ReactNode;
  /** Not shown where there is little room. */
  label: string;
  /** For screen readers, where the label doesn't say enough. */
  name?: string;
  tip?: string;
  look?: 'warning' | 'danger' | undefined;
}

/**
 * The defaults build on each other: the name falls back to the label, and the tooltip to the name.
 * The hand button gives only a label, which serves as all three; the devices button gives a label
 * and a name, and its tooltip repeats the name. A ref arrives among the remaining props and
 * reaches the button with the spread.
 */
function Tool({ icon, label, name = label, tip = name, look, ...button }: ToolProps) {
  return (
    <Tooltip text={tip}>
      <Toolbar.Button
        focusableWhenDisabled={false}
        aria-label={name}
        className={styles.tool}
        data-look={look}
        {...button}
      >
        {icon}
        <span>{label}</span>
      </Toolbar.Button>
    </Tooltip>
  );
}
