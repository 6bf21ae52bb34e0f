import type { CommunityChannel } from '@nadri/api-client';
import { LimitedRequests } from '../content/limited-requests';
import { isOverSoon } from '../e2ee/queues';
import type { Farewell } from './last-words';

const CHANNELS_AT_ONCE = 4;
const USUAL_MS = 200;
/** Others are let in within seconds, if they can be. */
const LONGEST_ADMISSION_MS = 20_000;

const closingText = (name: string) =>
  `Похоже, кроме вас, к переписке в канале «${name}» никто не подключён, а подключить остальных могут только её участники. Подождите, пока кто-нибудь из них откроет Nadri. Если выйти сейчас, канал закроется для всех.`;
const unknownText = (name: string) =>
  `Пока не удалось проверить, подключён ли кто-нибудь, кроме вас, к переписке в канале «${name}». Если никто, то после вашего выхода канал закроется для всех.`;

/**
 * Only members of a channel's chat can let others in, and whoever leaves the community may be the last one. Resolves with
 * what those who stay lose.
 */
export async function admitRemaining(
  admitBeforeLeaving: (chatId: string) => Promise<boolean>,
  channels: readonly Pick<CommunityChannel, 'chatId' | 'name'>[],
  tell: Farewell['tell'],
): Promise<string | null> {
  const unknown = new Set(channels);
  const closing: string[] = [];
  const requests = new LimitedRequests(CHANNELS_AT_ONCE);
  const admissions = channels.map(async (channel) => {
    const goesOn = await requests
      .run(() => admitBeforeLeaving(channel.chatId))
      .catch((error) => {
        console.warn('[communities] it is unknown who stays in a channel', channel.chatId, error);
        return true;
      });
    unknown.delete(channel);
    if (!goesOn) closing.push(channel.name);
  });
  const areDone = Promise.all(admissions);
  if (!(await isOverSoon(areDone, USUAL_MS))) {
    tell('Проверяем, останется ли кто-нибудь в каналах…');
    // On a slow line many channels take long.
    for (let before = Number.POSITIVE_INFINITY; unknown.size > 0 && unknown.size < before; ) {
      before = unknown.size;
      await isOverSoon(areDone, LONGEST_ADMISSION_MS);
    }
  }
  if (closing[0] !== undefined) return closingText(closing[0]);
  const [first] = unknown;
  return first ? unknownText(first.name) : null;
}
