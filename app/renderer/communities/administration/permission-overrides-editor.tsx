/*
 * Edits the rules that a channel or category sets for roles and members: allow, deny or inherit
 * for each permission. Rights and people are loaded separately, and unsaved choices are kept in a
 * draft by target, so that several targets can be changed in one go. Saving turns the draft into
 * ranked steps, reads the stored rules again, and sends the steps around the update that the
 * surrounding dialog passes in. The draft is given up only when the new rules have been read back.
 * The form for a single target keeps no state and reports each choice upwards.
 */
import {
  COMMUNITY_PERMISSIONS,
  type Community,
  type CommunityCategory,
  type CommunityChannel,
  type CommunityPermission,
  type PermissionOverride,
} from '@nadri/api-client';
import { searchForm } from '@nadri/shared/search-form';
import { RefreshCw, Shield } from 'lucide-react';
import { type Ref, useCallback, useImperativeHandle, useMemo, useState } from 'react';
import { Virtualizer } from 'virtua';
import { useSignedIn } from '../../core/account-context';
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
import { UserAvatar } from '../../ui/user-avatar';
import { useCommunities, useCommunitiesState } from '../communities-context';
import { memberAvatarUrl } from '../members/members';
import {
  channelPermissionLabels,
  overridePermissionGroups,
  permissionSourceLabel,
} from '../permission-texts';
import styles from './permission-overrides-editor.module.css';
import { MOVE_RANK, savingRank } from './saving-rank';
import { useSaving } from './use-saving';

/**
 * A row of the list. Roles and members are brought into one shape, so that searching and selecting
 * can treat them alike.
 */
interface OverrideTarget {
  readonly type: 'role' | 'member';
  readonly isEveryone: boolean;
  readonly id: string;
  readonly label: string;
  readonly description: string;
  readonly color: string | null;
  /** Of a member: several may have one name. */
  readonly avatarUrl: string | null;
  /** Has all rights, whatever the rules. */
  readonly isOwner: boolean;
  /** Its rules are also the user's. */
  readonly isOwn: boolean;
}

/** Where else the channel goes. */
export type Move = 'into a category' | 'out of its category' | null;

/** Saves what has been chosen until now, and in between what else is changed about the channel or category. */
export type SaveRights = (update: () => Promise<unknown>, move?: Move) => Promise<void>;

/**
 * Either a category or a channel, never both. The absent one is declared as undefined so that both
 * can be destructured, and the code below decides by the channel's id.
 */
type PermissionOverridesEditorProps = {
  community: Community;
  /** Works also after the editor is gone. */
  saveRights?: Ref<SaveRights>;
} & (
  | { category: CommunityCategory; channel?: undefined }
  | { channel: CommunityChannel; category?: undefined }
);

/** What the user has chosen and not saved yet. */
type Choices = Partial<Record<CommunityPermission, Rule>>;

/**
 * A permission in neither list is inherited, and so is each one when the target has no rule at
 * all. If it were in both, allow would win.
 */
const overrideStateFor = (rule: PermissionOverride | undefined, permission: CommunityPermission): Rule => {
  if (rule?.allow.includes(permission)) return 'allow';
  return rule?.deny.includes(permission) ? 'deny' : 'inherit';
};

/**
 * The type is compared too, since an id alone does not tell whether a role or a member is meant.
 */
const ruleOf = ({ type, id }: OverrideTarget, overrides: readonly PermissionOverride[]) =>
  overrides.find(({ targetType, targetId }) => targetType === type && targetId === id);

/**
 * Names a target in the draft and in the selection, for example "role:helpers". The type is part
 * of it for the same reason as in `ruleOf`.
 */
const keyOf = ({ type, id }: Pick<OverrideTarget, 'type' | 'id'>) => `${type}:${id}`;

/**
 * One request for one target. Lower ranks are sent first, and MOVE_RANK separates what goes before
 * the update from what goes after it.
 */
interface SavingStep {
  readonly rank: number;
  readonly target: OverrideTarget;
  readonly rules: Choices;
}

/** What has been chosen, in the order in which it has to be saved. */
function savingSteps(
  targets: readonly OverrideTarget[],
  choices: Readonly<Record<string, Choices>>,
  overrides: readonly PermissionOverride[],
  leavesCategory: boolean,
): SavingStep[] {
  const stored = (target: OverrideTarget, permission: CommunityPermission) =>
    overrideStateFor(ruleOf(target, overrides), permission);
  // What will hold after saving: the unsaved choice if there is one, otherwise the stored rule.
  const chosen = (target: OverrideTarget, permission: CommunityPermission) =>
    choices[keyOf(target)]?.[permission] ?? stored(target, permission);
  const everyone = targets.find(({ isEveryone }) => isEveryone);

  // Ranks a target's step by one permission that stands for the whole set. The rules must not be
  // empty, as the first key is taken when seeing the channel is not among them.
  const rankOf = (target: OverrideTarget, rules: Choices) => {
    // Without seeing the channel, nobody has any other right in it.
    const decisive = rules.VIEW_CHANNEL ? 'VIEW_CHANNEL' : (Object.keys(rules)[0] as CommunityPermission);
    const change = {
      of: target.isEveryone ? 'everyone' : target.type,
      isOwn: target.isOwn,
      before: stored(target, decisive),
      after: chosen(target, decisive),
    } as const;
    return savingRank(change, everyone ? chosen(everyone, decisive) : 'inherit', leavesCategory);
  };
  // A target gives no step without choices, normally one, and two when the user gives up their own
  // right to manage the channel.
  const steps = targets.flatMap((target) => {
    const rules = choices[keyOf(target)] ?? {};
    // The default means that the right is not being touched. Both 'deny' and 'inherit' count as
    // giving it up, since either may take it away.
    const { MANAGE_CHANNELS = 'allow', ...others } = rules;
    // Whoever takes this right from themselves can save nothing more, just as without seeing the channel.
    const isShutOut = !target.isEveryone && rules.VIEW_CHANNEL === 'deny';
    // If the same set also takes sight of the channel away, nothing is gained by holding one right
    // back, so the set stays whole.
    const isFarewell = target.isOwn && MANAGE_CHANNELS !== 'allow' && !isShutOut;
    const first = isFarewell ? others : rules;
    // With SPEAK and MANAGE_CHANNELS both denied for one's own role, SPEAK is sent at its usual
    // rank and the full set at the very end. The second step repeats SPEAK because a request
    // replaces both lists of the target, and the rules it builds on may have been read before the
    // first step was stored.
    return [
      ...(Object.keys(first).length > 0 ? [{ rank: rankOf(target, first), target, rules: first }] : []),
      ...(isFarewell ? [{ rank: Number.POSITIVE_INFINITY, target, rules }] : []),
    ];
  });
  // The owner has all rights whatever the rules, so choices for them are dropped. The sort is
  // stable: steps of equal rank keep the order of the list, roles before members.
  return steps.filter(({ target }) => !target.isOwner).toSorted((one, next) => one.rank - next.rank);
}

/** The rules that a category or channel sets on top of the community's roles. */
export function PermissionOverridesEditor({
  community,
  category,
  channel,
  saveRights,
}: PermissionOverridesEditorProps) {
  const { api } = useCommunities();
  const { user } = useSignedIn();
  const { id: communityId, ownerId } = community;
  const channelId = channel?.id;
  const categoryId = category?.id;
  /** Whose effective rights are explained. */
  const explainedId = channelId ?? community.channels.find((one) => one.categoryId === categoryId)?.id;
  // Handed to both loaders below, so that a change the store hears of makes them read again.
  const updates = useCommunitiesState((state) => state.updates[communityId]);
  // Used for showing the rules and again while saving. A category's answer gets a sync state of
  // 'synced' so that both answers have one shape.
  const readRules = useCallback(
    () =>
      channelId
        ? api.getChannelPermissionOverrides(communityId, channelId)
        : api
            .getCategoryPermissionOverrides(communityId, categoryId ?? '')
            .then((rules) => ({ syncState: 'synced' as const, ...rules })),
    [api, communityId, categoryId, channelId],
  );
  // Rules and explanations are shown together, so they are read together. A category without
  // channels has nothing to explain by, and its details stay empty.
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
  // Two loaders with their own errors. The editor appears when both have a value, but a save
  // reloads only the rights.
  const { value: rights, error: rightsError, reload } = useLoaded(loadRights, updates);
  const { value: people, error: peopleError, reload: reloadPeople } = useLoaded(loadPeople, updates);
  const [selectedKey, setSelectedKey] = useState<string | null>(null);
  // By target: a channel is often closed to everybody and opened to a role at once.
  const { fields: choices, edit, saved, reset } = useDraft<Record<string, Choices>>({});
  const saving = useSaving(communityId);
  const [query, setQuery] = useState('');
  /** The category whose rules the user was asked about. */
  const [syncedId, setSyncedId] = useState<string | null>(null);

  // Roles come first, in the order of the service, then the members. The list on the page and the
  // order among steps of equal rank follow from this.
  const targets = useMemo<OverrideTarget[]>(() => {
    if (!people) return [];
    const ownRoles = people.members.find(({ userId }) => userId === user.id)?.roles ?? [];
    return [
      ...people.roles.map(({ id, name, color, isEveryone }) => ({
        type: 'role' as const,
        id,
        label: isEveryone ? '@everyone' : name,
        description: isEveryone ? 'Все участники сообщества' : 'Роль сообщества',
        color,
        avatarUrl: null,
        isEveryone,
        isOwner: false,
        isOwn: isEveryone || ownRoles.some((role) => role.id === id),
      })),
      ...people.members.map((member) => ({
        type: 'member' as const,
        id: member.userId,
        label: member.displayName,
        description: member.userId === ownerId ? 'Владелец сообщества' : 'Индивидуальные права',
        color: null,
        avatarUrl: memberAvatarUrl(member),
        isEveryone: false,
        isOwner: member.userId === ownerId,
        isOwn: member.userId === user.id,
      })),
    ];
  }, [people, ownerId, user.id]);
  // The description is searched as well, so "Владелец сообщества" finds the owner. Both sides go
  // through `searchForm` so that they are compared in the same form.
  const shown = useMemo(() => {
    const wanted = searchForm(query);
    return targets.filter(({ label, description }) => searchForm(`${label} ${description}`).includes(wanted));
  }, [targets, query]);

  // The order is: the update, if it goes first; a fresh reading; the early steps; otherwise the
  // update here; the late steps; and the reading back. An error at any point ends the save and
  // leaves the draft whole, so that trying again sends everything that was chosen.
  const save: SaveRights = async (update, move = null) => {
    // Whoever doesn't own the community may be about to shut themselves out.
    const isUpdateFirst = !move && user.id !== ownerId;
    // With a move the update can't go first, since some rules have to be in place before the
    // channel changes its category. The owner keeps their rights whatever the rules, so for them
    // it waits in the middle too.
    if (isUpdateFirst) await update();
    // Somebody else may have changed the rules since they were read, and this computer may have slept: what was not chosen
    // here stays as it is now.
    const { overrides } = Object.keys(choices).length > 0 ? await readRules() : { overrides: [] };
    // Ranks are worked out from the fresh rules, not from those on the page. With an empty draft
    // there are no steps, and only the update is sent.
    const steps = savingSteps(targets, choices, overrides, move === 'out of its category');
    // Sends the complete rule of one target, made of its choices and of what is stored in
    // `current`. Passing an outdated list would write old rules back.
    const saveStep = async ({ target, rules }: SavingStep, current: readonly PermissionOverride[]) => {
      const stored = ruleOf(target, current);
      // Collects the permissions that end up with the given rule. If VIEW_CHANNEL is stored as
      // denied and the user denies SPEAK, the deny list holds both and the allow list stays as it
      // was. An inherited permission gets into neither list, which is how a rule is removed.
      const withRule = (rule: Rule) =>
        COMMUNITY_PERMISSIONS.filter(
          (permission) => (rules[permission] ?? overrideStateFor(stored, permission)) === rule,
        );
      const { type: targetType, id: targetId } = target;
      const override = { targetType, targetId, allow: withRule('allow'), deny: withRule('deny') };
      if (channelId) await api.updateChannelPermissionOverride(communityId, channelId, override);
      else await api.updateCategoryPermissionOverride(communityId, categoryId ?? '', override);
    };
    // One request at a time, as the ranks mean nothing if a later step can overtake an earlier
    // one.
    for (const step of steps.filter(({ rank }) => rank < MOVE_RANK)) await saveStep(step, overrides);
    if (!isUpdateFirst) await update();
    // The two filters leave out a rank equal to MOVE_RANK, so no step may have it: it marks the
    // place of the update itself.
    const later = steps.filter(({ rank }) => rank > MOVE_RANK);
    // A channel that leaves its category may take the rules of that along.
    const current = later.length > 0 ? (await readRules()).overrides : [];
    for (const step of later) await saveStep(step, current);
    // Until they have been read again, the old rules would return.
    if (steps.length > 0 && (await reload())) saved(choices);
  };
  // Without a list of dependencies the function is replaced at each render, so the dialog always
  // calls one that knows the latest choices. A save that is already running keeps its own and
  // needs no mounted editor.
  useImperativeHandle(saveRights, () => save);

  if (!people || !rights) {
    // Either reading may have failed, so one error is shown and the retry repeats both.
    const error = rightsError ?? peopleError;
    if (!error) return <LoadingText>Загрузка</LoadingText>;
    return <Notice tone="error" title={error} onRetry={() => Promise.all([reload(), reloadPeople()])} />;
  }
  const everyoneId = people.roles.find(({ isEveryone }) => isEveryone)?.id;
  // Without one, nothing would take the place of the deleted rules, and a closed channel would open.
  const parentId = community.categories.find(({ id }) => id === channel?.categoryId)?.id;
  const selected =
    targets.find((target) => keyOf(target) === selectedKey) ?? targets.find(({ id }) => id === everyoneId);
  // Replaces the channel's own rules by those of its category. The check comes first because
  // deleting the rules of a channel that has left the category could open it. The error thrown
  // here is left to the confirming dialog.
  const sync = async () => {
    // Here, too, the page may know nothing yet of what somebody else has changed.
    const { channels } = (await api.getCommunity(communityId)).community;
    if (!channels.some((one) => one.id === channelId && one.categoryId === parentId)) {
      throw new UserError('Канал больше не относится к этой категории.');
    }
    await api.syncChannelPermissions(communityId, channelId ?? '');
    // The choices were made on top of the rules that are now deleted. If they stayed, the next
    // save would give the channel its own rules again.
    reset();
    await reload();
  };
  // A choice is written under the key of the selected target, and those of other targets stay
  // beside it. The form's own button has nothing else to change, so it passes an empty update. The
  // question about synchronizing is open only while the category asked about is still the parent,
  // so it closes by itself when the channel moves.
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
                {target.type === 'role' ? (
                  <Shield aria-hidden="true" />
                ) : (
                  <UserAvatar userId={target.id} avatarUrl={target.avatarUrl} label="" size="sm" />
                )}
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
            target={selected}
            stored={ruleOf(selected, rights.overrides)}
            choices={choices[keyOf(selected)] ?? {}}
            onChoose={(chosen) => edit({ [keyOf(selected)]: chosen })}
            details={rights.details}
            type={channel?.type ?? 'category'}
            saving={saving}
            onSave={() => void saving.run(() => save(async () => {}))}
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

/**
 * Rules and choices are those of the selected target alone, while the details describe the
 * signed-in user's rights, whichever target is selected.
 */
interface RuleFormProps {
  target: OverrideTarget;
  stored: PermissionOverride | undefined;
  choices: Choices;
  onChoose: (choices: Choices) => void;
  details: Awaited<
    ReturnType<ReturnType<typeof useCommunities>['api']['getEffectiveChannelPermissions']>
  >['details'];
  type: 'text' | 'voice' | 'category';
  saving: { busy: boolean; error: string | null };
  onSave: () => void;
}

function RuleForm({ target, stored, choices, onChoose, details, type, saving, onSave }: RuleFormProps) {
  // The unsaved choice comes before the stored rule, so the form shows what saving would lead to.
  const ruleFor = (permission: CommunityPermission) =>
    choices[permission] ?? overrideStateFor(stored, permission);
  // Reports the whole set of the target's choices, with this permission put in or taken out.
  const choose = (permission: CommunityPermission, rule: Rule) => {
    const { [permission]: _, ...others } = choices;
    // Going back to the stored rule removes the choice. With "deny" stored, choosing "allow" gives
    // one entry, and choosing "deny" again gives an empty set, for which no request is sent.
    const isStored = rule === overrideStateFor(stored, permission);
    onChoose(isStored ? others : { ...others, [permission]: rule });
  };
  // Looks at stored rules as well as chosen ones, and only for a target whose rules also apply to
  // the user. Inheriting doesn't bring up the notice, as the result then depends on other rules.
  const locksOut =
    target.isOwn && (ruleFor('VIEW_CHANNEL') === 'deny' || ruleFor('MANAGE_CHANNELS') === 'deny');
  return (
    <>
      <h4>
        <bdi>{target.label}</bdi>
      </h4>
      <p>Наследование использует роли сообщества и права категории; правило канала применяется последним.</p>
      {overridePermissionGroups(type).map(({ title, permissions }) => (
        // A newer choice could reach the service before the one that is being saved.
        <section key={title} inert={saving.busy}>
          <h5>{title}</h5>
          {permissions.map((permission) => {
            // Missing when there is no channel to explain by, or no entry for this permission. The
            // result for the user is then left out, and the rule can still be chosen.
            const detail = details.find((one) => one.permission === permission);
            return (
              <div key={permission} className={styles.rule}>
                <span>{channelPermissionLabels[permission]}</span>
                <RuleChoice
                  label={channelPermissionLabels[permission]}
                  value={ruleFor(permission)}
                  onChange={(rule) => choose(permission, rule)}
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
      {saving.error && <Notice tone="error" title={saving.error} />}
      <Button look="primary" busy={saving.busy} disabled={target.isOwner} onClick={onSave}>
        Сохранить права
      </Button>
    </>
  );
}
