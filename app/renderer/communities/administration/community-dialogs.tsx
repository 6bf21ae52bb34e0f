/*
 * Chooses the dialog that belongs to the requested kind and renders it with the open community.
 * Creating a community is handled first, since it needs no open one; then a dialog whose channel
 * or category has left the community is closed, and the rest are looked up by kind. The
 * confirmations for leaving and deleting stand here too and pass their changes through
 * useToldFailure together with a title for the failure.
 */
import { LogOut, Trash2 } from 'lucide-react';
import { type ComponentType, useEffect, useState } from 'react';
import { ConfirmDialog } from '../../ui/alert-dialog';
import { tellingCategory } from '../channel-order';
import { openCommunityOf } from '../communities';
import { useCommunities, useCommunitiesState } from '../communities-context';
import { isLastTextChannel } from '../community-changes';
import type { CommunityDialog, CommunityDialogProps } from '../community-dialog';
import { MembersDialog } from '../members/members-dialog';
import styles from './administration.module.css';
import { CategoryDialog } from './category-dialog';
import { ChannelDialog, NewChannelDialog, RenameChannelDialog } from './channel-dialogs';
import { CreateCommunityDialog } from './create-community-dialog';
import { InviteDialog } from './invite-dialog';
import { NotificationsDialog } from './notifications-dialog';
import { ProfileDialog } from './profile-dialog';
import { SettingsDialog } from './settings-dialog';
import { useToldFailure } from './use-saving';
import { VoiceChannelSheet } from './voice-channel-sheet';

/**
 * The creation dialog takes no community, so it is rendered before the lookup and has no entry in
 * the table.
 */
type Kinds = Exclude<CommunityDialog['kind'], 'create-community'>;

/**
 * The mapped type demands one component for each kind, with the props of that kind, so a new kind
 * without an entry does not compile. The dialogs declared further down can be named here because
 * function declarations are hoisted.
 */
const contents: { [Kind in Kinds]: ComponentType<CommunityDialogProps<Kind>> } = {
  members: MembersDialog,
  settings: SettingsDialog,
  profile: ProfileDialog,
  notifications: NotificationsDialog,
  invite: InviteDialog,
  category: CategoryDialog,
  'new-channel': NewChannelDialog,
  'rename-channel': RenameChannelDialog,
  'channel-settings': ChannelDialog,
  'voice-channel': VoiceChannelSheet,
  leave: LeaveDialog,
  'delete-category': DeleteCategoryDialog,
  'delete-channel': DeleteChannelDialog,
};

interface CommunityDialogsProps {
  dialog: CommunityDialog | null;
  onClose: () => void;
}

/** Each dialog exists while it is open, so it begins with what is stored. */
export function CommunityDialogs({ dialog, onClose }: CommunityDialogsProps) {
  const community = useCommunitiesState(openCommunityOf);
  if (!dialog) return null;
  if (dialog.kind === 'create-community') return <CreateCommunityDialog onClose={onClose} />;
  if (!community) return null;
  // Falsy for a dialog that names no channel or category, such as the one for a new category; such
  // a dialog is not checked for a deleted subject.
  const subject =
    ('channel' in dialog && dialog.channel && { list: community.channels, id: dialog.channel.id }) ||
    ('category' in dialog && dialog.category && { list: community.categories, id: dialog.category.id });
  // Compares ids only, so a rename by somebody else leaves the dialog open and only a removal
  // closes it.
  if (subject && !subject.list.some(({ id }) => id === subject.id)) return <Gone onClose={onClose} />;
  // TypeScript cannot connect the kind with the component found under it, hence the casts here and
  // below. The type of the table is what keeps the pairs right.
  const Content = contents[dialog.kind] as ComponentType<CommunityDialogProps<Kinds>>;
  return <Content community={community} dialog={dialog as never} onClose={onClose} />;
}

/** Somebody has deleted what the dialog was about. */
function Gone({ onClose }: { onClose: () => void }) {
  // Closing changes the state of a parent, which must not happen during rendering, so it waits for
  // the effect.
  useEffect(onClose, [onClose]);
  return null;
}

function LeaveDialog({ community, onClose }: CommunityDialogProps<'leave'>) {
  const { changes } = useCommunities();
  const [waitsFor, setWaitsFor] = useState('');
  const tellFailure = useToldFailure(community.id, 'Не удалось покинуть сообщество');
  // Runs when the dialog goes away, after a successful leave as well as after a cancel, so
  // giveUpLeaving has to cope with there being nothing left to give up.
  useEffect(() => () => changes.giveUpLeaving(), [changes]);
  // The change reports through setWaitsFor what it is waiting for, and that text is shown in the
  // dialog. It is cleared however the attempt ends, so that a retry starts without the old text.
  const leave = () =>
    tellFailure(() => changes.leaveCommunity(community.id, setWaitsFor)).finally(() => setWaitsFor(''));
  return (
    <ConfirmDialog
      open
      danger
      icon={<LogOut size={20} />}
      title="Покинуть сообщество?"
      confirmLabel="Покинуть сообщество"
      onConfirm={leave}
      onClose={onClose}
    >
      Вы потеряете доступ ко всем каналам, но сможете вступить снова по действующему приглашению.
      {waitsFor && <output className={styles.waiting}>{waitsFor}</output>}
    </ConfirmDialog>
  );
}

function DeleteCategoryDialog({ community, dialog, onClose }: CommunityDialogProps<'delete-category'>) {
  const { changes } = useCommunities();
  const { id, name } = dialog.category;
  const tellFailure = useToldFailure(community.id, 'Не удалось удалить категорию');
  return (
    <ConfirmDialog
      open
      danger
      icon={<Trash2 size={20} />}
      title={`Удалить категорию «${name}»?`}
      confirmLabel="Удалить"
      onConfirm={() => tellFailure(() => changes.deleteCategory(community.id, id))}
      onClose={onClose}
    >
      Каналы не будут удалены. Они сохранят относительный порядок и переместятся в список без категории.
    </ConfirmDialog>
  );
}

/**
 * The warning about the last text channel is tested first; only then does the type decide between
 * the voice text and the general one.
 */
function DeleteChannelDialog({ community, dialog, onClose }: CommunityDialogProps<'delete-channel'>) {
  const { changes } = useCommunities();
  const { channel } = dialog;
  const category = tellingCategory(community, channel);
  const tellFailure = useToldFailure(community.id, 'Не удалось удалить канал');
  return (
    <ConfirmDialog
      open
      danger
      icon={<Trash2 size={20} />}
      title={`Удалить канал «${channel.name}»?`}
      confirmLabel="Удалить"
      onConfirm={() => tellFailure(() => changes.deleteChannel(channel))}
      onClose={onClose}
    >
      {category && `Категория «${category}». `}
      {isLastTextChannel(community.channels, channel.id)
        ? 'Это последний текстовый канал, доступный владельцу. После удаления в сообществе не останется текстовых каналов.'
        : channel.type === 'voice'
          ? 'Все участники будут немедленно отключены от голосовой комнаты.'
          : 'Выбранный канал исчезнет у всех участников сообщества.'}
    </ConfirmDialog>
  );
}
