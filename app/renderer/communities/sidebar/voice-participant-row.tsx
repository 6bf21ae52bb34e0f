/*
 * Draws people under a voice channel: those the service lists, and the user's own row while
 * joining. What a row shows is put together from the participant the service reported, the local
 * voice connection and the members of the open channel. For the user's own row the local
 * connection wins once it exists. Sound levels change too often for React, so they go past it,
 * straight to the element's style and attributes.
 */
import type { CommunityChannel } from '@nadri/api-client';
import { HeadphoneOff, MicOff, RefreshCw, ScreenShare, VolumeX } from 'lucide-react';
import { type RefObject, useEffect, useRef } from 'react';
import { useSignedIn } from '../../core/account-context';
import type { VoiceParticipant } from '../../core/realtime-events';
import { absoluteApiUrl } from '../../core/service-url';
import { Button } from '../../ui/button';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { Spinner } from '../../ui/spinner';
import { RoleTag } from '../../ui/tag';
import { Tooltip } from '../../ui/tooltip';
import { UserAvatar } from '../../ui/user-avatar';
import { openChannelOf } from '../communities';
import { useCommunitiesState } from '../communities-context';
import { highestRole, memberAvatarUrl, shownMemberName } from '../members/members';
import { useMayModerateVoice } from '../members/use-may-moderate-voice';
import {
  useParticipantAudio,
  useVoiceControls,
  useVoicePlace,
  type VoiceLevels,
  type VoicePlaceState,
} from '../voice-controls';
import styles from './channel-row.module.css';

interface VoiceParticipantRowProps {
  channel: CommunityChannel;
  participant: VoiceParticipant;
}

/** Somebody in a voice channel. */
export function VoiceParticipantRow({ channel, participant }: VoiceParticipantRowProps) {
  const { userId, displayName, avatarUrl } = participant;
  const { id: channelId, effectivePermissions } = channel;
  const { user } = useSignedIn();
  const { watch } = useVoiceControls();
  const role = useShownRole(participant);
  const isSelf = userId === user.id;
  // Takes both a say over this person and the permission in this channel. The hook stands first in
  // the condition so that it runs on every render; behind the && it could be skipped, which React
  // forbids. The same goes for isMutedHere below.
  const isMovable = useMayModerateVoice(userId) && effectivePermissions.includes('MOVE_MEMBERS');
  // The icons overlap on purpose: the plain muted one gives way to deafened and serverMuted.
  // Somebody muted and deafened gets only the headphones, while deafened and muted by a moderator
  // gives both icons.
  const { muted, deafened, serverMuted, isReconnecting, isUnheard } = useMicrophone(participant, isSelf);
  const isMutedHere = useParticipantAudio(userId).muted && !isSelf;
  // Only the row in the channel being joined spins, since the user may still be listed in another
  // one.
  const isJoining = useVoicePlace(
    ({ status, desired }) =>
      isSelf && status === 'connecting' && desired.kind === 'joined' && desired.channelId === channelId,
  );
  const row = useRef<HTMLLIElement>(null);
  useShownLevel(row, userId);
  return (
    <li
      ref={row}
      className={styles.person}
      data-menu-key={`person:${channelId}:${userId}`}
      data-silent={isUnheard || undefined}
    >
      <button
        type="button"
        data-stop={`${channelId}:${userId}`}
        tabIndex={-1}
        title={displayName}
        data-movable-person={isMovable ? userId : undefined}
        aria-haspopup="menu"
        onClick={(event) => openContextMenuFrom(event, event.currentTarget)}
      >
        <UserAvatar userId={userId} avatarUrl={absoluteApiUrl(avatarUrl) ?? null} label="" size="sm" />
        <span className={styles.name}>
          <bdi>{displayName}</bdi>
          {role?.color && <RoleTag color={role.color}>{role.name}</RoleTag>}
        </span>
        {isJoining && <JoiningSpinner />}
        {isReconnecting && <RefreshCw role="img" aria-label="Переподключение" />}
        {isMutedHere && <VolumeX role="img" aria-label="Звук участника выключен для вас" />}
        {deafened && <HeadphoneOff role="img" aria-label="Звук выключен" />}
        {serverMuted && <MicOff role="img" aria-label="Микрофон выключен модератором" />}
        {muted && !deafened && !serverMuted && <MicOff role="img" aria-label="Микрофон выключен" />}
        {participant.screenShareActive && isSelf && (
          <ScreenShare role="img" aria-label="Вы ведёте трансляцию" />
        )}
      </button>
      {participant.screenShareActive && !isSelf && (
        <Tooltip text="Смотреть трансляцию">
          <Button
            look="icon"
            small
            aria-label={`Смотреть трансляцию: ${displayName}`}
            onClick={() => watch(channel, userId)}
          >
            <ScreenShare aria-hidden="true" />
          </Button>
        </Tooltip>
      )}
    </li>
  );
}

/** The service names one role; where that has no colour, the next one that has is shown. */
function useShownRole({ userId, roleName, roleColor }: VoiceParticipant) {
  // Looks through the members of the open channel, which need not be the voice channel of this
  // row. If they are not loaded or the person is not among them, no roles are left to choose from.
  const coloured = useCommunitiesState((state) => {
    const members = state.channelMembers[openChannelOf(state)?.id ?? ''];
    const roles = members?.find((member) => member.userId === userId)?.roles ?? [];
    // Colourless roles are removed before the highest is picked. With positions 2 without a colour
    // and 1 with one, the role at 1 is shown.
    return highestRole({ roles: roles.filter(({ color }) => color) });
  });
  // The service's role counts only with both name and colour; a name alone falls back to the
  // member's roles.
  return roleName && roleColor ? { name: roleName, color: roleColor } : coloured;
}

/** The user's own state is known here before the service reports it. */
function useMicrophone(participant: VoiceParticipant, isOwn: boolean) {
  // Without a connection there is no state of one's own to read, so even the user's row then shows
  // what the service reported.
  const stateOf = (own: VoicePlaceState) => (isOwn && own.connection ? own : participant);
  const muted = useVoicePlace((own) => stateOf(own).muted);
  const deafened = useVoicePlace((own) => stateOf(own).deafened);
  const serverMuted = useVoicePlace((own) => stateOf(own).serverMuted);
  const isReconnecting = useVoicePlace(({ status }) => isOwn && status === 'reconnecting');
  // Connected but not transmitting yet: the row looks silent through isUnheard, though no
  // microphone icon appears.
  const isWaiting = useVoicePlace(({ connection, transmitting }) => isOwn && !!connection && !transmitting);
  return {
    muted,
    deafened,
    serverMuted,
    isReconnecting: participant.reconnecting || isReconnecting,
    isUnheard: muted || deafened || serverMuted || isWaiting,
  };
}

/** Writes how loudly somebody speaks into the row itself, so that nothing is drawn again for it. */
function useShownLevel(row: RefObject<HTMLElement | null>, userId: string): void {
  const { levels } = useVoiceControls();
  useEffect(() => {
    // No tint is ever empty, so the first call always writes. That matters when the effect runs
    // again for another userId and the element still carries the former level.
    let shown = '';
    const show = ({ speakingUserIds, audioLevels }: VoiceLevels) => {
      const isSpeaking = speakingUserIds.includes(userId);
      // Somebody reported as speaking gets at least 0.18, so the row is tinted even when no level
      // has come: 24 + 0.18 * 40 = 31.2, which gives 31%. A level of 1 gives 64%, and silence
      // drops to 0% instead of 24%.
      const level = Math.max(audioLevels[userId] ?? 0, isSpeaking ? 0.18 : 0);
      const tint = level > 0 ? `${Math.round(24 + level * 40)}%` : '0%';
      // Levels that round to the same percentage don't touch the style again.
      if (tint !== shown) row.current?.style.setProperty('--level', tint);
      shown = tint;
      row.current?.toggleAttribute('data-speaking', isSpeaking);
    };
    // A subscription reports only later changes, so the present level is shown by hand first. The
    // returned unsubscribe function is the effect's cleanup.
    show(levels.getState());
    return levels.subscribe(show);
  }, [row, levels, userId]);
}

function JoiningSpinner() {
  return (
    <span role="img" aria-label="Подключение к голосовому каналу">
      <Spinner />
    </span>
  );
}

/** The user's own row until the service lists them. */
export function JoiningRow({ channelId }: { channelId: string }) {
  const { user } = useSignedIn();
  // Undefined until the members of this channel are loaded or if the user is not among them; the
  // name and avatar then come from the account.
  const member = useCommunitiesState(({ channelMembers }) =>
    channelMembers[channelId]?.find(({ userId }) => userId === user.id),
  );
  return (
    <li className={styles.person}>
      <div>
        <UserAvatar
          userId={user.id}
          avatarUrl={member ? memberAvatarUrl(member) : (absoluteApiUrl(user.avatarUrl) ?? null)}
          label=""
          size="sm"
        />
        <span className={styles.name}>
          <bdi>{member ? shownMemberName(member) : user.displayName}</bdi>
          <small>Подключаемся...</small>
        </span>
        <JoiningSpinner />
      </div>
    </li>
  );
}
