/*
 * Draws one channel of the list as a row with an open button, a menu button and, for a voice
 * channel, buttons for the chat and the call, with the people in the call listed below. Opening
 * and joining by the row itself go up through the callbacks, while the voice buttons call the page
 * actions and voice controls directly. The voice parts are components of their own that read call
 * state from hooks, so a change there can redraw them without redrawing the row.
 */
import type { CommunityChannel } from '@nadri/api-client';
import { BellOff, Ellipsis, GripVertical, Hash, LogIn, LogOut, MessageSquare, Volume2 } from 'lucide-react';
import { memo } from 'react';
import { useSignedIn } from '../../core/account-context';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { isOpenedToWrite } from '../../ui/is-opened-to-write';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { Tooltip } from '../../ui/tooltip';
import { UnreadCountBadge } from '../../ui/unread-count-badge';
import { useVoicePresence } from '../communities-context';
import { useJoinButton, useVoiceControls, useVoicePlace } from '../voice-controls';
import styles from './channel-row.module.css';
import { JoiningRow, VoiceParticipantRow } from './voice-participant-row';

interface ChannelRowProps {
  channel: CommunityChannel;
  /** Shown where the list doesn't say it. */
  category?: string | null;
  menuKey: string;
  isActive: boolean;
  isMuted: boolean;
  /** A finger can move it now. */
  isMovable: boolean;
  /** The one row that the Tab key reaches; the arrow keys lead to the others. */
  tabbable: boolean;
  /**
   * Takes the channel as an argument, so the list can pass one and the same function to all its
   * rows.
   */
  onOpen: (channel: CommunityChannel) => void;
  onJoin: (channel: CommunityChannel) => void;
}

/**
 * Gives the open button an id that other code can compute from the channel alone: "news" becomes
 * "channel-news".
 */
export const channelRowId = (channelId: string) => `channel-${channelId}`;

/**
 * memo compares the props shallowly, so a callback or channel object made anew on each render of
 * the parent would cancel its effect.
 */
export const ChannelRow = memo(function ChannelRow({
  channel,
  category,
  menuKey,
  isActive,
  isMuted,
  isMovable,
  tabbable,
  onOpen,
  onJoin,
}: ChannelRowProps) {
  const { focusTextField } = usePageActions();
  const { id, name, type, unreadCount } = channel;
  // The grip comes first: while a row can be moved it replaces the voice or text icon.
  const Icon = isMovable ? GripVertical : type === 'voice' ? Volume2 : Hash;
  return (
    <li>
      <div
        className={styles.row}
        data-menu-key={menuKey}
        data-channel-id={id}
        data-active={isActive || undefined}
      >
        <button
          type="button"
          id={channelRowId(id)}
          data-stop={id}
          data-unread={unreadCount > 0 || undefined}
          aria-current={isActive ? 'page' : undefined}
          tabIndex={tabbable ? 0 : -1}
          onClick={(event) => {
            // A double click fires this handler twice before onDoubleClick, so onOpen has to bear
            // being repeated for the same channel. Focus moves after opening and for text channels
            // only.
            onOpen(channel);
            if (type === 'text' && isOpenedToWrite(event)) focusTextField();
          }}
          onDoubleClick={() => onJoin(channel)}
        >
          <Icon aria-hidden="true" />
          <span className={styles.name}>
            <bdi>{name}</bdi>
            {category && <small>{category}</small>}
          </span>
          {type === 'voice' && <ConnectedMark channel={channel} />}
          {isMuted && <BellOff className={styles.muted} role="img" aria-label="Уведомления отключены" />}
          <UnreadCountBadge count={unreadCount} muted={isMuted} />
        </button>
        <Button
          look="icon"
          small
          tabIndex={-1}
          className={styles.more ?? ''}
          aria-label={`Действия канала ${name}`}
          onClick={(event) => openContextMenuFrom(event, event.currentTarget)}
        >
          <Ellipsis aria-hidden="true" />
        </Button>
        {type === 'voice' && <VoiceButtons channel={channel} />}
      </div>
      {type === 'voice' && <VoiceParticipants channel={channel} />}
    </li>
  );
});

/** For screen readers; others see it by the buttons. */
function ConnectedMark({ channel }: { channel: CommunityChannel }) {
  return useJoinButton(channel).isConnected && <span role="img" aria-label="Подключено" />;
}

/**
 * Returns nothing for an empty call, which keeps an empty labelled list away from screen readers.
 */
function VoiceParticipants({ channel }: { channel: CommunityChannel }) {
  const { id, name } = channel;
  const { user } = useSignedIn();
  // The fallback stands outside the selector, so the selector returns the stored value itself and
  // not a new array on each call.
  const participants = useVoicePresence(({ people }) => people[id]) ?? [];
  const isJoining = useVoicePlace(
    ({ status, desired }) => status === 'connecting' && desired.kind === 'joined' && desired.channelId === id,
  );
  // Fills the gap between pressing join and appearing in the presence list. With Ivan in the call
  // and Anna connecting, a joining row stands above Ivan; once Anna's id is among the participants
  // it goes, so she isn't shown twice.
  const isExpected = isJoining && !participants.some(({ userId }) => userId === user.id);
  if (participants.length === 0 && !isExpected) return null;
  return (
    <ul className={styles.participants} aria-label={`Участники канала ${name}`}>
      {isExpected && <JoiningRow channelId={id} />}
      {participants.map((participant) => (
        <VoiceParticipantRow key={participant.userId} channel={channel} participant={participant} />
      ))}
    </ul>
  );
}

function VoiceButtons({ channel }: { channel: CommunityChannel }) {
  const { openChannel, joinVoice } = usePageActions();
  const { leave } = useVoiceControls();
  const { id, communityId, name } = channel;
  const { isConnected, isDisabled, label, tooltip } = useJoinButton(channel);
  return (
    <>
      <Tooltip text="Открыть чат">
        <Button
          look="icon"
          small
          tabIndex={-1}
          aria-label={`Открыть чат канала ${name}`}
          onClick={() => openChannel(communityId, id)}
        >
          <MessageSquare aria-hidden="true" />
        </Button>
      </Tooltip>
      <Tooltip text={tooltip}>
        <Button
          look="icon"
          small
          tabIndex={-1}
          className={styles.join ?? ''}
          data-purpose={isConnected ? 'leave' : 'join'}
          aria-label={`${label} ${name}`}
          aria-disabled={isDisabled || undefined}
          aria-description={isDisabled ? tooltip : undefined}
          onClick={() => {
            // aria-disabled leaves the button clickable and only announces its state, so the
            // handler itself has to stop here.
            if (isDisabled) return;
            // leave takes no channel: it ends the current call, which is this channel's when
            // isConnected is true.
            if (isConnected) leave();
            else joinVoice(communityId, id);
          }}
        >
          {isConnected ? <LogOut aria-hidden="true" /> : <LogIn aria-hidden="true" />}
        </Button>
      </Tooltip>
    </>
  );
}
