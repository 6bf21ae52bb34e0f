import { Copy, Link } from 'lucide-react';
import { useState } from 'react';
import { useSignedIn } from '../../core/account-context';
import { Button } from '../../ui/button';
import { Field } from '../../ui/field';
import styles from './group-info-dialog.module.css';

interface GroupInvite {
  readonly url: string;
  readonly token: string;
}

type Action = 'create' | 'copy' | 'revoke';

/** Makes a link into the group, and takes back the one it made. */
export function GroupInviteLinkSection({ chatId }: { chatId: string }) {
  const { services, platform } = useSignedIn();
  const [invite, setInvite] = useState<GroupInvite | null>(null);
  const [running, setRunning] = useState<Action | null>(null);
  const [hasFailed, setFailed] = useState(false);
  const [isCopied, setCopied] = useState(false);
  const invites = `/chats/${encodeURIComponent(chatId)}/invites`;

  const run = (action: Action, work: () => Promise<void>) => async () => {
    if (running) return;
    setRunning(action);
    setFailed(false);
    await work().catch((error) => {
      console.error('[group-invite]', error);
      setFailed(true);
    });
    setRunning(null);
  };
  const create = run('create', async () => {
    const answer = await services.chatsApi.post<{ invite: GroupInvite }>(invites);
    setInvite(answer.invite);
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
              busy={running === 'copy'}
              onClick={run('copy', async () => {
                await platform.copyText(invite.url);
                setCopied(true);
              })}
            >
              <Copy aria-hidden="true" />
              {isCopied ? 'Скопировано' : 'Скопировать ссылку'}
            </Button>
            <Button
              small
              look="danger"
              busy={running === 'revoke'}
              onClick={run('revoke', async () => {
                await services.chatsApi.delete(`${invites}/${encodeURIComponent(invite.token)}`);
                setInvite(null);
              })}
            >
              Отозвать ссылку
            </Button>
          </div>
        </>
      ) : (
        <Button busy={running === 'create'} onClick={create}>
          <Link size={18} aria-hidden="true" />
          Создать ссылку-приглашение
        </Button>
      )}
      {hasFailed && (
        <p role="alert" className={styles.error}>
          Не удалось выполнить действие с приглашением. Попробуйте ещё раз.
        </p>
      )}
    </section>
  );
}
