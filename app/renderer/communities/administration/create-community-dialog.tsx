/*
 * Asks for a name and a description, creates the community and opens it unless the user has moved
 * on. submit notes the selected community, runs the request through useAction, which supplies the
 * busy and error state, and only then closes the dialog and compares the selection.
 */
import { type FormEvent, useState } from 'react';
import { useAction } from '../../core/forms/use-action';
import { useIsLeft } from '../../core/forms/use-is-left';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { TextArea } from '../../ui/text-area';
import { useCommunities } from '../communities-context';
import styles from './administration.module.css';

export function CreateCommunityDialog({ onClose }: { onClose: () => void }) {
  const communities = useCommunities();
  const { openChannel } = usePageActions();
  const [name, setName] = useState('');
  const [description, setDescription] = useState('');
  const { busy, error, run } = useAction();
  const isLeft = useIsLeft();

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    const before = communities.state.getState().selectedCommunityId;
    // Carries the id out of the callback, because the result of run serves only as a sign of
    // success. After a failure it may still be empty, but the check of isDone returns before it is
    // used.
    let created = '';
    const isDone = await run(async () => {
      created = await communities.changes.createCommunity(name, description);
    });
    // A user who has gone elsewhere in the meantime stays there.
    if (!isDone || isLeft()) return;
    onClose();
    // With 'a' selected before and still selected now, the new community opens; if 'b' has been
    // selected meanwhile, it does not. If nothing was selected before, it opens whatever is
    // selected by now.
    if (communities.state.getState().selectedCommunityId === before || !before) openChannel(created);
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent mobilePresentation="form">
        <DialogHeader title="Создать сообщество">Мы сразу добавим каналы «общий» и «Голосовой».</DialogHeader>
        <form className={styles.form} onSubmit={submit}>
          <Field
            label="Название"
            required
            maxLength={100}
            value={name}
            error={error}
            onChange={(event) => setName(event.target.value)}
          />
          <TextArea
            label="Описание"
            rows={3}
            maxLength={1000}
            value={description}
            onChange={setDescription}
          />
          <DialogFooter>
            <Button type="submit" look="primary" busy={busy} disabled={!name.trim()}>
              Создать
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
