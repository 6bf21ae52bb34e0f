import type { CommunityChannel } from '@nadri/api-client';
import { BellOff, Ellipsis, GripVertical, Hash, LogIn, MessageSquare, Volume2 } from 'lucide-react';
import { memo } from 'react';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { Tooltip } from '../../ui/tooltip';
import { UnreadCountBadge } from '../../ui/unread-count-badge';
import { useVoicePresence } from '../communities-context';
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
  onOpen: (channel: CommunityChannel) => void;
  onJoin: (channel: CommunityChannel) => void;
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
  onJoin,
}: ChannelRowProps) {
  const { id, name, type, unreadCount } = channel;
  const participants = useVoicePresence(({ people }) => (type === 'voice' ? people[id] : undefined));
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
          onClick={() => onOpen(channel)}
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
        {type === 'voice' && <VoiceButtons channel={channel} onJoin={onJoin} />}
      </div>
      {participants && participants.length > 0 && (
        <ul className={styles.participants} aria-label={`Участники канала ${name}`}>
          {participants.map((participant) => (
            <VoiceParticipantRow key={participant.userId} channel={channel} participant={participant} />
          ))}
        </ul>
      )}
    </li>
  );
});

function VoiceButtons({ channel, onJoin }: Pick<ChannelRowProps, 'channel' | 'onJoin'>) {
  const { openChannel } = usePageActions();
  const { id, communityId, name, effectivePermissions } = channel;
  const mayJoin = effectivePermissions.includes('CONNECT_VOICE');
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
      <Tooltip text={mayJoin ? 'Подключиться к каналу' : 'Нет права подключаться к голосовому каналу'}>
        <Button
          look="icon"
          small
          tabIndex={-1}
          className={styles.join ?? ''}
          aria-label={`Подключиться к каналу ${name}`}
          aria-disabled={!mayJoin || undefined}
          onClick={() => mayJoin && onJoin(channel)}
        >
          <LogIn aria-hidden="true" />
        </Button>
      </Tooltip>
    </>
  );
}
