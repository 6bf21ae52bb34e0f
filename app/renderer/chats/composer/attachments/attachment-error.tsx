import { useStore } from 'zustand';
import { Notice } from '../../../ui/notice';
import type { Composer } from '../composer';

/** Only the page had them when the application was closed. */
export function LostFiles({ composer }: { composer: Composer }) {
  const names = useStore(composer.state, (state) => state.lostFiles);
  if (names.length === 0) return null;
  return (
    <Notice tone="error" title="Не отправлено" onClose={() => composer.forgetLostFiles()}>
      Nadri закрылся раньше, чем успел это сохранить: {names.join(', ')}. Отправьте ещё раз.
    </Notice>
  );
}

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
