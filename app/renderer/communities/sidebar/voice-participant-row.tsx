import type { CommunityChannel } from '@nadri/api-client';
import { HeadphoneOff, MicOff, RefreshCw, ScreenShare } from 'lucide-react';
import type { VoiceParticipant } from '../../core/realtime-events';
import { absoluteApiUrl } from '../../core/service-url';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { RoleTag } from '../../ui/tag';
import { UserAvatar } from '../../ui/user-avatar';
import { useMayModerateVoice } from '../members/use-may-moderate-voice';
import styles from './channel-row.module.css';

interface VoiceParticipantRowProps {
  channel: CommunityChannel;
  participant: VoiceParticipant;
}

/** Somebody in a voice channel. */
export function VoiceParticipantRow({ channel, participant }: VoiceParticipantRowProps) {
  const { userId, displayName, avatarUrl, roleName, roleColor } = participant;
  const { id: channelId, effectivePermissions } = channel;
  const isMovable = useMayModerateVoice(userId) && effectivePermissions.includes('MOVE_MEMBERS');
  const { muted, deafened, serverMuted, reconnecting, screenShareActive } = participant;
  return (
    <li data-menu-key={`person:${channelId}:${userId}`}>
      <button
        type="button"
        data-stop={`${channelId}:${userId}`}
        tabIndex={-1}
        className={styles.person}
        data-silent={muted || deafened || serverMuted || undefined}
        title={displayName}
        data-movable-person={isMovable ? userId : undefined}
        aria-haspopup="menu"
        onClick={(event) => openContextMenuFrom(event, event.currentTarget)}
      >
        <UserAvatar userId={userId} avatarUrl={absoluteApiUrl(avatarUrl) ?? null} label="" size="sm" />
        <span className={styles.name}>
          <bdi>{displayName}</bdi>
          {roleName && roleColor && <RoleTag color={roleColor}>{roleName}</RoleTag>}
        </span>
        {reconnecting && <RefreshCw role="img" aria-label="Переподключение" />}
        {deafened && <HeadphoneOff role="img" aria-label="Звук выключен" />}
        {serverMuted && <MicOff role="img" aria-label="Микрофон выключен модератором" />}
        {muted && !deafened && !serverMuted && <MicOff role="img" aria-label="Микрофон выключен" />}
        {screenShareActive && <ScreenShare role="img" aria-label="Ведёт трансляцию" />}
      </button>
    </li>
  );
}
