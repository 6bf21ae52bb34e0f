/*
 * Puts the sidebar together: the rail of communities beside the header, errors, channels and voice
 * panel of the selected one. The selected id and the loaded record are separate pieces of the
 * communities store, so the parts have to cope with a selection whose record isn't there yet. The
 * open dialog is held here, and the parts below open one through OpenDialogContext. It is stored
 * with the community it was opened in, and is dropped when the selection moves on, except for the
 * dialog that creates a community.
 */
import { AudioLines, BellOff, FolderPlus, Plus, Settings, Users } from 'lucide-react';
import { type ReactNode, useCallback, useLayoutEffect, useState } from 'react';
import { usePageActions } from '../../core/page-actions';
import { AreaBoundary } from '../../ui/area-boundary';
import { Button } from '../../ui/button';
import { EmptyState } from '../../ui/empty-state';
import { Notice } from '../../ui/notice';
import { LoadingText, Skeleton } from '../../ui/skeleton';
import { Tooltip } from '../../ui/tooltip';
import { CommunityDialogs } from '../administration/community-dialogs';
import { openCommunityOf } from '../communities';
import { useCommunities, useCommunitiesState, useMutes, useVoicePresence } from '../communities-context';
import { type CommunityDialog, OpenDialogContext, useOpenDialog } from '../community-dialog';
import { communityDescriptionLine } from '../community-texts';
import { useVoiceControls, useVoicePlace } from '../voice-controls';
import { ChannelList } from './channel-list';
import { CommunityRail } from './community-rail';
import styles from './community-sidebar.module.css';

interface CommunitySidebarProps {
  query: string;
  /** Lies under the channels. */
  voicePanel?: ReactNode;
}

/** The user's communities, and the channels of the open one. */
export function CommunitySidebar({ query, voicePanel }: CommunitySidebarProps) {
  const communityId = useCommunitiesState(({ selectedCommunityId }) => selectedCommunityId);
  // communityId is the selection at the moment of opening. It may be null, as when the user has no
  // communities yet and creates the first.
  const [open, setOpen] = useState<{ dialog: CommunityDialog; communityId: string | null } | null>(null);
  // A dialog of another community doesn't reopen with it.
  if (open && open.dialog.kind !== 'create-community' && open.communityId !== communityId) setOpen(null);
  // Setting state during render makes React render again, but the current pass still holds the old
  // value. This check keeps a dialog from "club" out of the pass in which "city" has become
  // selected.
  const dialog =
    open && (open.dialog.kind === 'create-community' || open.communityId === communityId)
      ? open.dialog
      : null;
  // Each call makes a new object, and onClose below compares by identity, so opening the same kind
  // twice gives two distinct dialogs. The function changes with the selection, because it has to
  // record the current community.
  const openDialog = useCallback(
    (next: CommunityDialog) => setOpen({ dialog: next, communityId }),
    [communityId],
  );
  return (
    <OpenDialogContext value={openDialog}>
      <div className={styles.workspace}>
        <CommunityRail />
        <section className={styles.channels} aria-label="Сообщество">
          <SidebarHeader />
          <SidebarErrors />
          <AreaBoundary place={communityId}>
            <SidebarContent query={query} />
          </AreaBoundary>
          <VoiceNotice />
          <AreaBoundary>{voicePanel}</AreaBoundary>
        </section>
      </div>
      {/* A request that ends late closes the dialog that it came from, not a newer one. */}
      <CommunityDialogs dialog={dialog} onClose={() => setOpen((now) => (now === open ? null : now))} />
    </OpenDialogContext>
  );
}

/**
 * The name falls back in steps: from the loaded record, to the entry in the list, which can be
 * there sooner, to a general title when nothing is selected. The action buttons wait for the
 * record, since the permissions come with it.
 */
function SidebarHeader() {
  const openDialog = useOpenDialog();
  const community = useCommunitiesState(openCommunityOf);
  const summary = useCommunitiesState(({ communities, selectedCommunityId }) =>
    communities.find(({ id }) => id === selectedCommunityId),
  );
  const isMuted = useMutes(community?.id)?.community;
  const permissions = community?.currentMember.effectivePermissions ?? [];
  // The label serves as both tooltip and accessible name, because the button itself shows only an
  // icon.
  const action = (label: string, icon: ReactNode, dialog: CommunityDialog) => (
    <Tooltip text={label}>
      <Button look="icon" small aria-label={label} onClick={() => openDialog(dialog)}>
        {icon}
      </Button>
    </Tooltip>
  );
  return (
    <header className={styles.header}>
      <h2>
        <bdi>{community?.name ?? summary?.name ?? 'Сообщества'}</bdi>
      </h2>
      <p>
        {communityDescriptionLine(community?.description)}
        {isMuted && <BellOff size={13} role="img" aria-label="Уведомления отключены" />}
      </p>
      {community && (
        <div className={styles.actions}>
          {action('Участники сообщества', <Users aria-hidden="true" />, { kind: 'members' })}
          {permissions.includes('MANAGE_CHANNELS') && (
            <>
              {action('Создать канал', <Plus aria-hidden="true" />, {
                kind: 'new-channel',
                type: 'text',
                categoryId: null,
              })}
              {action('Создать категорию', <FolderPlus aria-hidden="true" />, { kind: 'category' })}
            </>
          )}
          {permissions.includes('MANAGE_COMMUNITY') &&
            action('Открыть настройки сообщества', <Settings aria-hidden="true" />, { kind: 'settings' })}
        </div>
      )}
    </header>
  );
}

/**
 * Both errors can stand here together. A failed load offers a retry, a failed action can only be
 * dismissed.
 */
function SidebarErrors() {
  const communities = useCommunities();
  const loadError = useCommunitiesState((state) => state.loadError);
  const actionError = useCommunitiesState((state) => state.actionError);
  if (!loadError && !actionError) return null;
  return (
    <div className={styles.errors}>
      {loadError && (
        <Notice tone="error" title="Не удалось загрузить сообщество" onRetry={communities.reload}>
          {loadError}
        </Notice>
      )}
      {actionError && (
        <Notice tone="error" title={actionError.title} onClose={communities.dismissError}>
          {actionError.reason}
        </Notice>
      )}
    </div>
  );
}

/**
 * Shows one message at a time: a call error before a presence notice, and the hint about sound
 * devices only when there is neither.
 */
function VoiceNotice() {
  const { voice } = useCommunities();
  const { leave } = useVoiceControls();
  const { openSettings } = usePageActions();
  const notice = useVoicePresence((state) => state.notice);
  const error = useVoicePlace((state) => state.error);
  // The device warning counts only during a connection; without one the value is falsy whatever
  // the warning says.
  const hasWarning = useVoicePlace(({ connection, deviceWarning }) => connection && deviceWarning !== null);
  const text = error ?? notice;
  // The list has become shorter: the pressed row must not disappear below its end.
  useLayoutEffect(() => {
    // Runs before the browser paints, so the shift isn't seen. "nearest" scrolls no further than
    // needed and leaves an element that is already in view where it is.
    if (text) document.activeElement?.scrollIntoView({ block: 'nearest' });
  }, [text]);
  // Closing depends on what is shown: an error is closed by leaving the call, a notice by clearing
  // it in the voice state. The device hint has no close handler, just a way to the sound settings.
  if (!text && !hasWarning) return null;
  return (
    <div className={styles.errors}>
      {text ? (
        <Notice
          tone={error ? 'error' : 'warning'}
          title={text}
          onClose={() => (error ? leave() : voice.showNotice(null))}
        />
      ) : (
        <Notice title="Проверьте звуковые устройства">
          <Button look="link" onClick={() => openSettings('sound')}>
            Настройки звука
          </Button>
        </Notice>
      )}
    </div>
  );
}

function SidebarContent({ query }: { query: string }) {
  const openDialog = useOpenDialog();
  const community = useCommunitiesState(openCommunityOf);
  // An empty list means "no communities" only once loading is done; before that it has to count as
  // still loading.
  const hasNone = useCommunitiesState(({ loaded, communities }) => loaded && communities.length === 0);
  const hasFailed = useCommunitiesState(({ loadError }) => loadError !== null);
  // The order of these checks matters. A loaded record is shown even if a later load has failed,
  // and the key gives each community a fresh list, so local state such as a half-finished move
  // can't carry over to another.
  if (community) return <ChannelList key={community.id} community={community} query={query} />;
  // The message is already in SidebarErrors, and the placeholders below would suggest that loading
  // still goes on.
  if (hasFailed) return null;
  if (hasNone) {
    return (
      <EmptyState
        icon={<AudioLines />}
        title="Создайте первое сообщество"
        action={<Button onClick={() => openDialog({ kind: 'create-community' })}>Создать</Button>}
      >
        Каналы помогут разделить общение команды по темам.
      </EmptyState>
    );
  }
  // Reached while the list or the record of the selected community is still awaited.
  return (
    <div className={styles.resting}>
      <LoadingText>Загрузка</LoadingText>
      {[1, 2, 3, 4, 5, 6].map((row) => (
        <Skeleton key={row} />
      ))}
    </div>
  );
}
