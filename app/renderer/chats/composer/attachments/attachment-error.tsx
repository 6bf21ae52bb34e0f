import { useStore } from 'zustand';
import { Notice } from '../../../ui/notice';
import { useChats } from '../../chats';
import type { Composer } from '../composer';

/** Those of chats that are not on the screen. */
export function LostFilesElsewhere({ shownChatId }: { shownChatId: string | null }) {
  const { composers, composer, list } = useChats();
  const chatIds = useStore(composers.state, (state) => state.chatsWithLostFiles);
  const chats = useStore(list.state, (state) => state.chats);
  return chatIds
    .filter((chatId) => chatId !== shownChatId)
    .map((chatId) => (
      <LostFiles
        key={chatId}
        composer={composer({ chatId })}
        chatTitle={chats.find(({ id }) => id === chatId)?.title}
      />
    ));
}

interface LostFilesProps {
  composer: Composer;
  chatTitle?: string | null | undefined;
}

/** Only the page had them when the application was closed. */
export function LostFiles({ composer, chatTitle }: LostFilesProps) {
  const names = useStore(composer.state, (state) => state.lostFiles);
  if (names.length === 0) return null;
  return (
    <Notice
      tone="error"
      title={chatTitle ? `Не отправлено в чат «${chatTitle}»` : 'Не отправлено'}
      onClose={() => composer.forgetLostFiles()}
    >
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
