/*
 * Loads the members and the role policy together, shows the members as a searchable list of which
 * just the visible part is rendered, and lets roles be changed from a row's menu. One loaded value
 * feeds both the rows and the menu, while the search narrows the rows alone. A role change is
 * followed by a reload whether it worked or not, so the ticks come from the service and not from a
 * local guess. Between changes the list also refreshes on a timer and when the window gains focus.
 */
import type { CommunityMember, CommunityRole, CommunityRolePolicy } from '@nadri/api-client';
import { Ellipsis, Shield, UserRound } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { Virtualizer } from 'virtua';
import { useSignedIn } from '../../core/account-context';
import { useLoaded } from '../../core/forms/use-loaded';
import { usePageActions } from '../../core/page-actions';
import { UserError } from '../../core/user-error';
import { userErrorMessage } from '../../core/user-error-message';
import { Button } from '../../ui/button';
import { ListMenu } from '../../ui/list-menu';
import { MenuCheckItem, MenuItem, SubMenu } from '../../ui/menu';
import { Notice } from '../../ui/notice';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { SearchField } from '../../ui/search-field';
import { LoadingText, SkeletonRows } from '../../ui/skeleton';
import { RoleTag, Tag } from '../../ui/tag';
import { UserAvatar } from '../../ui/user-avatar';
import { useSaving } from '../administration/use-saving';
import { useCommunities, useCommunitiesState } from '../communities-context';
import {
  canEditRole,
  canManageMemberRoles,
  memberAvatarUrl,
  presenceText,
  searchMembers,
  shownMemberName,
} from './members';
import styles from './members-list.module.css';

const REFRESH_MS = 30_000;

interface CommunityMembersListProps {
  communityId: string;
  /** Called before a profile opens. */
  onOpenProfile: () => void;
}

/** Everybody in the community, with their roles. */
export function CommunityMembersList({ communityId, onOpenProfile }: CommunityMembersListProps) {
  const { api } = useCommunities();
  const { user } = useSignedIn();
  const { openProfile } = usePageActions();
  const updates = useCommunitiesState((state) => state.updates[communityId]);
  const load = useCallback(async () => {
    // If either request fails the whole load fails, so members are not shown without the policy
    // that their role menu needs.
    const [{ members }, policy] = await Promise.all([api.getMembers(communityId), api.getRoles(communityId)]);
    return { members, policy };
  }, [api, communityId]);
  const { value, error: loadError, reload, refresh } = useLoaded(load, updates);
  const { busy: isChanging, error: changeError, run, clearError } = useSaving(communityId);
  const [query, setQuery] = useState('');
  // Lets rowOf find the row of a user inside this list rather than anywhere in the page.
  const list = useRef<HTMLDivElement>(null);
  const shown = useMemo(() => searchMembers(value?.members ?? [], query), [value, query]);

  // No refresh is started from here during a role change, which ends with a reload of its own.
  // When the change is over the effect runs again with a new timer, so the next timed refresh
  // comes a full 30 seconds later.
  useEffect(() => {
    if (isChanging) return;
    const timer = setInterval(refresh, REFRESH_MS);
    window.addEventListener('focus', refresh);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', refresh);
    };
  }, [refresh, isChanging]);

  const changeRole = (member: CommunityMember, role: CommunityRole, assign: boolean) =>
    void run(async () => {
      // Taking the method off the object loses its receiver, hence the call with api as this
      // below.
      const request = assign ? api.assignRole : api.removeRole;
      // The failure is kept as a value instead of being thrown, because the reload that follows
      // has to run in both cases. An answer without success counts as a failure too, even though
      // the request itself went through.
      const failure = await request.call(api, communityId, member.userId, role.id).then(
        (answer) => (answer?.success ? null : new Error('The role could not be changed')),
        (error: unknown) => error,
      );
      // A request that failed may still have taken effect, for example when just the answer was
      // lost, so the roles are read again before anything is reported. The result tells whether
      // that reading worked and decides which message the user gets.
      const isChecked = await reload();
      if (!failure) return;
      const text = userErrorMessage(failure);
      throw new UserError(isChecked ? text : `${text} Не удалось проверить роли. Обновите список.`);
    });
  const show = (userId: string) => {
    onOpenProfile();
    openProfile(userId);
  };
  // There is room for one notice, and a failed change hides a failed load.
  const error = changeError ?? loadError;
  return (
    <section className={styles.members} aria-label="Список участников">
      <SearchField label="Поиск участников" value={query} onChange={setQuery} />
      {error && (
        <Notice
          tone="error"
          title={error}
          action={
            <Button
              small
              disabled={isChanging}
              onClick={() => {
                // Without this the old change error would go on covering the result of the reload,
                // since it takes precedence in the notice.
                clearError();
                void reload();
              }}
            >
              Обновить список
            </Button>
          }
        />
      )}
      {!value && !loadError && (
        <div>
          <LoadingText>Загрузка участников</LoadingText>
          <SkeletonRows count={5} />
        </div>
      )}
      <output className="visually-hidden">{isChanging && 'Проверяем роли…'}</output>
      {value && (
        <ListMenu
          keyOf={(target) => target.closest<HTMLElement>('[data-user-id]')?.dataset['userId'] ?? null}
          items={(userId) => {
            // Looked up among all loaded members and not among the search results, so the menu
            // does not depend on the query. If a refresh has removed the member, nothing is found
            // and the menu gets no items.
            const member = value.members.find((one) => one.userId === userId);
            return (
              member && (
                <>
                  <MenuItem icon={<UserRound />} onClick={() => show(userId)}>
                    Открыть профиль
                  </MenuItem>
                  <SubMenu icon={<Shield />} label="Роли">
                    <RoleItems
                      member={member}
                      policy={value.policy}
                      currentUserId={user.id}
                      disabled={isChanging || loadError !== null}
                      onChange={changeRole}
                    />
                    {changeError && <p className={styles.menuError}>{changeError}</p>}
                  </SubMenu>
                </>
              )
            );
          }}
          rowOf={(userId) =>
            list.current?.querySelector<HTMLElement>(`[data-user-id="${userId}"] button`) ?? null
          }
        >
          {/* The rows' parent has to be what scrolls: only the rows in view exist. */}
          <div ref={list} className={styles.scroller} aria-busy={isChanging}>
            <Virtualizer data={shown} itemSize={60}>
              {(member) => <MemberRow key={member.userId} member={member} onOpen={show} />}
            </Virtualizer>
          </div>
          {shown.length === 0 && <p className={styles.nothing}>Участники не найдены</p>}
        </ListMenu>
      )}
    </section>
  );
}

/**
 * The data-user-id attribute ties the row to the menu: keyOf climbs to it from the clicked element
 * and rowOf searches for it. rowOf takes the first button inside, so the profile button has to
 * stay ahead of the actions button.
 */
function MemberRow({ member, onOpen }: { member: CommunityMember; onOpen: (userId: string) => void }) {
  const name = shownMemberName(member);
  // The role that everyone has says nothing about a member, so somebody with that one alone is
  // shown as having no roles. The owner gets the owner tag instead of that text.
  const roles = member.roles.filter(({ isEveryone }) => !isEveryone);
  return (
    <div className={styles.row} data-user-id={member.userId}>
      <button type="button" onClick={() => onOpen(member.userId)}>
        <UserAvatar
          userId={member.userId}
          avatarUrl={memberAvatarUrl(member)}
          label=""
          online={member.online}
        />
        <span className={styles.text}>
          <b title={name}>
            <bdi>{name}</bdi>
          </b>
          <small>{presenceText(member)}</small>
        </span>
      </button>
      <ul className={styles.roles} aria-label={`Роли участника ${name}`}>
        {member.isOwner && (
          <li>
            <Tag>Владелец</Tag>
          </li>
        )}
        {roles.map((role) => (
          <li key={role.id}>
            {role.color ? <RoleTag color={role.color}>{role.name}</RoleTag> : <Tag>{role.name}</Tag>}
          </li>
        ))}
        {roles.length === 0 && !member.isOwner && <li>Без ролей</li>}
      </ul>
      <Button
        look="icon"
        small
        aria-label={`Действия участника ${name}`}
        onClick={(event) => openContextMenuFrom(event, event.currentTarget)}
      >
        <Ellipsis aria-hidden="true" />
      </Button>
    </div>
  );
}

interface RoleItemsProps {
  member: CommunityMember;
  policy: CommunityRolePolicy;
  currentUserId: string;
  /**
   * True while a change runs or after a failed load, when the ticks may be out of date.
   */
  disabled: boolean;
  onChange: (member: CommunityMember, role: CommunityRole, assign: boolean) => void;
}

/**
 * Draws the role submenu in two stages: first whether the viewer may touch this member at all,
 * then whether each single role is within reach. The isOwner and maxRolePosition of the policy
 * describe the viewer, not the member. With a maxRolePosition of 5, a viewer who is not the owner
 * can tick a role at position 4 but not one at 5. A managed role is open to the owner alone, and
 * the role for everyone is shown ticked and locked.
 */
function RoleItems({ member, policy, currentUserId, disabled, onChange }: RoleItemsProps) {
  const { roles, effectivePermissions, isOwner, maxRolePosition } = policy;
  const mayChange =
    effectivePermissions.includes('MANAGE_ROLES') &&
    canManageMemberRoles(member, currentUserId, isOwner, maxRolePosition);
  // toSorted returns a copy, so the loaded policy keeps its order. Positions 1, 3, 2 are shown as
  // 3, 2, 1, the most senior first.
  return roles
    .toSorted((one, other) => other.position - one.position)
    .map((role) => (
      <MenuCheckItem
        key={role.id}
        checked={role.isEveryone || member.roles.some(({ id }) => id === role.id)}
        disabled={
          disabled ||
          !mayChange ||
          role.isEveryone ||
          (role.managed && !isOwner) ||
          !canEditRole(role, isOwner, maxRolePosition)
        }
        onChange={(assign) => onChange(member, role, assign)}
      >
        {role.name}
      </MenuCheckItem>
    ));
}
