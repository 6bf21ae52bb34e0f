/*
 * Shows the channel that is open in the communities' state: its messages, its members and, for a
 * voice channel, the live stage and a join button. CommunityPane decides between nothing, a hint
 * and the channel; OpenChannel then gathers members, roles and permissions and passes them to
 * ChannelPane. The choice between chat and stage lives in the shared stage state, which the tabs
 * write and OpenChannel reads. The member panel is either a column or a dialog, depending on the
 * window's width.
 */
import type { ChatParticipant, Community, CommunityChannel, CommunityMember } from '@nadri/api-client';
import { AudioLines, Hash, LogIn, PhoneOff, Users, Volume2 } from 'lucide-react';
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { ChannelPane } from '../../chats/pane/channel-pane';
import { tellingCategory } from '../../communities/channel-order';
import { openChannelOf, openCommunityOf } from '../../communities/communities';
import { useCommunitiesState, useVoicePresence } from '../../communities/communities-context';
import { CommunityMembersPanel } from '../../communities/members/members-panel';
import { useJoinButton, useVoiceControls } from '../../communities/voice-controls';
import type { MentionContext } from '../../content/mention-typing';
import { useSignedIn } from '../../core/account-context';
import { usePageActions } from '../../core/page-actions';
import type { VoiceParticipant } from '../../core/realtime-events';
import { absoluteApiUrl } from '../../core/service-url';
import { AreaBoundary } from '../../ui/area-boundary';
import { Button } from '../../ui/button';
import { Dialog, DialogContent } from '../../ui/dialog';
import { EmptyState } from '../../ui/empty-state';
import { Tabs, TabsList, TabsTrigger } from '../../ui/tabs';
import { useStage, useStageState } from '../../voice/stage/stage-context';
import { VoiceStage } from '../../voice/stage/voice-stage';
import { ProtectionButton } from './chat-header-actions';
import styles from './community-pane.module.css';
import { useNavigation, useNavigationState } from './navigation-context';

/**
 * One shared empty list for a channel whose members are not there yet: a new `[]` at each render
 * would make the memos that depend on `members` run again every time.
 */
const NOBODY: readonly CommunityMember[] = [];
const NOBODY_THERE: readonly VoiceParticipant[] = [];

/** The open channel's messages and, beside them, its members. */
export function CommunityPane() {
  const community = useCommunitiesState(openCommunityOf);
  const channel = useCommunitiesState(openChannelOf);
  // Tells a choice that can't be shown yet from no choice at all. Once loaded, a selected id of
  // null gives false and leads to the hint below; a selected id without a matching community gives
  // true and shows nothing.
  const isWaiting = useCommunitiesState(
    ({ loaded, selectedCommunityId }) => !loaded || selectedCommunityId !== null,
  );
  const { back } = useNavigation();
  const isWide = useNavigationState(({ layout }) => layout === 'wide');
  // The sidebar shows that the communities are loading, or why they could not be loaded.
  if (isWaiting && !community) return null;
  if (!community || !channel) {
    return (
      <EmptyState icon={<AudioLines />} title={community ? 'Выберите канал' : 'Выберите сообщество'}>
        {community
          ? 'Каналы сообщества перечислены слева.'
          : 'Откройте сообщество на панели слева или создайте новое.'}
      </EmptyState>
    );
  }
  return (
    <AreaBoundary place={channel.id} onClose={isWide ? undefined : back}>
      <OpenChannel community={community} channel={channel} />
    </AreaBoundary>
  );
}

function OpenChannel({ community, channel }: { community: Community; channel: CommunityChannel }) {
  const { user } = useSignedIn();
  const { back } = useNavigation();
  const isWide = useNavigationState(({ layout }) => layout === 'wide');
  const members = useCommunitiesState(({ channelMembers }) => channelMembers[channel.id]) ?? NOBODY;
  const roles = useCommunitiesState((state) => state.roles[community.id]);
  // The effect below closes the panel at a change of channel or when the width crosses the limit,
  // so a column opened in a wide window does not stay open as a dialog over a narrow one.
  const [isPanelOpen, setPanelOpen] = useState(false);
  const hasRoom = useRoomForMembers();
  // biome-ignore lint/correctness/useExhaustiveDependencies: it belongs to the channel, and to the place it lies in
  useEffect(() => setPanelOpen(false), [channel.id, hasRoom]);

  // The avatar chosen for this community goes before the member's general one, and either is made
  // absolute; with neither, the result is null, not undefined.
  const participants = useMemo<ChatParticipant[]>(
    () =>
      members.map(({ userId, username, displayName, avatarUrl, communityAvatarUrl, isOwner }) => ({
        userId,
        username,
        displayName,
        avatarUrl: absoluteApiUrl(communityAvatarUrl ?? avatarUrl) ?? null,
        role: isOwner ? 'owner' : 'member',
      })),
    [members],
  );
  const names = useMemo(
    () => new Map(participants.map(({ userId, displayName }) => [userId, displayName])),
    [participants],
  );
  const isOwner = community.ownerId === user.id;
  // The owner passes every check, even where the channel's effective permissions do not list the
  // right. Everyone else needs the permission by name.
  const can = (permission: CommunityChannel['effectivePermissions'][number]) =>
    isOwner || channel.effectivePermissions.includes(permission);
  const canMentionRoles = can('MANAGE_ROLES');
  const canMentionMass = can('MANAGE_MESSAGES');
  const { channels } = community;
  // Memoized by its parts, so the context stays the same object through renders that change none
  // of them, such as opening the member panel.
  const mentions = useMemo<MentionContext>(
    () => ({ channels, roles: roles ?? [], members, canMentionMass, canMentionRoles }),
    [channels, roles, members, canMentionMass, canMentionRoles],
  );
  const isVoice = channel.type === 'voice';
  const stage = useStage();
  // The stage state holds one channel id for the whole window. Comparing it with this channel
  // keeps another channel's stage from appearing here, and a text channel never shows one.
  const isStageShown = useStageState(({ channelId }) => channelId === channel.id) && isVoice;
  const Icon = isVoice ? Volume2 : Hash;
  // Built once and placed in one of two spots below: the column when there is room, otherwise the
  // dialog. It is `false` while closed, so the members panel is not mounted then.
  const panel = isPanelOpen && <CommunityMembersPanel community={community} channel={channel} />;
  // The key on ChannelPane ties its state to one chat: moving to another channel mounts a new pane
  // instead of handing the old one a different chatId.
  return (
    <div className={styles.place}>
      <ChannelPane
        key={channel.chatId}
        chatId={channel.chatId}
        name={channel.name}
        category={tellingCategory(community, channel)}
        icon={<Icon size={18} className={styles.icon} aria-hidden="true" />}
        participants={participants}
        mentions={mentions}
        canSend={can('SEND_MESSAGES')}
        canManage={can('MANAGE_MESSAGES')}
        canRecordVoice={isVoice}
        onBack={isWide ? undefined : back}
        tabs={isVoice && <StageTabs channelId={channel.id} isStageShown={isStageShown} />}
        stage={
          isStageShown && (
            <AreaBoundary>
              <ChannelStage channel={channel} members={members} />
            </AreaBoundary>
          )
        }
        onLeaveStage={() => stage.show(null)}
      >
        <ProtectionButton chatId={channel.chatId} names={names} />
        {isVoice && <JoinButton channel={channel} />}
        <Button
          look="icon"
          title="Участники канала"
          aria-label={isPanelOpen ? 'Скрыть участников' : 'Показать участников'}
          aria-pressed={isPanelOpen}
          onClick={() => setPanelOpen((open) => !open)}
        >
          <Users size={18} aria-hidden="true" />
        </Button>
      </ChannelPane>
      {hasRoom && panel && <div className={styles.members}>{panel}</div>}
      {!hasRoom && (
        <Dialog open={isPanelOpen} onOpenChange={setPanelOpen}>
          <DialogContent
            mobilePresentation="full-height"
            className={styles.dialog ?? ''}
            aria-label="Участники канала"
          >
            {panel}
          </DialogContent>
        </Dialog>
      )}
    </div>
  );
}

interface ChannelStageProps {
  channel: CommunityChannel;
  members: readonly CommunityMember[];
}

/**
 * People present come from the voice presence by channel id; a channel without an entry there gets
 * the shared empty list.
 */
function ChannelStage(props: ChannelStageProps) {
  const participants = useVoicePresence(({ people }) => people[props.channel.id]) ?? NOBODY_THERE;
  return <VoiceStage participants={participants} {...props} />;
}

/**
 * The selected tab is derived from the stage state, not kept here. Picking 'stage' stores this
 * channel's id and picking 'chat' stores null, which then comes back through `isStageShown`.
 */
function StageTabs({ channelId, isStageShown }: { channelId: string; isStageShown: boolean }) {
  const stage = useStage();
  return (
    <Tabs
      className={styles.tabs ?? ''}
      value={isStageShown ? 'stage' : 'chat'}
      onValueChange={(mode) => stage.show(mode === 'stage' ? channelId : null)}
    >
      <TabsList aria-label="Режим голосового канала">
        <TabsTrigger value="chat">Чат</TabsTrigger>
        <TabsTrigger value="stage">Эфир</TabsTrigger>
      </TabsList>
    </Tabs>
  );
}

function JoinButton({ channel }: { channel: CommunityChannel }) {
  const { joinVoice } = usePageActions();
  const { leave } = useVoiceControls();
  const { isConnected, isDisabled, label, tooltip } = useJoinButton(channel);
  // Being connected is enough to keep the button usable: someone in the channel without 'SPEAK'
  // can still leave, while the same person outside it can't join.
  const mayTalk = isConnected || channel.effectivePermissions.includes('SPEAK');
  const isBlocked = isDisabled || !mayTalk;
  return (
    <Button
      small
      look={isConnected ? 'outline' : 'primary'}
      className={styles.join ?? ''}
      data-purpose={isConnected ? 'leave' : 'join'}
      title={tooltip}
      aria-label={`${label} ${channel.name}`}
      // `disabled` would drop the keyboard's focus as soon as the user begins to join.
      aria-disabled={isBlocked || undefined}
      onClick={() => {
        // `aria-disabled` only announces the state and the browser still delivers clicks, so the
        // handler has to turn them away itself.
        if (isBlocked) return;
        if (isConnected) leave();
        else joinVoice(channel.communityId, channel.id);
      }}
    >
      {isConnected ? <PhoneOff aria-hidden="true" /> : <LogIn aria-hidden="true" />}
      <span>{isConnected ? 'Отключиться' : 'Подключиться'}</span>
    </Button>
  );
}

/**
 * The limit includes 1200 px itself. Each call makes a new query object, so a listener has to be
 * removed from the very object it was added to.
 */
const roomForMembers = () => matchMedia('(min-width: 1200px)');

/**
 * Re-renders the caller when the window crosses the limit. The snapshot is the boolean `matches`,
 * which compares equal between reads although the query object behind it is new each time;
 * returning that object instead would look like a change at every read.
 */
function useRoomForMembers(): boolean {
  return useSyncExternalStore(
    (listener) => {
      const query = roomForMembers();
      query.addEventListener('change', listener);
      return () => query.removeEventListener('change', listener);
    },
    () => roomForMembers().matches,
  );
}
