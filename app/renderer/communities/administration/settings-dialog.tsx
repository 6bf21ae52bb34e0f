/*
 * Draws the settings of a community as a dialog with tabs for its main data, members, roles and,
 * for those who may manage members, its bans. Roles and bans are read through `useLoaded`, which
 * gets a loader and the community's entry in `updates`. The main data are edited as a local draft,
 * and of these only what differs from the community is sent. Writes go through `useSaving`, whose
 * separate instances keep their own busy state and error. Deleting opens a second dialog over this
 * one, and its success closes both.
 */
import type { Community, CommunityRolePolicy } from '@nadri/api-client';
import { ShieldCheck } from 'lucide-react';
import { type FormEvent, useCallback, useState } from 'react';
import { useDraft } from '../../core/forms/use-draft';
import { useLoaded } from '../../core/forms/use-loaded';
import { absoluteApiUrl } from '../../core/service-url';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { EmptyState } from '../../ui/empty-state';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { PersonRow } from '../../ui/person-row';
import { LoadingText } from '../../ui/skeleton';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../ui/tabs';
import { TextArea } from '../../ui/text-area';
import { LetterAvatar } from '../../ui/user-avatar';
import { useCommunities, useCommunitiesState } from '../communities-context';
import type { CommunityDialogProps } from '../community-dialog';
import { communityInitials, isNameTyped } from '../community-texts';
import { CommunityMembersList } from '../members/members-list';
import styles from './administration.module.css';
import { AvatarButtons } from './avatar-buttons';
import { RolesPanel } from './roles-panel';
import { useSaving } from './use-saving';

export function SettingsDialog({ community, onClose }: CommunityDialogProps<'settings'>) {
  const { api } = useCommunities();
  const { id: communityId } = community;
  const updates = useCommunitiesState((state) => state.updates[communityId]);
  // Stays the same function until the client or the community changes, so `useLoaded` isn't handed
  // a new loader on each render.
  const load = useCallback(() => api.getRoles(communityId), [api, communityId]);
  const { value: policy, error, reload } = useLoaded<CommunityRolePolicy>(load, updates);
  // Decides about both the tab and its content, so neither is there without the other, and the
  // bans aren't requested for somebody who may not manage members.
  const managesMembers = community.currentMember.effectivePermissions.includes('MANAGE_MEMBERS');
  // `open` is constant: the dialog shows for as long as it is mounted. Closing it merely calls
  // `onClose`, and the parent has to take it away.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className={styles.settings ?? ''} mobilePresentation="full-height">
        <DialogHeader title="Настройки сообщества">
          Роли объединяют разрешения. Роль с большей позицией имеет более высокий приоритет управления.
        </DialogHeader>
        <Tabs defaultValue="overview" className={styles.tabs ?? ''}>
          <TabsList>
            <TabsTrigger value="overview">Обзор</TabsTrigger>
            <TabsTrigger value="members">Участники</TabsTrigger>
            <TabsTrigger value="roles">Роли</TabsTrigger>
            {managesMembers && <TabsTrigger value="bans">Заблокированные</TabsTrigger>}
          </TabsList>
          {/* All stay mounted, so that nothing typed is lost. */}
          <TabsContent value="overview" keepMounted className={styles.panel ?? ''}>
            <Overview community={community} onClose={onClose} />
          </TabsContent>
          <TabsContent value="members" className={styles.members ?? ''}>
            <CommunityMembersList communityId={communityId} onOpenProfile={onClose} />
          </TabsContent>
          <TabsContent value="roles" className={styles.panel ?? ''}>
            {error && <Notice tone="error" title={error} onRetry={reload} />}
            {!policy && !error && <LoadingText>Загрузка</LoadingText>}
            {policy && <RolesPanel communityId={communityId} policy={policy} reload={reload} />}
          </TabsContent>
          {managesMembers && (
            <TabsContent value="bans" className={styles.panel ?? ''}>
              <Bans communityId={communityId} />
            </TabsContent>
          )}
        </Tabs>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Text, upload and removal of the picture all pass through `change`, so each of them counts as
 * done only when the community has been read again.
 */
function Overview({ community, onClose }: { community: Community; onClose: () => void }) {
  const communities = useCommunities();
  const { api } = communities;
  const { id: communityId, avatar } = community;
  // A missing description becomes '' for the text area; `submit` turns blank text back into null,
  // so an untouched empty field doesn't count as a change.
  const { fields, edit, saved } = useDraft({
    name: community.name,
    description: community.description ?? '',
  });
  // Two instances, so that an upload doesn't make the save button busy and a failed picture is
  // reported beside the picture instead of above the buttons.
  const saving = useSaving(communityId);
  const picture = useSaving(communityId);
  const [isDeleting, setDeleting] = useState(false);
  const reload = async () => {
    // Awaited, because `submit` looks at the stored record right after its save. The list of
    // communities is reloaded without waiting, so it doesn't prolong the busy state.
    await communities.refresh(communityId);
    void communities.reload();
  };
  // Returns a function and starts nothing yet; `run` calls it. When the request throws, the reload
  // is skipped and the error goes on to `run`.
  const change = (request: () => Promise<unknown>) => async () => {
    await request();
    await reload();
  };

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // A name of nothing but spaces becomes '' and ends the submit, by the same test that disables
    // the button.
    const name = fields.name.trim();
    if (!name) return;
    // Null stands for no description, as in the comparison below. Clearing 'Hello' therefore sends
    // `description: null`, while typing two spaces into an empty field adds nothing to the
    // changes, since null equals null.
    const description = fields.description.trim() || null;
    // Another admin may be changing the rest.
    const changes = {
      ...(name !== community.name && { name }),
      ...(description !== (community.description ?? null) && { description }),
    };
    // When just the name was edited, `changes` holds `name` alone, because spreading `false` adds
    // no key. With nothing edited it is an empty object, and the request is still made.
    const isSaved = await saving.run(change(() => api.updateCommunity(communityId, changes)));
    // Until they have been read again, the old values would return.
    if (isSaved && communities.state.getState().records[communityId] !== community) saved(fields);
  };
  // The delete dialog stands beside the form, not inside it: it has a form of its own, and React
  // passes a submit event up through the component tree, where this form's `onSubmit` would save
  // as well.
  return (
    <>
      <form className={styles.form} onSubmit={submit}>
        <header className={styles.card}>
          <h3>Обзор</h3>
          <p className={styles.note}>Основные данные и оформление сообщества.</p>
        </header>
        <div className={styles.avatar}>
          <LetterAvatar
            id={communityId}
            letters={communityInitials(fields.name)}
            avatarUrl={absoluteApiUrl(avatar) ?? null}
            label={community.name}
            className={styles.community ?? ''}
          />
          <AvatarButtons
            hasAvatar={!!avatar}
            busy={picture.busy}
            uploadLabel={avatar ? 'Заменить аватар' : 'Загрузить аватар'}
            onUpload={(file) => void picture.run(change(() => api.uploadCommunityAvatar(communityId, file)))}
            onRemove={() => void picture.run(change(() => api.removeCommunityAvatar(communityId)))}
          />
        </div>
        {picture.error && <Notice tone="error" title={picture.error} />}
        <Field
          label="Название"
          required
          maxLength={100}
          value={fields.name}
          onChange={(event) => edit({ name: event.target.value })}
        />
        <TextArea
          label="Описание"
          rows={4}
          maxLength={1000}
          value={fields.description}
          onChange={(description) => edit({ description })}
        />
        {saving.error && <Notice tone="error" title={saving.error} />}
        <DialogFooter>
          {community.currentMember.isOwner && (
            <Button look="danger" className={styles.aside ?? ''} onClick={() => setDeleting(true)}>
              Удалить сообщество
            </Button>
          )}
          <Button type="submit" look="primary" busy={saving.busy} disabled={!fields.name.trim()}>
            Сохранить
          </Button>
        </DialogFooter>
      </form>
      {isDeleting && (
        <DeleteCommunityDialog community={community} onClose={() => setDeleting(false)} onDeleted={onClose} />
      )}
    </>
  );
}

interface DeleteCommunityDialogProps {
  community: Community;
  /**
   * Leaves only this dialog; the settings below stay open.
   */
  onClose: () => void;
  /**
   * Called after a successful deletion. `Overview` passes the closing of the whole settings dialog
   * here, as there is nothing left to set.
   */
  onDeleted: () => void;
}

/**
 * Deletes through `changes` and not through `api` as the other saves do, and reads nothing again
 * afterwards. If the dialog has been left before the request fails, `useSaving` reports the
 * failure with the text given here.
 */
function DeleteCommunityDialog({ community, onClose, onDeleted }: DeleteCommunityDialogProps) {
  const { changes } = useCommunities();
  const [typed, setTyped] = useState('');
  const { busy, error, run } = useSaving(community.id, 'Не удалось удалить сообщество');
  // Governs the button, the submit and the mark of a wrong entry. An empty field isn't marked, and
  // `|| undefined` leaves the attribute out instead of setting it to false.
  const isTyped = isNameTyped(typed, community.name);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!isTyped) return;
    // After a failure the dialog stays open with the error at the field and the typed name kept,
    // so that it can be tried again.
    if (await run(() => changes.deleteCommunity(community.id, community.name))) onDeleted();
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent forceOverlay mobilePresentation="form">
        <DialogHeader title="Удалить сообщество?">
          Каналы, сообщения, приглашения, роли и профили будут удалены безвозвратно.
        </DialogHeader>
        <form className={styles.form} onSubmit={submit}>
          <Field
            label={`Введите «${community.name}»`}
            autoComplete="off"
            value={typed}
            aria-invalid={(typed !== '' && !isTyped) || undefined}
            error={error}
            onChange={(event) => setTyped(event.target.value)}
          />
          <DialogFooter>
            <Button type="submit" look="danger-solid" busy={busy} disabled={!isTyped}>
              Удалить сообщество
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Both formatters are made once for the module, as creating one costs far more than using it. The
 * start of a ban is shown as a day, its end with the time too.
 */
const day = new Intl.DateTimeFormat('ru-RU');
const moment = new Intl.DateTimeFormat('ru-RU', { dateStyle: 'short', timeStyle: 'medium' });

function Bans({ communityId }: { communityId: string }) {
  const { api } = useCommunities();
  const updates = useCommunitiesState((state) => state.updates[communityId]);
  const load = useCallback(() => api.getBans(communityId), [api, communityId]);
  const { value, error: loadError, reload } = useLoaded(load, updates);
  // One busy state serves all rows: while one person is being unbanned, the buttons of the others
  // are disabled as well.
  const { busy, error, run } = useSaving(communityId);
  // An error of unbanning is shown before one of loading, and retrying reads the list again in
  // either case. In a row an empty reason counts as none given, and an unknown creator is filtered
  // out: three parts are then joined by two dots, with none left at the end.
  return (
    <>
      {(error ?? loadError) && <Notice tone="error" title={error ?? loadError ?? ''} onRetry={reload} />}
      {!value && !loadError && <LoadingText>Загрузка</LoadingText>}
      {value?.bans.length === 0 && (
        <EmptyState icon={<ShieldCheck />} title="Нет блокировок">
          Постоянные и активные временные блокировки появятся здесь.
        </EmptyState>
      )}
      {value?.bans.map(({ userId, user, reason, createdAt, expiresAt, createdBy }) => (
        <PersonRow
          key={userId}
          userId={userId}
          avatarUrl={absoluteApiUrl(user.avatarUrl) ?? null}
          name={user.displayName}
          detail={
            <span className={styles.ban}>
              {[
                reason || 'Причина не указана',
                day.format(new Date(createdAt)),
                expiresAt ? `до ${moment.format(new Date(expiresAt))}` : 'навсегда',
                createdBy?.displayName,
              ]
                .filter(Boolean)
                .join(' · ')}
            </span>
          }
        >
          <Button
            small
            disabled={busy}
            aria-label={`Разблокировать ${user.displayName}`}
            onClick={() =>
              void run(async () => {
                await api.unbanMember(communityId, userId);
                // Part of the same action as the unbanning, so the list is asked for again only
                // after that has succeeded.
                await reload();
              })
            }
          >
            Разблокировать
          </Button>
        </PersonRow>
      ))}
    </>
  );
}
