/*
 * Shows the user's communities as a column of avatar buttons, followed by a menu for creating a
 * community or a meeting. The list and the selection come from the communities store, and a click
 * asks that store to open another community. One ListMenu serves all the entries: it finds the
 * community by the data-community-id attribute and draws the items for that id. Those items first
 * make their community the open one, since the dialogs they start are given no community of their
 * own.
 */
import {
  Bell,
  BellOff,
  BellRing,
  FolderPlus,
  Hash,
  LogOut,
  Plus,
  Settings,
  UserPlus,
  UserRound,
  Users,
  Video,
} from 'lucide-react';
import { useEffect, useRef } from 'react';
import { usePageActions } from '../../core/page-actions';
import { absoluteApiUrl } from '../../core/service-url';
import { ListMenu } from '../../ui/list-menu';
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '../../ui/menu';
import { Tooltip } from '../../ui/tooltip';
import { UnreadCountBadge } from '../../ui/unread-count-badge';
import { LetterAvatar } from '../../ui/user-avatar';
import { openCommunityOf } from '../communities';
import { useCommunities, useCommunitiesState, useMutes } from '../communities-context';
import { useOpenDialog } from '../community-dialog';
import { communityInitials } from '../community-texts';
import styles from './community-rail.module.css';

/** The user's communities side by side, each with its menu. */
export function CommunityRail() {
  const communities = useCommunities();
  const openDialog = useOpenDialog();
  const { openMeeting } = usePageActions();
  // List and selection are read by separate selectors, each returning a value straight from the
  // state and not a new object.
  const list = useCommunitiesState((state) => state.communities);
  const selectedId = useCommunitiesState(({ selectedCommunityId }) => selectedCommunityId);
  const rail = useRef<HTMLElement>(null);
  // Finds the button of a community inside this rail only. The result is undefined before the rail
  // is mounted and null when no entry has the id; rowOf below turns both into null.
  const entryOf = (id: string) => rail.current?.querySelector<HTMLElement>(`[data-community-id="${id}"]`);

  // keyOf and rowOf are opposites: the first goes from the element under the pointer up to a
  // community id, the second from an id back to its button. Both depend on data-community-id, so
  // the attribute has to stay on the button. A target outside the entries gives null.
  return (
    <nav ref={rail} className={styles.rail} aria-label="Пространства Nadri">
      <ListMenu
        className={styles.scroller}
        keyOf={(target) => target.closest<HTMLElement>('[data-community-id]')?.dataset['communityId'] ?? null}
        items={(id) => <CommunityMenuItems communityId={id} />}
        rowOf={(id) => entryOf(id) ?? null}
      >
        <ul aria-label="Ваши сообщества">
          {list.map(({ id, name, avatar, unreadCount }) => (
            <li key={id}>
              <Tooltip text={name} side="right">
                <button
                  type="button"
                  data-community-id={id}
                  aria-label={`Открыть сообщество ${name}`}
                  aria-current={id === selectedId || undefined}
                  onClick={() => communities.open(id)}
                >
                  <LetterAvatar
                    id={id}
                    letters={communityInitials(name)}
                    avatarUrl={absoluteApiUrl(avatar) ?? null}
                    label=""
                    className={styles.avatar ?? ''}
                  />
                  <span className={styles.badge}>
                    <UnreadCountBadge count={unreadCount} compact />
                  </span>
                </button>
              </Tooltip>
            </li>
          ))}
        </ul>
      </ListMenu>
      <Menu>
        <Tooltip text="Создать сообщество или встречу" side="right">
          <MenuTrigger className={styles.create} aria-label="Создать сообщество или встречу">
            <Plus aria-hidden="true" />
          </MenuTrigger>
        </Tooltip>
        <MenuContent>
          <MenuItem icon={<Users />} onClick={() => openDialog({ kind: 'create-community' })}>
            Создать своё сообщество
          </MenuItem>
          <MenuItem icon={<Video />} onClick={() => openMeeting()}>
            Создать встречу
          </MenuItem>
        </MenuContent>
      </Menu>
    </nav>
  );
}

/** The items need the community's record, so the menu opens another community, too. */
function CommunityMenuItems({ communityId }: { communityId: string }) {
  const communities = useCommunities();
  // Runs after the first render, so the menu may appear before the record is there and gain its
  // items later.
  useEffect(() => communities.open(communityId), [communities, communityId]);
  const openDialog = useOpenDialog();
  const open = useCommunitiesState(openCommunityOf);
  // Undefined while no mute settings are known, which the item below treats as not muted.
  const isMuted = useMutes(communityId)?.community;
  // Keeps the record of another community out of this menu. If the menu belongs to "city" while
  // "club" is still open, this is undefined, and the permissions of "club" don't decide which
  // items are shown.
  const community = open?.id === communityId ? open : undefined;
  // Without a record the answer is undefined, which hides the item just as a missing permission
  // does. The parameter type is taken from the record's own permission list, so a misspelt
  // permission fails the type check.
  const can = (permission: NonNullable<typeof open>['currentMember']['effectivePermissions'][number]) =>
    community?.currentMember.effectivePermissions.includes(permission);
  // While the record is awaited only the leave item is drawn, and it is disabled; the owner finds
  // it disabled afterwards, too. Mute is the one action here that names its community by id. The
  // others only open a dialog, which the sidebar ties to the community selected at that time.
  return (
    <>
      {can('MANAGE_CHANNELS') && (
        <>
          <MenuItem
            icon={<Hash />}
            onClick={() => openDialog({ kind: 'new-channel', type: 'text', categoryId: null })}
          >
            Создать канал
          </MenuItem>
          <MenuItem icon={<FolderPlus />} onClick={() => openDialog({ kind: 'category' })}>
            Создать категорию
          </MenuItem>
        </>
      )}
      {can('CREATE_INVITES') && (
        <MenuItem icon={<UserPlus />} onClick={() => openDialog({ kind: 'invite' })}>
          Пригласить в сообщество
        </MenuItem>
      )}
      {community && (
        <>
          <MenuItem icon={<BellRing />} onClick={() => openDialog({ kind: 'notifications' })}>
            Настройки уведомлений
          </MenuItem>
          <MenuItem
            icon={isMuted ? <Bell /> : <BellOff />}
            onClick={() => void communities.toggleMuted(communityId)}
          >
            {isMuted ? 'Включить уведомления' : 'Отключить уведомления'}
          </MenuItem>
          <MenuItem icon={<UserRound />} onClick={() => openDialog({ kind: 'profile' })}>
            Редактировать свой профиль
          </MenuItem>
        </>
      )}
      {can('MANAGE_COMMUNITY') && (
        <MenuItem icon={<Settings />} onClick={() => openDialog({ kind: 'settings' })}>
          Настройки сообщества
        </MenuItem>
      )}
      {community && <MenuSeparator />}
      <MenuItem
        danger
        icon={<LogOut />}
        disabled={!community || community.currentMember.isOwner}
        onClick={() => openDialog({ kind: 'leave' })}
      >
        Покинуть сообщество
      </MenuItem>
    </>
  );
}
