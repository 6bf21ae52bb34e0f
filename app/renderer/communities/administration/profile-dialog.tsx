/*
 * Lets the signed-in user edit the name, bio and avatar that one community shows for them. The
 * text fields sit in a draft that starts from the membership and leaves only on submit, while the
 * avatar buttons send their request at once. Both paths go through one wrapper, so they share the
 * busy flag and the error, and each finished request is followed by a refresh of that community.
 * Of the requests, only a saved form closes the dialog.
 */
import type { FormEvent } from 'react';
import { useSignedIn } from '../../core/account-context';
import { useDraft } from '../../core/forms/use-draft';
import { absoluteApiUrl } from '../../core/service-url';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { RadioGroup } from '../../ui/radio-group';
import { TextArea } from '../../ui/text-area';
import { UserAvatar } from '../../ui/user-avatar';
import { useCommunities } from '../communities-context';
import type { CommunityDialogProps } from '../community-dialog';
import styles from './administration.module.css';
import { AvatarButtons } from './avatar-buttons';
import { useSaving } from './use-saving';

const nameModes = [
  { value: 'inherit', label: 'Как в мессенджере' },
  { value: 'custom', label: 'Собственное' },
] as const;

/** How the user appears in this one community. */
export function ProfileDialog({ community, onClose }: CommunityDialogProps<'profile'>) {
  const communities = useCommunities();
  const { user } = useSignedIn();
  const { api } = communities;
  const { id: communityId, currentMember: member } = community;
  // Null becomes an empty string so that the inputs stay controlled; submit turns an empty value
  // back into null.
  const { fields, edit } = useDraft({
    nameMode: member.nameMode,
    nickname: member.nickname ?? '',
    bio: member.bio ?? '',
  });
  const { busy, error, run } = useSaving(communityId);
  // A nickname of spaces alone counts as missing. With 'inherit' nothing is required, whatever the
  // hidden field still holds.
  const isNameMissing = fields.nameMode === 'custom' && !fields.nickname.trim();
  // The refresh waits inside the same run, so the result covers both steps. A rejected request
  // skips the refresh.
  const change = (request: () => Promise<unknown>) =>
    run(async () => {
      await request();
      await communities.refresh(communityId);
    });

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Repeats the condition of the disabled button, so no path through the form sends 'custom'
    // without a name.
    if (isNameMissing) return;
    // Text typed before switching back to 'inherit' stays in the draft but is not sent. With
    // 'custom', ' Anna ' goes out as 'Anna'.
    const nickname = fields.nameMode === 'custom' ? fields.nickname.trim() : null;
    const changes = { nameMode: fields.nameMode, nickname, bio: fields.bio.trim() || null };
    // A falsy result leaves the dialog open, with the draft still there to send again.
    if (await change(() => api.updateProfile(communityId, changes))) onClose();
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent mobilePresentation="form">
        <DialogHeader title={`Профиль в ${community.name}`}>
          Изменения видны только внутри этого сообщества.
        </DialogHeader>
        <form className={styles.form} onSubmit={submit}>
          <div className={styles.avatar}>
            <UserAvatar
              userId={user.id}
              avatarUrl={absoluteApiUrl(member.avatar ?? user.avatarUrl) ?? null}
              label={member.displayName ?? ''}
              size="lg"
            />
            <AvatarButtons
              hasAvatar={!!member.avatar}
              busy={busy}
              uploadLabel={member.avatar ? 'Заменить' : 'Загрузить'}
              onUpload={(file) => void change(() => api.uploadMemberAvatar(communityId, file))}
              onRemove={() => void change(() => api.removeMemberAvatar(communityId))}
            />
          </div>
          <RadioGroup
            label="Отображаемое имя"
            value={fields.nameMode}
            options={nameModes}
            onChange={(nameMode) => edit({ nameMode })}
          />
          {fields.nameMode === 'custom' && (
            <Field
              label="Имя в сообществе"
              required
              maxLength={64}
              aria-invalid={isNameMissing || undefined}
              value={fields.nickname}
              onChange={(event) => edit({ nickname: event.target.value })}
            />
          )}
          <TextArea
            label="О себе"
            rows={4}
            maxLength={500}
            value={fields.bio}
            onChange={(bio) => edit({ bio })}
          />
          {error && <Notice tone="error" title={error} />}
          <DialogFooter>
            <Button type="submit" look="primary" busy={busy} disabled={isNameMissing}>
              Сохранить
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
