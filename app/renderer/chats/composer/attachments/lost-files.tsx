import { useStore } from 'zustand';
import { Notice } from '../../../ui/notice';
import { useChats } from '../../chats';

/** Only the page had them when the application was closed. */
export function LostFiles() {
  const { unconfirmed, list } = useChats();
  const { records } = useStore(unconfirmed.state);
  const chats = useStore(list.state, (state) => state.chats);
  const lost = records.filter(({ state }) => state === 'lost');
  if (lost.length === 0) return null;
  const lines = lost.map(({ chatId, channelName, names }) => {
    const title = chats.find(({ id }) => id === chatId)?.title;
    const place = title ? `чат «${title}»` : channelName;
    return place ? `${names.join(', ')} (${place})` : names.join(', ');
  });
  // The service may have received those of a plain chat all the same.
  const isSure = lost.every(({ isProtected }) => isProtected);
  const advice = isSure
    ? 'Отправьте ещё раз.'
    : 'Посмотрите в чате, нет ли этого там, прежде чем отправлять ещё раз.';
  return (
    <Notice
      tone="error"
      title={isSure ? 'Не отправлено' : 'Возможно, не отправлено'}
      onClose={() => unconfirmed.forgetLost()}
    >
      Nadri закрылся раньше, чем успел это сохранить: {lines.join('; ')}. {advice}
    </Notice>
  );
}
