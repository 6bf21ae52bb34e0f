/*
 * Creates, renames and configures channels through one shared form. ChannelForm holds the name
 * field, the submit and the busy and error state, while the dialogs keep the drafts and pass in a
 * save function. The two dialogs with a category choice check it against the current community
 * before they send anything; if it has gone, they change the draft and throw, so the user sees the
 * new place before pressing again. The settings dialog also hands its channel update to the
 * permission editor's save function when there is one.
 */
import type { Community, CommunityChannel } from '@nadri/api-client';
import { type FormEvent, type ReactNode, useRef, useState } from 'react';
import { useDraft } from '../../core/forms/use-draft';
import { useIsLeft } from '../../core/forms/use-is-left';
import { usePageActions } from '../../core/page-actions';
import { UserError } from '../../core/user-error';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { Select } from '../../ui/select';
import { sortedCategories } from '../channel-order';
import { openChannelOf } from '../communities';
import { useCommunities } from '../communities-context';
import type { CommunityDialogProps } from '../community-dialog';
import { channelRowId } from '../sidebar/channel-row';
import styles from './administration.module.css';
import { PermissionOverridesEditor, type SaveRights } from './permission-overrides-editor';
import { useSaving } from './use-saving';

/**
 * Stands for a null category among the options, whose other values are category ids.
 * CategorySelect turns it back into null, so it does not get into a draft.
 */
const WITHOUT_CATEGORY = '__without_category__';

/** The category may have been closed, and other places be open to everybody. */
const categoryGoneText = 'Выбранной категории больше нет. Проверьте, где окажется канал, и нажмите ещё раз.';

const types = [
  { value: 'text', label: 'Текстовый' },
  { value: 'voice', label: 'Голосовой' },
] as const;

interface ChannelFormProps {
  communityId: string;
  title: string;
  hint: string;
  name: string;
  saveLabel: string;
  onName: (name: string) => void;
  onSave: () => Promise<unknown>;
  onClose: () => void;
  /** Has the focus afterwards, wherever it has moved to. */
  channelId?: string;
  /** More fields under the name. */
  children?: ReactNode;
  /** Under the form. */
  rights?: ReactNode;
}

function ChannelForm({
  communityId,
  title,
  hint,
  name,
  saveLabel,
  onName,
  onSave,
  onClose,
  channelId,
  children,
  rights,
}: ChannelFormProps) {
  const { busy, error, run } = useSaving(communityId);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // A blank name does not reach onSave. onClose waits for a truthy result of run, so after a
    // failed save the form stays open with what was typed.
    if (name.trim() && (await run(onSave))) onClose();
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        className={rights ? (styles.wide ?? '') : ''}
        mobilePresentation={rights ? 'full-height' : 'form'}
        finalFocus={() => (channelId && document.getElementById(channelRowId(channelId))) || true}
      >
        <div className={styles.scroll}>
          <DialogHeader title={title}>{hint}</DialogHeader>
          <form className={styles.form} onSubmit={submit}>
            <Field
              label="Название"
              maxLength={100}
              value={name}
              error={error}
              onChange={(event) => onName(event.target.value)}
            />
            {children}
            <DialogFooter>
              <Button look="quiet" onClick={onClose}>
                Отмена
              </Button>
              <Button type="submit" look="primary" busy={busy} disabled={!name.trim()}>
                {saveLabel}
              </Button>
            </DialogFooter>
          </form>
          {rights && (
            <section className={styles.rights} inert={busy}>
              {rights}
            </section>
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Null counts as present, since a channel may stand outside the categories.
 */
const isThere = ({ categories }: Community, categoryId: string | null) =>
  categoryId === null || categories.some(({ id }) => id === categoryId);

interface CategorySelectProps {
  community: Community;
  value: string | null;
  onChange: (categoryId: string | null) => void;
}

/**
 * When the chosen category has vanished, this shows the option without a category although the
 * draft still holds the old id. The saves catch that difference with isThere before they send the
 * draft.
 */
function CategorySelect({ community, value, onChange }: CategorySelectProps) {
  const options = [
    { value: WITHOUT_CATEGORY, label: 'Без категории' },
    ...sortedCategories(community).map(({ id, name }) => ({ value: id, label: name })),
  ];
  return (
    <Select
      label="Категория"
      value={(isThere(community, value) && value) || WITHOUT_CATEGORY}
      options={options}
      onChange={(chosen) => onChange(chosen === WITHOUT_CATEGORY ? null : chosen)}
    />
  );
}

export function NewChannelDialog({ community, dialog, onClose }: CommunityDialogProps<'new-channel'>) {
  const communities = useCommunities();
  const { openChannel } = usePageActions();
  const [fields, setFields] = useState({ name: '', type: dialog.type, categoryId: dialog.categoryId });
  const isLeft = useIsLeft();
  const create = async () => {
    // Reads the state anew at each call, so the comparison after the request notices a channel
    // that was opened while it ran.
    const shownChannel = () => openChannelOf(communities.state.getState())?.id;
    const before = shownChannel();
    if (!isThere(community, fields.categoryId)) {
      // Brings the draft in line with what the select already shows. A second press then creates
      // the channel without a category, which the user has been told to check.
      setFields({ ...fields, categoryId: null });
      throw new UserError(categoryGoneText);
    }
    const channelId = await communities.changes.createChannel(community.id, fields);
    // A user who has gone elsewhere in the meantime stays there.
    if (!isLeft() && shownChannel() === before) openChannel(community.id, channelId);
  };
  return (
    <ChannelForm
      communityId={community.id}
      title="Создать канал"
      hint="Выберите тип канала и его место в структуре сообщества."
      saveLabel="Создать"
      name={fields.name}
      onName={(name) => setFields({ ...fields, name })}
      onSave={create}
      onClose={onClose}
    >
      <div className={styles.pair}>
        <Select
          label="Тип"
          value={fields.type}
          options={types}
          onChange={(type) => setFields({ ...fields, type })}
        />
        <CategorySelect
          community={community}
          value={fields.categoryId}
          onChange={(categoryId) => setFields({ ...fields, categoryId })}
        />
      </div>
    </ChannelForm>
  );
}

/**
 * Prefers the channel as the community has it now to the copy the dialog was opened with, and
 * falls back to that copy when the id is no longer in the list.
 */
const currentChannel = ({ channels }: Community, channel: CommunityChannel) =>
  channels.find(({ id }) => id === channel.id) ?? channel;

export function RenameChannelDialog({ community, dialog, onClose }: CommunityDialogProps<'rename-channel'>) {
  const { changes } = useCommunities();
  const channel = currentChannel(community, dialog.channel);
  const { fields, edit } = useDraft({ name: channel.name });
  return (
    <ChannelForm
      communityId={community.id}
      title="Переименовать канал"
      hint="Введите новое название канала."
      saveLabel="Сохранить"
      name={fields.name}
      onName={(name) => edit({ name })}
      channelId={channel.id}
      onSave={() => changes.updateChannel(channel, { name: fields.name.trim() })}
      onClose={onClose}
    />
  );
}

export function ChannelDialog({ community, dialog, onClose }: CommunityDialogProps<'channel-settings'>) {
  const communities = useCommunities();
  const channel = currentChannel(community, dialog.channel);
  // Stored positions count from 0 and the field counts from 1, so a stored 2 is shown as 3. The
  // draft keeps text, which lets the field be empty while somebody types.
  const { fields, edit } = useDraft({
    name: channel.name,
    categoryId: channel.categoryId,
    position: String(channel.position + 1),
  });
  const rights = useRef<SaveRights>(null);
  const save = async () => {
    const { categoryId } = fields;
    if (!isThere(community, categoryId)) {
      // Goes back to the category the channel is in now, not to none: a second press without
      // another choice then leaves the channel where it is.
      edit({ categoryId: channel.categoryId });
      throw new UserError(categoryGoneText);
    }
    const name = fields.name.trim();
    // Turns the field back into a position from 0: '3' gives 2 and '2.7' gives 1. An empty field
    // or '0' is taken as 1 and gives 0, and '-4' would give -5 but is raised to 0.
    const position = Math.max(0, Math.trunc(Number(fields.position) || 1) - 1);
    const isElsewhere = categoryId !== channel.categoryId;
    // Another category counts as a move even if the number stays the same. Going from position 2
    // of one category to position 2 of another sends both categoryId and position, while a mere
    // rename sends the name alone.
    const isMoved = isElsewhere || position !== channel.position;
    const changes = {
      name,
      // Somebody may just have moved the channel into a closed category: its old one would open it again.
      ...(isElsewhere && { categoryId }),
      ...(isMoved && { position }),
    };
    // Makes no channel request when name, category and position are unchanged, so that saving only
    // the rights leaves the channel itself alone.
    const update = async () => {
      if (isMoved || name !== channel.name) await communities.changes.updateChannel(channel, changes);
    };
    // Tells the saving of the rights how the channel moves. Null means that it keeps its category;
    // a null categoryId that differs from the stored one means that it leaves its category.
    const move = isElsewhere ? (categoryId ? 'into a category' : 'out of its category') : null;
    await (rights.current ? rights.current(update, move) : update());
  };
  return (
    <ChannelForm
      communityId={community.id}
      title="Настройки канала"
      hint="Измените название, категорию или позицию канала."
      saveLabel="Сохранить"
      name={fields.name}
      onName={(name) => edit({ name })}
      channelId={channel.id}
      onSave={save}
      onClose={onClose}
      rights={
        <>
          <h3>Права доступа</h3>
          <p className={styles.note}>Правила канала применяются поверх прав его категории.</p>
          <PermissionOverridesEditor community={community} channel={channel} saveRights={rights} />
        </>
      }
    >
      <div className={styles.pair}>
        <Select label="Тип" disabled value={channel.type} options={types} onChange={() => undefined} />
        <CategorySelect
          community={community}
          value={fields.categoryId}
          onChange={(categoryId) => edit({ categoryId })}
        />
        <Field
          label="Позиция"
          type="number"
          min={1}
          step={1}
          value={fields.position}
          onChange={(event) => edit({ position: event.target.value })}
        />
      </div>
    </ChannelForm>
  );
}
