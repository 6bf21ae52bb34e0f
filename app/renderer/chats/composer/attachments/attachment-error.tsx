import { X } from 'lucide-react';
import { useStore } from 'zustand';
import { Button } from '../../../ui/button';
import { Notice } from '../../../ui/notice';
import type { Composer } from '../composer';

/** Why files could not be chosen or sent. */
export function AttachmentError({ composer }: { composer: Composer }) {
  const error = useStore(composer.state, (state) => state.attachmentError);
  const isUnsent = useStore(composer.state, (state) => state.attachmentsUnsent);
  if (!error) return null;
  return (
    <Notice
      tone="error"
      title={isUnsent ? 'Не удалось отправить' : 'Не удалось добавить файл'}
      action={
        <Button small look="icon" aria-label="Закрыть ошибку" onClick={() => composer.clearAttachmentError()}>
          <X aria-hidden="true" />
        </Button>
      }
    >
      {error}
    </Notice>
  );
}
