import { UserError } from '../../core/user-error';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { isOverSoon } from '../../e2ee/queues';

interface LeavingServices {
  readonly chatsApi: { leaveGroup(chatId: string): Promise<unknown> };
  readonly list: { cryptoMode(chatId: string): Promise<string> };
  readonly protectedChats: Pick<ProtectedChats, 'admitBeforeLeaving' | 'noteLeft'>;
  /** Resolves once nothing that the user has written in these chats waits to be sent. */
  allSent(chatIds: readonly string[]): Promise<void>;
}

/** Others are let in within seconds, if they can be. */
const LONGEST_ADMISSIONS_MS = 20_000;
const LONGEST_SENDING_MS = 20_000;
/** Whoever leaves all the same does so right after the warning. */
const WARNING_LASTS_MS = 60_000;

export const sendingText =
  'Сначала отправляются ваши последние сообщения и изменения. После этого вы выйдете из группы.';

export const unsentText =
  'Ваши последние сообщения и изменения ещё не отправлены, а после выхода их никто не получит. Подождите немного. Чтобы всё равно выйти, нажмите «Выйти из группы» ещё раз.';

export const nobodyInsideText =
  'Кроме вас, в группе пока никто не подключён к переписке, а подключить приглашённых могут только её участники. Подождите, пока кто-нибудь из них откроет Nadri. Если выйти сейчас, группа закроется для всех. Чтобы всё равно выйти, нажмите «Выйти из группы» ещё раз.';

/**
 * A farewell goes out first, and `onWaiting` is called if that isn't at once. A protected group that nobody is left in is
 * closed for those who are still to come in: its last member is told so first.
 */
export function createLeaveGroup({ chatsApi, list, protectedChats, allSent }: LeavingServices) {
  const warned = new Set<string>();
  /** On the monotonic clock. */
  const warnedOfUnsentAt = new Map<string, number>();
  return async (chatId: string, onWaiting: (text: string | null) => void = () => {}): Promise<void> => {
    const warnedAt = warnedOfUnsentAt.get(chatId) ?? Number.NEGATIVE_INFINITY;
    if (performance.now() - warnedAt > WARNING_LASTS_MS) {
      const sending = allSent([chatId]);
      onWaiting(sendingText);
      const isSent = await isOverSoon(sending, LONGEST_SENDING_MS);
      onWaiting(null);
      if (!isSent) {
        warnedOfUnsentAt.set(chatId, performance.now());
        throw new UserError(unsentText);
      }
    }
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
