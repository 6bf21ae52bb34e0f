import { useState } from 'react';
import { userErrorMessage } from '../../core/user-error-message';
import { ConfirmDialog } from '../../ui/alert-dialog';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/notice';
import type { MeetingPerson } from '../meeting-people';
import type { MeetingsClient } from '../meetings-client';
import styles from './meeting-moderation.module.css';

interface MeetingModerationProps {
  link: string;
  person: MeetingPerson;
  client: Pick<MeetingsClient, 'moderate'>;
}

type Result = { tone: 'success' | 'error'; text: string };

/** What the organizer may do with another participant. */
export function MeetingModeration({ link, person, client }: MeetingModerationProps) {
  const { identity, name, isMuted } = person;
  const [isRemoving, setRemoving] = useState(false);
  const [isMuting, setMuting] = useState(false);
  const [result, setResult] = useState<Result | null>(null);

  const mute = async () => {
    setMuting(true);
    setResult(null);
    try {
      await client.moderate(link, identity, 'mute');
      const text = 'Микрофон выключен организатором. Участник может включить его сам.';
      setResult({ tone: 'success', text });
    } catch (error) {
      setResult({ tone: 'error', text: userErrorMessage(error) });
    }
    setMuting(false);
  };

  return (
    <div className={styles.moderation}>
      <div className={styles.actions}>
        <Button
          small
          aria-label={`Выключить микрофон: ${name}`}
          disabled={isMuted && !isMuting}
          busy={isMuting}
          onClick={mute}
        >
          Выключить микрофон
        </Button>
        <Button small look="danger" aria-label={`Удалить: ${name}`} onClick={() => setRemoving(true)}>
          Удалить
        </Button>
      </div>
      {result && <Notice tone={result.tone} title={result.text} />}
      <ConfirmDialog
        open={isRemoving}
        title={`Удалить участника ${name}?`}
        confirmLabel="Удалить участника"
        danger
        onConfirm={() => client.moderate(link, identity, 'remove')}
        onClose={() => setRemoving(false)}
      >
        Текущий доступ участника будет отозван. При наличии ссылки он сможет войти заново. Для закрытия
        встречи всем используйте «Завершить встречу для всех».
      </ConfirmDialog>
    </div>
  );
}
