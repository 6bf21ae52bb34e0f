/*
 * Creates an invitation link for a group, copies it and revokes it. The link is held in this
 * component's state alone and is not loaded on mounting, so a remount starts with the creating
 * button again. The actions share one `useAction`, and `action` tells which button shows the
 * progress.
 */
import { id, type Read, readAnswer, record } from '@nadri/api-client/reading';
import { Copy, Link } from 'lucide-react';
import { useState } from 'react';
import { useSignedIn } from '../../core/account-context';
import { useAction } from '../../core/forms/use-action';
import { Button } from '../../ui/button';
import { Field } from '../../ui/field';
import styles from './group-info-dialog.module.css';

/**
 * The part of the answer that is needed: `url` is shown and copied, `token` names the link when it
 * is revoked.
 */
const groupInvite = record({ url: id, token: id });
const created = record({ invite: groupInvite });

type Action = 'create' | 'copy' | 'revoke';

/** Makes a link into the group, and takes back the one it made. */
export function GroupInviteLinkSection({ chatId }: { chatId: string }) {
  const { services, platform } = useSignedIn();
  const [invite, setInvite] = useState<Read<typeof groupInvite> | null>(null);
  const { busy, error, run } = useAction();
  // Keeps its value when the work is over, so it means something only together with `busy`.
  const [action, setAction] = useState<Action>('create');
  const [isCopied, setCopied] = useState(false);
  // Encoding keeps an id within one path segment: 'a/b' becomes 'a%2Fb'.
  const invites = `/chats/${encodeURIComponent(chatId)}/invites`;

  // Returns the click handler. A click during other work is dropped before `setAction`, so the
  // progress stays on the right button.
  const begin = (next: Action, work: () => Promise<void>) => () => {
    if (busy) return;
    setAction(next);
    void run(work);
  };
  const create = begin('create', async () => {
    const { invite: made } = await readAnswer(created, services.chatsApi.post(invites));
    setInvite(made);
    // `isCopied` outlasts a revoked link; without this a new one would claim to be copied already.
    setCopied(false);
  });
  return (
    <section aria-label="Приглашение в группу" className={styles.invite}>
      {invite ? (
        <>
          <Field
            label="Ссылка-приглашение"
            hint="Ссылка действует 7 дней. Получатель сам решает, вступать ли в группу."
            readOnly
            value={invite.url}
            onFocus={(event) => event.target.select()}
          />
          <div className={styles.buttons}>
            <Button
              small
              busy={busy && action === 'copy'}
              onClick={begin('copy', async () => {
                await platform.copyText(invite.url);
                // Reached only if copying has worked.
                setCopied(true);
              })}
            >
              <Copy aria-hidden="true" />
              {isCopied ? 'Скопировано' : 'Скопировать ссылку'}
            </Button>
            <Button
              small
              look="danger"
              busy={busy && action === 'revoke'}
              onClick={begin('revoke', async () => {
                await services.chatsApi.delete(`${invites}/${encodeURIComponent(invite.token)}`);
                // Comes after the answer: if revoking fails, the link and its token stay for
                // another attempt.
                setInvite(null);
              })}
            >
              Отозвать ссылку
            </Button>
          </div>
        </>
      ) : (
        <Button busy={busy && action === 'create'} onClick={create}>
          <Link size={18} aria-hidden="true" />
          Создать ссылку-приглашение
        </Button>
      )}
      {error && (
        <p role="alert" className={styles.error}>
          Не удалось выполнить действие с приглашением. Попробуйте ещё раз.
        </p>
      )}
    </section>
  );
}
