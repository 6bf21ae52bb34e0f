import {
  COMMUNITY_PERMISSIONS,
  type Community,
  type CommunityCategory,
  type CommunityChannel,
  type CommunityPermission,
  type PermissionOverride,
} from '@nadri/api-client';
import { RefreshCw, Shield, UserRound } from 'lucide-react';
import { type Ref, useCallback, useImperativeHandle, useMemo, useState } from 'react';
import { Virtualizer } from 'virtua';
import { useSignedIn } from '../../core/account-context';
import { useAction } from '../../core/forms/use-action';
import { useDraft } from '../../core/forms/use-draft';
import { useLoaded } from '../../core/forms/use-loaded';
import { UserError } from '../../core/user-error';
import { ConfirmDialog } from '../../ui/alert-dialog';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/notice';
import { type Rule, RuleChoice } from '../../ui/rule-choice';
import { SearchField } from '../../ui/search-field';
import { LoadingText } from '../../ui/skeleton';
import { RoleText, Tag } from '../../ui/tag';
import { useCommunities, useCommunitiesState } from '../communities-context';
import {
  channelPermissionLabels,
  overridePermissionGroups,
  permissionSourceLabel,
} from '../permission-texts';
import styles from './permission-overrides-editor.module.css';

interface OverrideTarget {
  readonly type: 'role' | 'member';
  readonly id: string;
  readonly label: string;
  readonly description: string;
  readonly color: string | null;
  /** Has all rights, whatever the rules. */
  readonly isOwner: boolean;
}

/** Saves the choices that nobody has saved yet; null without any. */
export type UnsavedRights = (() => Promise<void>) | null;

type PermissionOverridesEditorProps = { community: Community; unsaved?: Ref<UnsavedRights> } & (
  | { category: CommunityCategory; channel?: undefined }
  | { channel: CommunityChannel; category?: undefined }
);

/** What the user has touched. */
type Changes = Partial<Record<CommunityPermission, Rule>>;

const overrideStateFor = (rule: PermissionOverride | undefined, permission: CommunityPermission): Rule => {
  if (rule?.allow.includes(permission)) return 'allow';
  return rule?.deny.includes(permission) ? 'deny' : 'inherit';
};

const keyOf = ({ type, id }: Pick<OverrideTarget, 'type' | 'id'>) => `${type}:${id}`;

/** The rules that a category or channel sets on top of the community's roles. */
export function PermissionOverridesEditor({
  community,
  category,
  channel,
  unsaved,
}: PermissionOverridesEditorProps) {
  const { api } = useCommunities();
  const { id: communityId, ownerId } = community;
  const channelId = channel?.id;
  const categoryId = category?.id;
  /** Whose effective rights are explained. */
  const explainedId = channelId ?? community.channels.find((one) => one.categoryId === categoryId)?.id;
  const updates = useCommunitiesState((state) => state.updates[communityId]);
  const readRules = useCallback(
    () =>
      channelId
        ? api.getChannelPermissionOverrides(communityId, channelId)
        : api
            .getCategoryPermissionOverrides(communityId, categoryId ?? '')
            .then((rules) => ({ syncState: 'synced' as const, ...rules })),
    [api, communityId, categoryId, channelId],
  );
  const loadRights = useCallback(async () => {
    const [{ overrides, syncState }, details] = await Promise.all([
      readRules(),
      explainedId ? api.getEffectiveChannelPermissions(communityId, explainedId) : null,
    ]);
    return { overrides, syncState, details: details?.details ?? [] };
  }, [api, communityId, explainedId, readRules]);
  // By themselves, since saving a rule need not wait for thousands of members.
  const loadPeople = useCallback(async () => {
    const [{ roles }, { members }] = await Promise.all([
      api.getRoles(communityId),
      api.getMembers(communityId),
    ]);
    return { roles, members };
  }, [api, communityId]);
  const { value: rights, error: rightsError, reload } = useLoaded(loadRights, updates);
  const { value: people, error: peopleError, reload: reloadPeople } = useLoaded(loadPeople, updates);
  const [selectedKey, setSelectedKey] = useState<string | null>(null);
  const [query, setQuery] = useState('');
  /** The category whose rules the user was asked about. */
  const [syncedId, setSyncedId] = useState<string | null>(null);

  const targets = useMemo<OverrideTarget[]>(() => {
    if (!people) return [];
    return [
      ...people.roles.map(({ id, name, color, isEveryone }) => ({
        type: 'role' as const,
        id,
        label: isEveryone ? '@everyone' : name,
        description: isEveryone ? 'Все участники сообщества' : 'Роль сообщества',
        color,
        isOwner: false,
      })),
      ...people.members.map(({ userId, displayName }) => ({
        type: 'member' as const,
        id: userId,
        label: displayName,
        description: userId === ownerId ? 'Владелец сообщества' : 'Индивидуальные права',
        color: null,
        isOwner: userId === ownerId,
      })),
    ];
  }, [people, ownerId]);
  const shown = useMemo(() => {
    const wanted = query.toLocaleLowerCase('ru');
    return targets.filter(({ label, description }) =>
      `${label} ${description}`.toLocaleLowerCase('ru').includes(wanted),
    );
  }, [targets, query]);

  if (!people || !rights) {
    const error = rightsError ?? peopleError;
    if (!error) return <LoadingText>Загрузка</LoadingText>;
    return <Notice tone="error" title={error} onRetry={() => Promise.all([reload(), reloadPeople()])} />;
  }
  const everyoneId = people.roles.find(({ isEveryone }) => isEveryone)?.id;
  // Without one, nothing would take the place of the deleted rules, and a closed channel would open.
  const parentId = community.categories.find(({ id }) => id === channel?.categoryId)?.id;
  const selected =
    targets.find((target) => keyOf(target) === selectedKey) ?? targets.find(({ id }) => id === everyoneId);
  const ruleIn = (overrides: readonly PermissionOverride[]) =>
    overrides.find(({ targetType, targetId }) => targetType === selected?.type && targetId === selected.id);
  const save = async ({ type, id }: OverrideTarget, changes: Changes) => {
    // Somebody else may have changed the rule since it was read, and this computer may have slept: what was not touched
    // here stays as it is now.
    const stored = ruleIn((await readRules()).overrides);
    const withRule = (rule: Rule) =>
      COMMUNITY_PERMISSIONS.filter(
        (permission) => (changes[permission] ?? overrideStateFor(stored, permission)) === rule,
      );
    const rule = { targetType: type, targetId: id, allow: withRule('allow'), deny: withRule('deny') };
    if (channelId) await api.updateChannelPermissionOverride(communityId, channelId, rule);
    else await api.updateCategoryPermissionOverride(communityId, categoryId ?? '', rule);
    await reload();
  };
  const sync = async () => {
    // Here, too, the page may know nothing yet of what somebody else has changed.
    const { channels } = (await api.getCommunity(communityId)).community;
    if (!channels.some((one) => one.id === channelId && one.categoryId === parentId)) {
      throw new UserError('Канал больше не относится к этой категории.');
    }
    await api.syncChannelPermissions(communityId, channelId ?? '');
    await reload();
  };
  return (
    <div className={styles.editor}>
      <div className={styles.targets}>
        <h4>Роли и участники</h4>
        {channel && <Tag>{rights.syncState === 'synced' ? 'Синхронизирован' : 'Индивидуальные права'}</Tag>}
        <SearchField label="Найти роль или участника" value={query} onChange={setQuery} />
        <section className={styles.list} aria-label="Роли и участники">
          <Virtualizer data={shown} itemSize={52}>
            {(target) => (
              <button
                key={keyOf(target)}
                type="button"
                aria-pressed={target === selected}
                disabled={target.isOwner}
                onClick={() => setSelectedKey(keyOf(target))}
              >
                {target.type === 'role' ? <Shield aria-hidden="true" /> : <UserRound aria-hidden="true" />}
                <span>
                  <b>
                    {target.color ? (
                      <RoleText color={target.color}>{target.label}</RoleText>
                    ) : (
                      <bdi>{target.label}</bdi>
                    )}
                  </b>
                  <small>{target.description}</small>
                </span>
              </button>
            )}
          </Virtualizer>
        </section>
        {parentId && rights.syncState === 'custom' && (
          <Button small onClick={() => setSyncedId(parentId)}>
            <RefreshCw aria-hidden="true" />
            Синхронизировать с категорией
          </Button>
        )}
      </div>
      <section className={styles.rules} aria-label="Настройка разрешений">
        {selected ? (
          <RuleForm
            // Choices that were not saved belong to one target.
            key={keyOf(selected)}
            target={selected}
            stored={ruleIn(rights.overrides)}
            details={rights.details}
            members={people.members}
            type={channel?.type ?? 'category'}
            onSave={(changes) => save(selected, changes)}
            unsaved={unsaved}
          />
        ) : (
          <p>Выберите роль или участника.</p>
        )}
      </section>
      <ConfirmDialog
        open={parentId !== undefined && syncedId === parentId}
        title="Синхронизировать права с категорией?"
        confirmLabel="Синхронизировать"
        onConfirm={sync}
        onClose={() => setSyncedId(null)}
      >
        Все индивидуальные правила канала будут удалены. Канал сразу начнёт использовать актуальные права
        категории.
      </ConfirmDialog>
    </div>
  );
}

interface RuleFormProps {
  target: OverrideTarget;
  stored: PermissionOverride | undefined;
  details: Awaited<
    ReturnType<ReturnType<typeof useCommunities>['api']['getEffectiveChannelPermissions']>
  >['details'];
  members: Awaited<ReturnType<ReturnType<typeof useCommunities>['api']['getMembers']>>['members'];
  type: 'text' | 'voice' | 'category';
  onSave: (changes: Changes) => Promise<void>;
  unsaved: Ref<UnsavedRights> | undefined;
}

function RuleForm({ target, stored, details, members, type, onSave, unsaved }: RuleFormProps) {
  const { user } = useSignedIn();
  const storedRules = Object.fromEntries(
    COMMUNITY_PERMISSIONS.map((permission) => [permission, overrideStateFor(stored, permission)]),
  ) as Record<CommunityPermission, Rule>;
  const { fields: rules, edit, saved } = useDraft(storedRules);
  const { busy, error, run } = useAction();
  const isOwn =
    target.type === 'member'
      ? target.id === user.id
      : members.some(({ userId, roles }) => userId === user.id && roles.some(({ id }) => id === target.id));
  const locksOut = isOwn && (rules.VIEW_CHANNEL === 'deny' || rules.MANAGE_CHANNELS === 'deny');
  const changed = COMMUNITY_PERMISSIONS.filter((permission) => rules[permission] !== storedRules[permission]);
  const changes: Changes = Object.fromEntries(changed.map((permission) => [permission, rules[permission]]));
  useImperativeHandle<UnsavedRights, UnsavedRights>(unsaved, () =>
    changed.length > 0 && !target.isOwner ? () => onSave(changes) : null,
  );
  return (
    <>
      <h4>
        <bdi>{target.label}</bdi>
      </h4>
      <p>Наследование использует роли сообщества и права категории; правило канала применяется последним.</p>
      {overridePermissionGroups(type).map(({ title, permissions }) => (
        <section key={title}>
          <h5>{title}</h5>
          {permissions.map((permission) => {
            const detail = details.find((one) => one.permission === permission);
            return (
              <div key={permission} className={styles.rule}>
                <span>{channelPermissionLabels[permission]}</span>
                <RuleChoice
                  label={channelPermissionLabels[permission]}
                  value={rules[permission]}
                  onChange={(rule) => edit({ [permission]: rule })}
                />
                <small>
                  {permissionSourceLabel(detail)}
                  {detail && ` · Итог для вас: ${detail.allowed ? 'разрешено' : 'запрещено'}`}
                </small>
              </div>
            );
          })}
        </section>
      ))}
      {locksOut && (
        <Notice title="Вы ограничиваете собственный доступ">
          После сохранения канал может закрыться, а управление его правами станет недоступно.
        </Notice>
      )}
      {error && <Notice tone="error" title={error} />}
      <Button
        look="primary"
        busy={busy}
        disabled={target.isOwner}
        onClick={() => void run(() => onSave(changes)).then((isSaved) => isSaved && saved(rules))}
      >
        Сохранить права
      </Button>
    </>
  );
}
