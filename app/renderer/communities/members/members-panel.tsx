/*
 * Shows the members of one channel in groups, with a search and a menu of actions for each person.
 * The members come from the shared communities state under the channel's id, and voice presence
 * comes from a store of its own and is indexed by user here. The menu works out which actions the
 * viewer is offered. Voice actions are called directly, while roles and moderation set local state
 * that opens a dialog.
 */
import type { Community, CommunityChannel, CommunityMember } from '@nadri/api-client';
import {
  Ban,
  Crown,
  Ellipsis,
  MessageSquare,
  Mic,
  MicOff,
  PhoneOff,
  RefreshCw,
  Shield,
  UserMinus,
  UserRound,
  Volume2,
  VolumeX,
} from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { Virtualizer } from 'virtua';
import { useSignedIn } from '../../core/account-context';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { ListMenu } from '../../ui/list-menu';
import { MenuItem, MenuSeparator } from '../../ui/menu';
import { Notice } from '../../ui/notice';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { SearchField } from '../../ui/search-field';
import { LoadingText, SkeletonRows } from '../../ui/skeleton';
import { RoleText } from '../../ui/tag';
import { UserAvatar } from '../../ui/user-avatar';
import { fullChannelName } from '../channel-order';
import { useCommunities, useCommunitiesState, useVoicePresence } from '../communities-context';
import { useParticipantAudio, useVoiceControls, useVoicePlace } from '../voice-controls';
import { MemberRolesDialog } from './member-roles-dialog';
import {
  canModerateMember,
  groupMembers,
  highestRole,
  memberAvatarUrl,
  searchMembers,
  shownMemberName,
} from './members';
import styles from './members-panel.module.css';
import { type Moderation, ModerationDialog } from './moderation-dialog';

interface CommunityMembersPanelProps {
  community: Community;
  channel: CommunityChannel;
}

/**
 * Where somebody is in the community's voice channels, reduced to what a row and the menu need.
 */
interface VoicePlace {
  readonly name: string | undefined;
  /**
   * Taken from the participant's serverMuted. The mute that the viewer sets locally is kept apart,
   * in the participant audio.
   */
  readonly isSilent: boolean;
  readonly isReconnecting: boolean;
}

/** Those who may view the open channel, and what a moderator can do about them. */
export function CommunityMembersPanel({ community, channel }: CommunityMembersPanelProps) {
  const { user } = useSignedIn();
  const { openProfile, openPerson } = usePageActions();
  const { voice, reload } = useCommunities();
  // Undefined as long as nothing is stored for this channel. That is what separates the loading or
  // error view from a list that is merely empty.
  const members = useCommunitiesState(({ channelMembers }) => channelMembers[channel.id]);
  const loadError = useCommunitiesState((state) => state.loadError);
  const people = useVoicePresence((state) => state.people);
  const { setParticipantMuted } = useVoiceControls();
  const audio = useVoicePlace(({ participantAudio }) => participantAudio);
  const [query, setQuery] = useState('');
  const [moderation, setModeration] = useState<Moderation | null>(null);
  // Holds an id and not the member, so the roles dialog is given the member as the current list
  // has it, and it goes away when the member is no longer in that list.
  const [rolesOf, setRolesOf] = useState<string | null>(null);
  const list = useRef<HTMLDivElement>(null);
  // Virtualizer takes one flat list, so headings and members are mixed, and a row with a title is
  // a heading. Groups of one and three members give six rows. The search runs before the grouping,
  // so the numbers in the headings count matches, while the number in the panel's header counts
  // everybody.
  const rows = useMemo(
    () =>
      groupMembers(searchMembers(members ?? [], query), community.ownerId).flatMap((group) => [
        { id: group.id, title: `${group.name} — ${group.members.length}` },
        ...group.members,
      ]),
    [members, query, community.ownerId],
  );
  // Presence is stored by channel, but rows and menu ask by user, so it is turned round once here.
  // All channels of the community are covered, not just the open one, whose name is shadowed
  // inside the loop. If a user were listed in two channels, the later one would win.
  const places = useMemo(() => {
    const found = new Map<string, VoicePlace>();
    for (const channel of community.channels) {
      const name = fullChannelName(community, channel);
      for (const one of people[channel.id] ?? []) {
        found.set(one.userId, { name, isSilent: one.serverMuted, isReconnecting: one.reconnecting });
      }
    }
    return found;
  }, [community, people]);

  // Builds the menu for one user at the time it is asked for, or gives null when that user is no
  // longer in the list. Voice items need a place in a voice channel and are not offered for
  // oneself. The transfer item depends on ownership alone and not on canModerate.
  const menu = (userId: string) => {
    const member = members?.find((one) => one.userId === userId);
    if (!members || !member) return null;
    const isOther = userId !== user.id;
    // The viewer's rank is read from this channel's members. A viewer who is not among them can
    // moderate nobody, unless they own the community.
    const canModerate = canModerateMember(community, members, user.id, member);
    const { effectivePermissions } = community.currentMember;
    const place = places.get(userId);
    // A user without an audio entry counts as not muted.
    const isMutedHere = audio[userId]?.muted === true;
    // This right is not enough by itself: the item also asks for canModerate, which requires
    // MANAGE_MEMBERS and, except for the owner, a higher rank. The same holds for moving members.
    const mayMute = effectivePermissions.includes('MUTE_MEMBERS');
    const mayMove = effectivePermissions.includes('MOVE_MEMBERS');
    // Makes a new object each time, even for the same action and member. The dialog's onClose
    // relies on this when it compares by identity to tell its own opening from a later one.
    const moderate = (action: Moderation['action']) => setModeration({ action, member });
    const { displayName, avatarUrl } = member;
    return (
      <>
        <MenuItem icon={<UserRound />} onClick={() => openProfile(userId)}>
          Открыть профиль
        </MenuItem>
        {isOther && (
          <MenuItem icon={<MessageSquare />} onClick={() => openPerson({ userId, displayName, avatarUrl })}>
            Написать сообщение
          </MenuItem>
        )}
        {canModerate && effectivePermissions.includes('MANAGE_ROLES') && (
          <MenuItem icon={<Shield />} onClick={() => setRolesOf(userId)}>
            Управлять ролями
          </MenuItem>
        )}
        {place && isOther && (
          <>
            <MenuSeparator />
            <MenuItem
              icon={isMutedHere ? <Volume2 /> : <VolumeX />}
              onClick={() => setParticipantMuted(userId, !isMutedHere)}
            >
              {isMutedHere ? 'Включить звук локально' : 'Отключить звук локально'}
            </MenuItem>
            {canModerate && mayMute && (
              <MenuItem
                icon={place.isSilent ? <Mic /> : <MicOff />}
                onClick={() => void voice.setMuted(userId, !place.isSilent)}
              >
                {place.isSilent ? 'Включить микрофон участника' : 'Выключить микрофон'}
              </MenuItem>
            )}
            {canModerate && mayMove && (
              <MenuItem icon={<PhoneOff />} onClick={() => void voice.disconnect(userId)}>
                Отключить от голосового канала
              </MenuItem>
            )}
          </>
        )}
        {isOther && community.ownerId === user.id && (
          <>
            <MenuSeparator />
            <MenuItem icon={<Crown />} onClick={() => moderate('transfer')}>
              Передать владение
            </MenuItem>
          </>
        )}
        {canModerate && (
          <>
            <MenuSeparator />
            <MenuItem icon={<UserMinus />} onClick={() => moderate('kick')}>
              Исключить из сообщества
            </MenuItem>
            <MenuItem danger icon={<Ban />} onClick={() => moderate('ban')}>
              Заблокировать в сообществе
            </MenuItem>
          </>
        )}
      </>
    );
  };
  // While rolesOf is null no user id equals it, so nothing is found and the dialog stays closed.
  const roleMember = members?.find(({ userId }) => userId === rolesOf);
  return (
    <aside className={styles.panel} aria-label="Участники сообщества">
      <header>
        <h2>Участники</h2>
        {members && <p>{members.length} с доступом к каналу</p>}
      </header>
      <SearchField label="Поиск участников" value={query} onChange={setQuery} />
      {!members && (
        <div className={styles.resting}>
          {loadError ? (
            <Notice tone="error" title="Участники не загружены" onRetry={reload}>
              {loadError}
            </Notice>
          ) : (
            <>
              <LoadingText>Загрузка участников</LoadingText>
              <SkeletonRows count={4} />
            </>
          )}
        </div>
      )}
      {members && (
        <ListMenu
          keyOf={(target) => target.closest<HTMLElement>('[data-user-id]')?.dataset['userId'] ?? null}
          items={menu}
          rowOf={(userId) =>
            list.current?.querySelector<HTMLElement>(`[data-user-id="${userId}"] button`) ?? null
          }
        >
          {/* The rows' parent has to be what scrolls: only the rows in view exist. */}
          <div ref={list} className={styles.scroller} hidden={rows.length === 0}>
            <Virtualizer data={rows} itemSize={46}>
              {(row) =>
                'title' in row ? (
                  <h3 key={row.id}>{row.title}</h3>
                ) : (
                  <MemberRow
                    key={row.userId}
                    member={row}
                    place={places.get(row.userId)}
                    onOpen={openProfile}
                  />
                )
              }
            </Virtualizer>
          </div>
          {rows.length === 0 && <p className={styles.nothing}>Участники не найдены</p>}
        </ListMenu>
      )}
      {moderation && (
        <ModerationDialog
          community={community}
          moderation={moderation}
          // A request that ends late must not close a newer dialog.
          onClose={() => setModeration((now) => (now === moderation ? null : now))}
        />
      )}
      {roleMember && (
        <MemberRolesDialog communityId={community.id} member={roleMember} onClose={() => setRolesOf(null)} />
      )}
    </aside>
  );
}

interface MemberRowProps {
  member: CommunityMember;
  /**
   * Undefined for somebody who is in none of this community's voice channels.
   */
  place: VoicePlace | undefined;
  onOpen: (userId: string) => void;
}

/**
 * The small line shows the first of these that exists: the voice channel, the name of the highest
 * role, or whether the person is online. The crossed microphone appears just for people in voice,
 * and stands for a mute by the server as well as a local one. The data-offline attribute is left
 * out for members who are online, so a style can match on its mere presence. As in the full list,
 * the profile button has to come first for rowOf.
 */
function MemberRow({ member, place, onOpen }: MemberRowProps) {
  const { userId, online } = member;
  const name = shownMemberName(member);
  // Undefined when the member has no role beyond the one for everyone. The name then has no colour
  // and the line falls back to the online state.
  const role = highestRole(member);
  const isMutedHere = useParticipantAudio(userId).muted;
  return (
    <div className={styles.row} data-user-id={userId} data-offline={!online || undefined}>
      <button type="button" onClick={() => onOpen(userId)}>
        <UserAvatar userId={userId} avatarUrl={memberAvatarUrl(member)} label="" online={online} />
        <span className={styles.text}>
          <b>{role?.color ? <RoleText color={role.color}>{name}</RoleText> : <bdi>{name}</bdi>}</b>
          <small>
            {place ? (
              <>
                <Volume2 aria-hidden="true" />
                {place.name}
              </>
            ) : (
              (role?.name ?? (online ? 'В сети' : 'Не в сети'))
            )}
            {place && (place.isSilent || isMutedHere) && <MicOff role="img" aria-label="Микрофон выключен" />}
            {place?.isReconnecting && <RefreshCw role="img" aria-label="Переподключение" />}
          </small>
        </span>
      </button>
      <Button
        look="icon"
        small
        className={styles.more ?? ''}
        aria-label={`Действия участника ${name}`}
        onClick={(event) => openContextMenuFrom(event, event.currentTarget)}
      >
        <Ellipsis aria-hidden="true" />
      </Button>
    </div>
  );
}
