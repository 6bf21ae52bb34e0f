/*
 * Shows the context menu of the channel list, with different items for a channel, a category, a
 * person in a voice channel and the empty space around them. ChannelListMenu reads the kind and
 * ids out of the menu key and picks one of four components. Channels and categories are looked up
 * again in the current community, and nothing is rendered for one that is no longer there. Items
 * call the communities and voice objects directly or open a dialog. Rank together with permissions
 * decides what may be done to a person.
 */
import type { Community, CommunityChannel } from '@nadri/api-client';
import { PUBLIC_WEB_ORIGIN } from '@nadri/shared/configuration';
import {
  ArrowDown,
  ArrowRightLeft,
  ArrowUp,
  BellRing,
  FolderPlus,
  Hash,
  Link,
  MessageSquare,
  Move,
  Pencil,
  PhoneOff,
  Pin,
  PinOff,
  Settings,
  Trash2,
  UserPlus,
  UserRound,
  Users,
  Volume2,
  VolumeX,
} from 'lucide-react';
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { useSignedIn } from '../../core/account-context';
import { usePageActions } from '../../core/page-actions';
import { MenuItem, MenuLabel, MenuSeparator, MenuSlider, SubMenu } from '../../ui/menu';
import { type ChannelGroup, fullChannelName, sortedCategories } from '../channel-order';
import { useCommunities, useCommunitiesState, useVoicePresence } from '../communities-context';
import { useOpenDialog } from '../community-dialog';
import { canModerateVoiceParticipant } from '../members/members';
import { useMayModerateVoice } from '../members/use-may-moderate-voice';
import { useParticipantAudio, useVoiceControls } from '../voice-controls';

interface ChannelListMenuProps {
  /** "space", or what the menu was opened on and its id. */
  menuKey: string;
  community: Community;
  /** As they are shown. */
  groups: readonly ChannelGroup[];
  /** Lets channels be moved with a finger. */
  onMoveChannels: (() => void) | null;
  /** The same for people in voice channels. */
  onMovePeople: () => void;
}

export function ChannelListMenu({ menuKey, ...props }: ChannelListMenuProps) {
  // The key 'person:c1:u1' splits into a kind, a channel id and a user id, 'channel:c1' leaves
  // userId empty, and 'space' has no ids at all. An unknown kind falls through to the items of the
  // empty space.
  const [kind, id = '', userId = ''] = menuKey.split(':');
  if (kind === 'channel') return <ChannelItems channelId={id} {...props} />;
  if (kind === 'category') return <CategoryItems categoryId={id} {...props} />;
  if (kind === 'person') {
    // A channel that has gone since the menu opened gives undefined, which React renders as
    // nothing.
    const channel = props.community.channels.find((one) => one.id === id);
    return channel && <PersonItems community={props.community} channel={channel} userId={userId} />;
  }
  return <SpaceItems />;
}

type ItemsProps = Omit<ChannelListMenuProps, 'menuKey'>;

function ChannelItems({
  channelId,
  community,
  groups,
  onMoveChannels,
  onMovePeople,
}: ItemsProps & { channelId: string }) {
  const communities = useCommunities();
  const openDialog = useOpenDialog();
  const { openChannel } = usePageActions();
  const { platform } = useSignedIn();
  const busy = useCommunitiesState(({ structureBusy }) => structureBusy);
  const channel = community.channels.find(({ id }) => id === channelId);
  // Asked for text channels too, since hooks have to run in the same order on each render; the
  // type is checked on the next line.
  const hasMovable = useHasMovablePeople(community);
  const movesPeople = channel?.type === 'voice' && hasMovable;
  // The first shown group that has the channel tells whether it is listed as pinned and who its
  // neighbours are.
  const group = groups.find(({ channels }) => channels.some(({ id }) => id === channelId));
  if (!channel || !group) return null;

  const isPinned = group.kind === 'pinned';
  const index = group.channels.findIndex(({ id }) => id === channelId);
  // A pinned channel is moved in the pinned order, where the neighbour alone is enough; others are
  // placed before or after the neighbour within their own category.
  const move = (neighbourId: string | undefined, placement: 'before' | 'after') => {
    if (!neighbourId) return;
    if (isPinned) void communities.movePinned(community.id, channelId, neighbourId);
    else {
      const beside = { channelId: neighbourId, placement };
      void communities.moveChannel(community.id, channelId, { categoryId: group.categoryId, beside });
    }
  };
  // The pinned order asks for no community-wide right here, while the place among other channels
  // does. The items themselves appear only with MANAGE_CHANNELS on the channel.
  const isMovable = isPinned || community.currentMember.effectivePermissions.includes('MANAGE_CHANNELS');
  // For the first channel index - 1 is -1, which reads undefined, so the item is disabled; the
  // same holds past the last one.
  const above = isMovable ? group.channels[index - 1]?.id : undefined;
  const below = isMovable ? group.channels[index + 1]?.id : undefined;
  const link = `${PUBLIC_WEB_ORIGIN}/communities/${channel.communityId}/channels/${channel.id}`;
  return (
    <>
      {movesPeople && (
        <MenuItem icon={<Users />} onClick={onMovePeople}>
          Перемещение пользователей
        </MenuItem>
      )}
      {onMoveChannels && (
        <MenuItem icon={<Move />} onClick={onMoveChannels}>
          Перемещение каналов
        </MenuItem>
      )}
      {(movesPeople || onMoveChannels) && <MenuSeparator />}
      <MenuItem icon={<MessageSquare />} onClick={() => openChannel(community.id, channelId)}>
        Открыть канал
      </MenuItem>
      <MenuItem icon={isPinned ? <PinOff /> : <Pin />} onClick={() => void communities.togglePin(channel)}>
        {isPinned ? 'Открепить канал' : 'Закрепить канал'}
      </MenuItem>
      <MenuItem icon={<BellRing />} onClick={() => openDialog({ kind: 'notifications', channel })}>
        Настройки уведомлений
      </MenuItem>
      <MenuItem
        icon={<UserPlus />}
        disabled={!community.currentMember.effectivePermissions.includes('CREATE_INVITES')}
        onClick={() => openDialog({ kind: 'invite', channel })}
      >
        Пригласить в канал
      </MenuItem>
      <MenuItem icon={<Link />} onClick={() => void platform.copyText(link)?.catch(() => undefined)}>
        Копировать ссылку
      </MenuItem>
      {channel.effectivePermissions.includes('MANAGE_CHANNELS') && (
        <>
          <MenuSeparator />
          <MenuItem icon={<ArrowUp />} disabled={!above || busy} onClick={() => move(above, 'before')}>
            Переместить выше
          </MenuItem>
          <MenuItem icon={<ArrowDown />} disabled={!below || busy} onClick={() => move(below, 'after')}>
            Переместить ниже
          </MenuItem>
          <MenuItem icon={<Pencil />} onClick={() => openDialog({ kind: 'rename-channel', channel })}>
            Переименовать канал
          </MenuItem>
          <MenuItem icon={<Settings />} onClick={() => openDialog({ kind: 'channel-settings', channel })}>
            Настройки канала
          </MenuItem>
          <MenuSeparator />
          <MenuItem danger icon={<Trash2 />} onClick={() => openDialog({ kind: 'delete-channel', channel })}>
            Удалить канал
          </MenuItem>
        </>
      )}
    </>
  );
}

/**
 * True when the user has MOVE_MEMBERS in the community and canModerateVoiceParticipant accepts at
 * least one person present in its channels. A channel with nobody listed adds nothing.
 */
function useHasMovablePeople(community: Community): boolean {
  const { user } = useSignedIn();
  const people = useVoicePresence((state) => state.people);
  return useCommunitiesState(({ channelMembers, selectedChannelIds }) => {
    // The members are those of the selected channel, whichever channel the person sits in; without
    // a selected or loaded one the list is empty.
    const members = channelMembers[selectedChannelIds[community.id] ?? ''] ?? [];
    return (
      community.currentMember.effectivePermissions.includes('MOVE_MEMBERS') &&
      community.channels.some(({ id }) =>
        people[id]?.some(({ userId }) => canModerateVoiceParticipant(community, members, user.id, userId)),
      )
    );
  });
}

interface PersonItemsProps {
  community: Community;
  channel: CommunityChannel;
  userId: string;
}

/**
 * Moving and disconnecting go together, as both hang on isMovable, while the hearing settings are
 * offered for everyone but the user.
 */
function PersonItems({ community, channel, userId }: PersonItemsProps) {
  const { voice } = useCommunities();
  const { openProfile } = usePageActions();
  const { user } = useSignedIn();
  // Empty once the person has left the channel, so the slider's label then lacks a name.
  const name = useVoicePresence(
    ({ people }) => people[channel.id]?.find((one) => one.userId === userId)?.displayName ?? '',
  );
  // The hook stands first so that it runs on each render; behind the && it would be skipped
  // without the permission, which React doesn't allow. The permission is that of the person's
  // channel, not the community's.
  const isMovable = useMayModerateVoice(userId) && channel.effectivePermissions.includes('MOVE_MEMBERS');
  // The value isn't used: the subscription renders the menu again when the voice state changes, so
  // that destinationsOf below, a plain call, is read anew.
  useStore(voice.state);
  // Runs when the menu opens for somebody movable, and again for another user or a regained right;
  // while there are no destinations the submenu is disabled.
  useEffect(() => {
    if (isMovable) void voice.loadDestinations(userId);
  }, [voice, isMovable, userId]);
  // A channel found in the community is shown under its full name; otherwise the name that came
  // with the destination is kept.
  const destinations = voice.destinationsOf(userId).map(({ id, name }) => {
    const destination = community.channels.find((one) => one.id === id);
    return { id, name: destination ? fullChannelName(community, destination) : name };
  });
  return (
    <>
      <MenuItem icon={<UserRound />} onClick={() => openProfile(userId, fullChannelName(community, channel))}>
        Открыть профиль
      </MenuItem>
      {userId !== user.id && <OwnHearing userId={userId} name={name} />}
      {isMovable && (
        <>
          <MenuSeparator />
          <SubMenu icon={<ArrowRightLeft />} label="Переместить в канал" disabled={destinations.length === 0}>
            {destinations.map(({ id, name }) => (
              <MenuItem key={id} icon={<Volume2 />} onClick={() => void voice.move(userId, id)}>
                {name}
              </MenuItem>
            ))}
          </SubMenu>
          <MenuSeparator />
          <MenuItem danger icon={<PhoneOff />} onClick={() => void voice.disconnect(userId)}>
            Отключить от голосового канала
          </MenuItem>
        </>
      )}
    </>
  );
}

/** How the user alone hears somebody. */
function OwnHearing({ userId, name }: { userId: string; name: string }) {
  const { setParticipantMuted, setParticipantVolume } = useVoiceControls();
  const { muted, volume } = useParticipantAudio(userId);
  return (
    <>
      <MenuItem icon={muted ? <Volume2 /> : <VolumeX />} onClick={() => setParticipantMuted(userId, !muted)}>
        {muted ? 'Включить звук' : 'Заглушить для себя'}
      </MenuItem>
      <MenuSeparator />
      <MenuLabel>Громкость участника</MenuLabel>
      <MenuSlider
        label={`Громкость ${name}`}
        min={0}
        max={500}
        step={5}
        value={volume}
        valueText={`${volume}%`}
        onChange={(next) => setParticipantVolume(userId, next)}
      />
    </>
  );
}

function CategoryItems({ categoryId, community }: ItemsProps & { categoryId: string }) {
  const communities = useCommunities();
  const openDialog = useOpenDialog();
  const busy = useCommunitiesState(({ structureBusy }) => structureBusy);
  const categories = sortedCategories(community);
  const index = categories.findIndex(({ id }) => id === categoryId);
  // If the id isn't found, index is -1 and the lookup gives undefined, so the menu is empty.
  const category = categories[index];
  if (!category) return null;
  // Neighbours in sorted order, undefined at either end; that disables the item, and the check in
  // onClick also narrows the type for the call.
  const above = categories[index - 1]?.id;
  const below = categories[index + 1]?.id;
  return (
    <>
      <MenuItem icon={<Hash />} onClick={() => openDialog({ kind: 'new-channel', type: 'text', categoryId })}>
        Создать канал
      </MenuItem>
      <MenuItem icon={<Pencil />} onClick={() => openDialog({ kind: 'category', category })}>
        Переименовать
      </MenuItem>
      <MenuItem
        icon={<ArrowUp />}
        disabled={!above || busy}
        onClick={() => above && void communities.moveCategory(community.id, categoryId, above, 'before')}
      >
        Выше
      </MenuItem>
      <MenuItem
        icon={<ArrowDown />}
        disabled={!below || busy}
        onClick={() => below && void communities.moveCategory(community.id, categoryId, below, 'after')}
      >
        Ниже
      </MenuItem>
      <MenuSeparator />
      <MenuItem danger icon={<Trash2 />} onClick={() => openDialog({ kind: 'delete-category', category })}>
        Удалить
      </MenuItem>
    </>
  );
}

function SpaceItems() {
  const openDialog = useOpenDialog();
  // A null categoryId asks for no category, unlike the creation item of a category, which passes
  // its own id.
  const create = (type: 'text' | 'voice') => openDialog({ kind: 'new-channel', type, categoryId: null });
  return (
    <>
      <MenuItem icon={<Hash />} onClick={() => create('text')}>
        Создать текстовый канал
      </MenuItem>
      <MenuItem icon={<Volume2 />} onClick={() => create('voice')}>
        Создать голосовой канал
      </MenuItem>
      <MenuItem icon={<FolderPlus />} onClick={() => openDialog({ kind: 'category' })}>
        Создать категорию
      </MenuItem>
    </>
  );
}
