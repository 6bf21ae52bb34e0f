import type { CommunityChannel } from '@nadri/api-client';
import { LimitedRequests } from '../content/limited-requests';
import { UserError } from '../core/user-error';
import { isOverSoon } from '../e2ee/queues';
import { type Farewell, Warnings } from './last-words';

const CHANNELS_AT_ONCE = 4;
const USUAL_MS = 200;
/** Others are let in within seconds, if they can be. */
const LONGEST_ADMISSIONS_MS = 20_000;

const closingText = (name: string) =>
  `Похоже, кроме вас, к переписке в канале «${name}» никто не подключён, а подключить остальных могут только её участники. Подождите, пока кто-нибудь из них откроет Nadri. Если выйти сейчас, канал закроется для всех. Чтобы всё равно выйти, нажмите кнопку ещё раз.`;

/** Only members of a channel's chat can let others in, and whoever leaves the community may be the last one. */
export class RemainingMembers {
  private readonly warnings = new Warnings();

  constructor(private readonly admitBeforeLeaving: (chatId: string) => Promise<boolean>) {}

  /** Fails when a channel would be closed to those who stay, but not a second time: then the user wants to go all the same. */
  async areInside(
    communityId: string,
    channels: readonly Pick<CommunityChannel, 'chatId' | 'name'>[],
    tell: Farewell['tell'],
  ): Promise<void> {
    const closing = new Set(channels);
    const requests = new LimitedRequests(CHANNELS_AT_ONCE);
    const admissions = channels.map(async (channel) => {
      const goesOn = await requests
        .run(() => this.admitBeforeLeaving(channel.chatId))
        .catch((error) => {
          console.warn('[communities] it is unknown who stays in a channel', channel.chatId, error);
          return true;
        });
      if (goesOn) closing.delete(channel);
    });
    const areDone = Promise.all(admissions);
    if (!(await isOverSoon(areDone, USUAL_MS))) {
      tell('Проверяем, останется ли кто-нибудь в каналах…');
      await isOverSoon(areDone, LONGEST_ADMISSIONS_MS);
    }
    const [first] = closing;
    if (!first || this.warnings.wasGiven(communityId)) return;
    this.warnings.give(communityId);
    throw new UserError(closingText(first.name));
  }
}
