/*
 * Shows a pending invitation in one of two forms: a group takes the chat's place, and everything
 * else, including an invitation still being checked, gets a dialog. Both read the same pending
 * state and hand accepting and closing to the Invitation, so neither holds state of its own. The
 * kind of the loaded invite decides between them, which keeps them from being open together.
 */
import type { InviteDetails } from '@nadri/api-client';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { ArrowLeft } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { participantCountLabel } from '../content/participant-count';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { LoadingText } from '../ui/skeleton';
import { LetterAvatar } from '../ui/user-avatar';
import type { Invitation, PendingInvitation } from './invitation';
import styles from './invitation-views.module.css';

/**
 * The letters are taken by code point, so an emoji made of a surrogate pair isn't cut in half:
 * "Чат" gives "ЧА".
 */
function InviteAvatar({ invite, className }: { invite: InviteDetails; className?: string }) {
  // Only a path on the API's server becomes a picture address; a full URL or a missing avatar
  // gives null.
  const avatarUrl = invite.avatar?.startsWith('/') ? API_ORIGIN + invite.avatar : null;
  return (
    <LetterAvatar
      id={invite.name}
      letters={[...invite.name].slice(0, 2).join('').toLocaleUpperCase()}
      avatarUrl={avatarUrl}
      label={invite.name}
      className={className}
    />
  );
}

/**
 * Membership changes the label for groups alone; for a community it stays the same whether joined
 * or not.
 */
const joinLabel = (invite: InviteDetails) =>
  invite.kind !== 'group' ? 'Перейти в сообщество' : invite.joined ? 'Открыть чат' : 'Присоединиться к чату';

/** In the chat's place: the group that an invitation leads to. */
export function GroupInvitePreview({ invitation }: { invitation: Invitation }) {
  const pending = useStore(invitation.state, (state) => state.pending);
  const name = useRef<HTMLHeadingElement>(null);
  // Runs once, after the first render, so the invite must be there by then for its name to get the
  // focus. The heading can take it because of its tabIndex of -1.
  useEffect(() => name.current?.focus(), []);
  const invite = pending?.invite;
  // Must stay below the hooks, which React needs to run in the same order on each render.
  if (!invite) return null;
  return (
    <section className={styles.preview} aria-label="Предпросмотр группового чата">
      <Button
        look="icon"
        className={styles.back}
        aria-label="Назад к чатам"
        disabled={pending.submitting}
        onClick={invitation.close}
      >
        <ArrowLeft size={19} aria-hidden="true" />
      </Button>
      <div className={styles.group}>
        <InviteAvatar invite={invite} className={styles.avatar} />
        <h2 ref={name} tabIndex={-1}>
          {invite.name}
        </h2>
        <small>{participantCountLabel(invite.memberCount)}</small>
        {invite.description && <p className={styles.description}>{invite.description}</p>}
        {!invite.joined && <p>Присоединитесь, чтобы участвовать в переписке.</p>}
        {pending.error && (
          <p role="alert" className={styles.error}>
            {pending.error}
          </p>
        )}
        <Button look="primary" busy={pending.submitting} onClick={invitation.accept}>
          {joinLabel(invite)}
        </Button>
      </div>
    </section>
  );
}

/**
 * The error of a bad invitation is the title itself. Any other error leaves a known name in place,
 * so a failed attempt to join still shows what was to be joined; without a name, the title tells
 * whether opening has failed or is still going on.
 */
function titleOf(pending: PendingInvitation | null, invite: InviteDetails | null | undefined): string {
  if (pending?.isBad && pending.error) return pending.error;
  return invite?.name ?? (pending?.error ? 'Не удалось открыть приглашение' : 'Открываем приглашение');
}

interface InviteDialogProps {
  invitation: Invitation;
  /** Something that must not be covered is open. */
  isHeldBack: boolean;
}

/** Until it is known what the invitation leads to, and for communities. */
export function InviteDialog({ invitation, isHeldBack }: InviteDialogProps) {
  const pending = useStore(invitation.state, (state) => state.pending);
  // False while no invite is loaded, so the dialog is there during the check and gives way once
  // the invite proves to be a group.
  const isGroup = pending?.invite?.kind === 'group';
  // Holding back only hides the dialog. The invitation stays pending, so the dialog appears as
  // soon as nothing stands in its way.
  const open = !isHeldBack && !!pending && !isGroup;
  // While the dialog fades, the group is shown in the chat's place already.
  const invite = isGroup ? null : pending?.invite;
  // Closing is ignored during a submission, whichever way the user tries it. After an error, a
  // loaded invite keeps its join button, while retrying by token is offered only if nothing was
  // loaded and the invitation isn't bad.
  return (
    <Dialog open={open} onOpenChange={() => !pending?.submitting && invitation.close()}>
      <DialogContent>
        <DialogHeader title={titleOf(pending, invite)}>
          {pending?.isBad
            ? 'Попросите отправителя проверить ссылку или создать новое приглашение.'
            : (pending?.error ?? (invite ? 'Сообщество' : 'Проверяем ссылку…'))}
        </DialogHeader>
        {!invite && !pending?.error && <LoadingText>Загрузка приглашения</LoadingText>}
        {invite && (
          <div className={styles.group}>
            <InviteAvatar invite={invite} className={styles.avatar} />
            <small>{participantCountLabel(invite.memberCount)}</small>
            {invite.description && <p className={styles.description}>{invite.description}</p>}
            {invite.targetChannel && <p>{invite.targetChannel.name}</p>}
          </div>
        )}
        <DialogFooter>
          <Button look="quiet" disabled={pending?.submitting} onClick={invitation.close}>
            Закрыть
          </Button>
          {invite && (
            <Button look="primary" busy={pending?.submitting} onClick={invitation.accept}>
              {joinLabel(invite)}
            </Button>
          )}
          {!invite && pending?.error && !pending.isBad && (
            <Button look="primary" onClick={() => invitation.open(pending.token)}>
              Повторить
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
