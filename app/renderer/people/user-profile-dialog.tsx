/*
 * Shows a person's public profile in a dialog and lets the user add them to their contacts or copy
 * a link to the profile. The outer component decides whose profile is shown and keeps it while the
 * dialog closes; the inner one loads it and turns into an error notice, a loading text or the
 * details. Adding goes through the shared `Relationships`, so other places that show the person
 * follow, while the dialog keeps the returned status itself instead of loading the profile again.
 */
import type { ContactStatus } from '@nadri/api-client';
import { publicProfileUrl } from '@nadri/shared/links/public-profile';
import { Link } from 'lucide-react';
import { useCallback, useState } from 'react';
import { useSignedIn } from '../core/account-context';
import { useAction } from '../core/forms/use-action';
import { useLoaded } from '../core/forms/use-loaded';
import { usePageActions } from '../core/page-actions';
import { absoluteApiUrl } from '../core/service-url';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { Notice } from '../ui/notice';
import { LoadingText } from '../ui/skeleton';
import { Tag } from '../ui/tag';
import { UserAvatar } from '../ui/user-avatar';
import { useRelationships } from './relationships-context';
import styles from './user-profile-dialog.module.css';

interface ShownProfile {
  readonly userId: string;
  /** The voice channel in which the person was met. */
  readonly voiceChannelName?: string | undefined;
}

interface UserProfileDialogProps {
  dialog: ShownProfile | null;
  onClose: () => void;
}

/** The profile of a person, or of the user as others see it. */
export function UserProfileDialog({ dialog, onClose }: UserProfileDialogProps) {
  // The content stays until the dialog has faded.
  const [shown, setShown] = useState(dialog);
  // Set during rendering, so React renders again at once with the new person, before the old one
  // appears. The comparison with `shown` ends this after one extra pass, and null is skipped so
  // that the last person stays while `open` is already false.
  if (dialog && dialog !== shown) setShown(dialog);
  return (
    <Dialog open={dialog !== null} onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader title="Профиль пользователя">Доступная информация о пользователе Nadri.</DialogHeader>
        {shown && <Profile key={shown.userId} {...shown} onClose={onClose} />}
      </DialogContent>
    </Dialog>
  );
}

/**
 * Null has no entry: it gets its own text where the label is shown.
 */
const contactStatusLabels: Record<NonNullable<ContactStatus>, string> = {
  active: 'В контактах',
  declined: 'Не добавлен в контакты',
  blocked: 'Заблокирован',
};

/**
 * Keyed by the person's id, so a status or error from adding one person never carries over to the
 * next.
 */
function Profile({ userId, voiceChannelName, onClose }: ShownProfile & { onClose: () => void }) {
  const { services } = useSignedIn();
  const relationships = useRelationships();
  const { openSettings } = usePageActions();
  // The service learns only that the two met in a voice channel; the channel's name is just
  // displayed.
  const context = voiceChannelName === undefined ? undefined : 'voice';
  // Stays the same function until the person or context changes, so that other renders don't hand
  // `useLoaded` a new one.
  const load = useCallback(
    () => services.usersApi.getPublicProfile(userId, context),
    [services, userId, context],
  );
  const { value: profile, error, reload } = useLoaded(load);
  const adding = useAction();
  const [changedStatus, setChangedStatus] = useState<ContactStatus>();
  // `addContact` also updates the cache and loads the people on the screen again. If it rejects,
  // the status isn't touched.
  const add = () => adding.run(async () => setChangedStatus(await relationships.addContact(userId)));
  if (error) {
    return (
      <Notice tone="error" title="Профиль недоступен" onRetry={() => void reload()}>
        {error}
      </Notice>
    );
  }
  // Below this line the profile is there, so the rest needs no checks for it.
  if (!profile) return <LoadingText>Загрузка профиля</LoadingText>;

  const { displayName, username, isSelf } = profile;
  // The answer to adding wins over the loaded profile, which still has the old status. Without
  // such an answer, or with null, the loaded one counts.
  const contactStatus = changedStatus ?? profile.contactStatus;
  // Fields without a value get no row: with only a first name and a phone number, two rows remain.
  const details = [
    ['Имя', profile.firstName],
    ['Фамилия', profile.lastName],
    ['Email', profile.email],
    ['Телефон', profile.phone],
    ['Голосовой канал', voiceChannelName],
  ].filter(([, value]) => value);
  // One's own profile leads to the settings. For others, the button to add them appears with
  // `declined` or no status, but not with `active` or `blocked`.
  return (
    <>
      {adding.error && (
        <Notice tone="error" title="Не удалось добавить в контакты" onClose={adding.clearError}>
          {adding.error}
        </Notice>
      )}
      <div className={styles.person}>
        <UserAvatar
          userId={userId}
          avatarUrl={absoluteApiUrl(profile.avatarUrl)}
          label={displayName}
          className={styles.avatar}
        />
        <h3>
          <bdi>{displayName}</bdi>
        </h3>
        {username && <span>@{username}</span>}
        {username && <ProfileLink username={username} />}
      </div>
      <dl className={styles.details}>
        {details.map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
        {!isSelf && (
          <div>
            <dt>Контакт</dt>
            <dd>
              <Tag tone={contactStatus === 'active' ? 'success' : undefined}>
                {contactStatus ? contactStatusLabels[contactStatus] : 'Не в контактах'}
              </Tag>
            </dd>
          </div>
        )}
      </dl>
      {isSelf && (
        <DialogFooter>
          <Button
            look="primary"
            onClick={() => {
              onClose();
              openSettings('profile');
            }}
          >
            Настройки профиля
          </Button>
        </DialogFooter>
      )}
      {!isSelf && contactStatus !== 'active' && contactStatus !== 'blocked' && (
        <DialogFooter>
          <Button look="primary" busy={adding.busy} onClick={add}>
            Добавить в контакты
          </Button>
        </DialogFooter>
      )}
    </>
  );
}

/**
 * Copies the full link but displays it without its scheme.
 */
function ProfileLink({ username }: { username: string }) {
  const { platform } = useSignedIn();
  const [status, setStatus] = useState('');
  const link = publicProfileUrl(username);
  // `Promise.resolve` accepts a `copyText` that returns a plain value as well as one that returns
  // a promise. A rejection becomes `false`, so it ends in a message.
  const copy = async () => {
    const isCopied = await Promise.resolve(platform.copyText(link)).then(
      () => true,
      () => false,
    );
    setStatus(
      isCopied ? 'Ссылка на профиль скопирована.' : 'Не удалось скопировать ссылку. Попробуйте ещё раз.',
    );
  };
  return (
    <>
      <Button look="link" aria-label={`Копировать ссылку на профиль ${link}`} onClick={copy}>
        <Link size={16} aria-hidden="true" />
        <span className={styles.link}>{link.replace('https://', '')}</span>
      </Button>
      <output className={styles.status}>{status}</output>
    </>
  );
}
