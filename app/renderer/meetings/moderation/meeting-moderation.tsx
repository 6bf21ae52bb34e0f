/*
 * Lets the organizer mute another participant or, after a confirming question, remove them. Both
 * actions go through `moderate` but have a `useAction` each, so one being busy doesn't mark the
 * other as busy. The mute button follows `isMuted` from the props, while the success notice
 * follows the result of the call.
 */
import { useState } from 'react';
import { useAction } from '../../core/forms/use-action';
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
  /** This component goes with its participant, so others have to say it. */
  onRemoved: () => void;
}

/** What the organizer may do with another participant. */
export function MeetingModeration({ link, person, client, onRemoved }: MeetingModerationProps) {
  const { identity, name, isMuted } = person;
  const [isRemoving, setRemoving] = useState(false);
  const { busy, error, run } = useAction();
  const removal = useAction();
  // There is one place for both errors; if both actions have failed, the one from muting is shown.
  const failure = error ?? removal.error;
  const [hasMuted, setHasMuted] = useState(false);

  const mute = async () => {
    // Cleared first, so that an earlier success isn't still on display while the new call runs or
    // after it has failed.
    setHasMuted(false);
    setHasMuted(await run(() => client.moderate(link, identity, 'mute')));
  };

  const remove = async () => {
    // `onRemoved` is called only if `run` reports success; after a failure the component stays and
    // shows the error.
    if (await removal.run(() => client.moderate(link, identity, 'remove'))) onRemoved();
  };

  return (
    <div className={styles.moderation}>
      <div className={styles.actions}>
        <Button
          small
          aria-label={`Выключить микрофон: ${name}`}
          busy={busy}
          // `disabled` would drop the focus as soon as the microphone is off.
          aria-disabled={isMuted || busy || undefined}
          onClick={isMuted ? undefined : mute}
        >
          Выключить микрофон
        </Button>
        <Button
          small
          look="danger"
          aria-label={`Удалить: ${name}`}
          busy={removal.busy}
          onClick={() => setRemoving(true)}
        >
          Удалить
        </Button>
      </div>
      {hasMuted && (
        <Notice tone="success" title="Микрофон выключен организатором. Участник может включить его сам." />
      )}
      {failure && <Notice tone="error" title={failure} />}
      <ConfirmDialog
        open={isRemoving}
        title={`Удалить участника ${name}?`}
        confirmLabel="Удалить участника"
        danger
        // Not awaited: the question covers the buttons for muting and leaving.
        onConfirm={() => void remove()}
        onClose={() => setRemoving(false)}
      >
        Текущий доступ участника будет отозван. При наличии ссылки он сможет войти заново. Для закрытия
        встречи всем используйте «Завершить встречу для всех».
      </ConfirmDialog>
    </div>
  );
}
