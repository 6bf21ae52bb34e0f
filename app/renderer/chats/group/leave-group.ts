import { UserError } from '../../core/user-error';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { isOverSoon } from '../../e2ee/queues';

interface LeavingServices {
  readonly chatsApi: { leaveGroup(chatId: string): Promise<unknown> };
  readonly list: { cryptoMode(chatId: string): Promise<string> };
  readonly protectedChats: Pick<ProtectedChats, 'admitBeforeLeaving' | 'noteLeft'>;
}

/** Others are let in within seconds, if they can be. */
const LONGEST_ADMISSIONS_MS = 20_000;

export const nobodyInsideText =
  'Кроме вас, в группе пока никто не подключён к переписке, а подключить приглашённых могут только её участники. Подождите, пока кто-нибудь из них откроет Nadri. Если выйти сейчас, группа закроется для всех. Чтобы всё равно выйти, нажмите «Выйти из группы» ещё раз.';

/** A protected group that nobody is left in is closed for those who are still to come in: its last member is told so first. */
export function createLeaveGroup({ chatsApi, list, protectedChats }: LeavingServices) {
  const warned = new Set<string>();
  return async (chatId: string): Promise<void> => {
    if ((await list.cryptoMode(chatId)) === 'e2ee_required') {
      let isClosing = true;
      const admissions = protectedChats.admitBeforeLeaving(chatId).then(
        (goesOn) => {
          isClosing = !goesOn;
        },
        (error) => {
          console.warn('[chats] it is unknown who stays in the group', error);
          isClosing = false;
        },
      );
      await isOverSoon(admissions, LONGEST_ADMISSIONS_MS);
      if (isClosing && !warned.has(chatId)) {
        warned.add(chatId);
        throw new UserError(nobodyInsideText);
      }
    }
    await chatsApi.leaveGroup(chatId);
    // If this fails, its keys only stay longer than they have to.
    await protectedChats.noteLeft([chatId]).catch(() => {});
  };
}
