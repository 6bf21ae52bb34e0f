/*
 * Shows the roles of a community from highest to lowest and lets those with the right permission
 * reorder, create, edit and delete them. The panel keeps no copy of the roles: it derives
 * everything from the policy it is given, and each change ends with a reload that is expected to
 * bring a new one. Its own state is only which role is open. The dialog edits a draft of that role
 * and, on saving, merges it with the freshly fetched role, so that only what was changed here
 * overrides the server.
 */
import {
  COMMUNITY_PERMISSIONS,
  type CommunityPermission,
  type CommunityRole,
  type CommunityRolePolicy,
} from '@nadri/api-client';
import { ArrowDown, ArrowUp, Plus } from 'lucide-react';
import { type CSSProperties, type FormEvent, useState } from 'react';
import { useDraft } from '../../core/forms/use-draft';
import { Button } from '../../ui/button';
import { CheckField } from '../../ui/check-field';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { RoleText, Tag } from '../../ui/tag';
import { useCommunities } from '../communities-context';
import { canEditRole } from '../members/members';
import { communityPermissionLabels } from '../permission-texts';
import styles from './administration.module.css';
import { useSaving } from './use-saving';

interface RolesPanelProps {
  communityId: string;
  policy: CommunityRolePolicy;
  /**
   * Called after each successful request and awaited, so the busy state lasts until the reload has
   * settled too.
   */
  reload: () => Promise<unknown>;
}

/** The ids in their new order, lowest first; null when there is nowhere to go. */
export function swapRolePosition(
  roles: readonly Pick<CommunityRole, 'id' | 'position'>[],
  roleId: string,
  direction: 'up' | 'down',
): string[] | null {
  // Sorts a copy, because the roles come from props and must not be reordered in place.
  const ids = roles.toSorted((one, other) => one.position - other.position).map(({ id }) => id);
  // Positions ascend here, so 'up' means the next index. For ids [a, b, c], moving b up finds c at
  // index 2 and gives [a, c, b]; moving c up reads past the end and gives null.
  const index = ids.indexOf(roleId);
  const neighbour = ids[direction === 'up' ? index + 1 : index - 1];
  // The index needs its own check: an unknown id has index -1, and 'up' would then take the first
  // role as its neighbour.
  if (index < 0 || !neighbour) return null;
  return ids.map((id) => (id === roleId ? neighbour : id === neighbour ? roleId : id));
}

export function RolesPanel({ communityId, policy, reload }: RolesPanelProps) {
  const { api } = useCommunities();
  const { roles, effectivePermissions, isOwner, maxRolePosition } = policy;
  const canManage = effectivePermissions.includes('MANAGE_ROLES');
  // The permission alone is not enough: each role is also weighed against ownership and the user's
  // highest position.
  const isEditable = (role: CommunityRole) => canManage && canEditRole(role, isOwner, maxRolePosition);
  // Moves happen within this list alone, and only its ids are sent. A role's neighbour is
  // therefore the next movable one, not necessarily the next one on screen, and the base role
  // never takes part even when it can be edited.
  const movable = roles.filter((role) => !role.isEveryone && isEditable(role));
  // Null means no dialog, 'new' an empty one, and anything else is the id of the open role.
  const [editedId, setEditedId] = useState<string | 'new' | null>(null);
  const { busy, error, run } = useSaving(communityId);
  // Looked up again on each render, so the dialog gets the current role after a reload. If the
  // role is gone, this is undefined and the dialog disappears, since the id is not 'new'.
  const edited = roles.find(({ id }) => id === editedId);

  // The arrows are disabled under the same null result, so the early return only matters when
  // there is no neighbour left to swap with.
  const move = (roleId: string, direction: 'up' | 'down') => {
    const ids = swapRolePosition(movable, roleId, direction);
    if (!ids) return;
    void run(async () => {
      await api.reorderRoles(communityId, ids);
      await reload();
    });
  };
  return (
    <>
      <header className={styles.card}>
        <h3>Роли</h3>
        <p className={styles.note}>От высшей к базовой</p>
      </header>
      {error && <Notice tone="error" title={error} />}
      <ul className={styles.roles}>
        {roles
          .toSorted((one, other) => other.position - one.position)
          .map((role) => (
            <li key={role.id} style={role.color ? ({ '--role': role.color } as CSSProperties) : undefined}>
              <button
                type="button"
                aria-label={`Открыть роль ${role.name}`}
                onClick={() => setEditedId(role.id)}
              >
                <span className={styles.dot} />
                <bdi>{role.color ? <RoleText color={role.color}>{role.name}</RoleText> : role.name}</bdi>
                {role.isEveryone && <Tag>Базовая</Tag>}
                {!role.isEveryone && !isEditable(role) && <Tag>Только просмотр</Tag>}
              </button>
              {movable.includes(role) && (
                <>
                  <Button
                    look="icon"
                    small
                    disabled={busy || !swapRolePosition(movable, role.id, 'up')}
                    aria-label={`Поднять роль ${role.name}`}
                    onClick={() => move(role.id, 'up')}
                  >
                    <ArrowUp aria-hidden="true" />
                  </Button>
                  <Button
                    look="icon"
                    small
                    disabled={busy || !swapRolePosition(movable, role.id, 'down')}
                    aria-label={`Опустить роль ${role.name}`}
                    onClick={() => move(role.id, 'down')}
                  >
                    <ArrowDown aria-hidden="true" />
                  </Button>
                </>
              )}
            </li>
          ))}
      </ul>
      {canManage && (
        <Button small onClick={() => setEditedId('new')}>
          <Plus aria-hidden="true" />
          Новая роль
        </Button>
      )}
      {(edited || editedId === 'new') && (
        <RoleDialog
          communityId={communityId}
          role={edited}
          isEditable={edited ? isEditable(edited) : canManage}
          reload={reload}
          // A request that ends late must not close a newer dialog.
          onClose={() => setEditedId((now) => (now === editedId ? null : now))}
        />
      )}
    </>
  );
}

interface RoleDialogProps {
  communityId: string;
  /** Missing for a new one. */
  role: CommunityRole | undefined;
  /**
   * When false, the dialog is a read-only view: the inputs are disabled, and neither saving nor
   * deleting is offered.
   */
  isEditable: boolean;
  reload: () => Promise<unknown>;
  onClose: () => void;
}

/**
 * A colour input cannot show an empty value, so this one stands in while the draft holds null. It
 * is display only: saving without picking a colour does not store it.
 */
const DEFAULT_COLOR = '#5865F2';

const NEW_ROLE: Pick<CommunityRole, 'name' | 'color' | 'permissions' | 'mentionable'> = {
  name: '',
  color: null,
  permissions: [],
  mentionable: false,
};

/**
 * Serves both a new and an existing role. The values destructured from the role fill the draft and
 * are also what saving compares the draft with, to tell which fields were changed.
 */
function RoleDialog({ communityId, role, isEditable, reload, onClose }: RoleDialogProps) {
  const { api, changes } = useCommunities();
  const { name, color, permissions, mentionable } = role ?? NEW_ROLE;
  const { fields, edit } = useDraft({ name, color, mentionable });
  // The list becomes a record so that one checkbox can change one key: ['MANAGE_ROLES'] turns into
  // { MANAGE_ROLES: true }. Rights not granted have no key at all.
  const rights = useDraft<Partial<Record<CommunityPermission, boolean>>>(
    Object.fromEntries(permissions.map((permission) => [permission, true])),
  );
  // Treats a missing key and an explicit false alike: both mean not granted.
  const isChosen = (permission: CommunityPermission) => rights.fields[permission] === true;
  const { busy, error, run } = useSaving(communityId);
  // Saving and deleting both end here. The reload comes after the request, so it reads the changed
  // roles, and the dialog closes only if both went through; otherwise it stays open with the
  // draft.
  const finish = async (request: () => Promise<unknown>) => {
    const isDone = await run(async () => {
      await request();
      await reload();
    });
    if (isDone) onClose();
  };

  const save = (event: FormEvent) => {
    event.preventDefault();
    const trimmed = fields.name.trim();
    if (!trimmed || !isEditable) return;
    void finish(async () => {
      if (!role) {
        // Filtering the full list gives the rights in its order and leaves out those ticked and
        // then cleared. In the call below, the trimmed name must follow the spread, or the raw
        // draft name would win.
        const chosen = COMMUNITY_PERMISSIONS.filter(isChosen);
        await changes.createRole(communityId, { ...fields, name: trimmed, permissions: chosen });
        return;
      }
      // Somebody else may have taken a right away meanwhile: what was not touched here stays as it is now.
      const { roles } = await api.getRoles(communityId);
      // If the fresh list no longer has the role, the version from the props takes its place and
      // the update is still sent.
      const now = roles.find(({ id }) => id === role.id) ?? role;
      // Compares values, not clicks: a right ticked and then cleared again counts as untouched.
      const isTouched = (permission: CommunityPermission) =>
        isChosen(permission) !== permissions.includes(permission);
      // Say the role was opened with rights A and B, the user ticks C, and meanwhile B was removed
      // on the server. A and B are untouched and follow the server, C follows the checkbox, and
      // the result is A and C.
      const isWanted = (permission: CommunityPermission) =>
        isTouched(permission) ? isChosen(permission) : now.permissions.includes(permission);
      // The name is left out unless it changed. The colour, the mention flag and the full list of
      // permissions are sent each time, with the server's current value wherever the draft was not
      // changed.
      await api.updateRole(communityId, role.id, {
        ...(trimmed !== name && { name: trimmed }),
        color: fields.color === color ? now.color : fields.color,
        mentionable: fields.mentionable === mentionable ? now.mentionable : fields.mentionable,
        permissions: COMMUNITY_PERMISSIONS.filter(isWanted),
      });
    });
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent forceOverlay className={styles.role ?? ''} mobilePresentation="full-height">
        <div className={styles.scroll}>
          <DialogHeader title={role?.name ?? 'Новая роль'}>
            {role?.isEveryone
              ? 'Базовые разрешения автоматически применяются ко всем участникам.'
              : isEditable
                ? 'Настройте внешний вид и разрешения роли.'
                : 'Эта роль недоступна для изменения.'}
          </DialogHeader>
          <form className={styles.form} onSubmit={save}>
            {error && <Notice tone="error" title={error} />}
            <Field
              label="Название"
              required
              maxLength={100}
              disabled={!isEditable || role?.isEveryone}
              value={fields.name}
              onChange={(event) => edit({ name: event.target.value })}
            />
            <label className={styles.color}>
              Цвет
              <input
                type="color"
                disabled={!isEditable}
                value={fields.color ?? DEFAULT_COLOR}
                onChange={(event) => edit({ color: event.target.value })}
              />
              {!fields.color && <span className={styles.note}>не выбран</span>}
            </label>
            <fieldset className={styles.permissions}>
              <legend>Разрешения</legend>
              <p className={styles.note}>
                Владелец всегда имеет все разрешения независимо от выбранных ролей.
              </p>
              {COMMUNITY_PERMISSIONS.map((permission) => (
                <CheckField
                  key={permission}
                  disabled={!isEditable}
                  checked={isChosen(permission)}
                  onChange={(checked) => rights.edit({ [permission]: checked })}
                >
                  {communityPermissionLabels[permission]}
                </CheckField>
              ))}
            </fieldset>
            <CheckField
              disabled={!isEditable}
              checked={fields.mentionable}
              onChange={(checked) => edit({ mentionable: checked })}
            >
              Разрешить упоминание роли
            </CheckField>
            <DialogFooter>
              {role && isEditable && !role.isEveryone && !role.managed && (
                <Button
                  look="danger"
                  className={styles.aside ?? ''}
                  disabled={busy}
                  onClick={() => void finish(() => api.deleteRole(communityId, role.id))}
                >
                  Удалить роль
                </Button>
              )}
              <Button look="quiet" disabled={busy} onClick={onClose}>
                Отмена
              </Button>
              {isEditable && (
                <Button type="submit" look="primary" busy={busy} disabled={!fields.name.trim()}>
                  Сохранить
                </Button>
              )}
            </DialogFooter>
          </form>
        </div>
      </DialogContent>
    </Dialog>
  );
}
