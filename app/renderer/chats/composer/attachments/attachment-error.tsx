/*
 * Shows the composer's attachment error as a notice that can be dismissed, and nothing while there
 * is none. The unsent flag picks only the title; text and closing are the same for both kinds.
 */
import { useStore } from 'zustand';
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
      onClose={() => composer.clearAttachmentError()}
    >
      {error}
    </Notice>
  );
}
