import type { CommunityChannel } from '@nadri/api-client';
import { BellOff, Ellipsis, GripVertical, Hash, Volume2 } from 'lucide-react';
import { memo } from 'react';
import { Button } from '../../ui/button';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { UnreadCountBadge } from '../../ui/unread-count-badge';
import { useCommunitiesState } from '../communities-context';
import styles from './channel-row.module.css';
import { VoiceParticipantRow } from './voice-participant-row';

interface ChannelRowProps {
  channel: CommunityChannel;
  menuKey: string;
  isActive: boolean;
  isMuted: boolean;
  /** A finger can move it now. */
  isMovable: boolean;
  /** The one row that the Tab key reaches; the arrow keys lead to the others. */
  tabbable: boolean;
  onOpen: (communityId: string, channelId: string) => void;
}

export const channelRowId = (channelId: string) => `channel-${channelId}`;

export const ChannelRow = memo(function ChannelRow({
  channel,
  menuKey,
  isActive,
  isMuted,
  isMovable,
  tabbable,
  onOpen,
}: ChannelRowProps) {
  const { id, communityId, name, type, unreadCount } = channel;
  const participants = useCommunitiesState(({ voice }) => (type === 'voice' ? voice[id] : undefined));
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
          onClick={() => onOpen(communityId, id)}
        >
          <Icon aria-hidden="true" />
          <bdi>{name}</bdi>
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
      </div>
      {participants && participants.length > 0 && (
        <ul className={styles.participants} aria-label={`Участники канала ${name}`}>
          {participants.map((participant) => (
            <VoiceParticipantRow key={participant.userId} channelId={id} participant={participant} />
          ))}
        </ul>
      )}
    </li>
  );
});
