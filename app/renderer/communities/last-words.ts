import type { CommunityChannel } from '@nadri/api-client';
import { UserError } from '../core/user-error';
import { isOverSoon } from '../e2ee/queues';

/** Somebody is about to lose channels, which may take a while. */
export interface Farewell {
  /** Says what it waits for. */
  tell(what: string): void;
  isWanted(): boolean;
}

/** Whoever goes on all the same does so right after the warning. */
const WARNING_LASTS_MS = 60_000;

/** What users are told before they may do it all the same. */
export class Warnings {
  /** On the monotonic clock. */
  private readonly givenAt = new Map<string, number>();

  constructor(private readonly lastsMs = WARNING_LASTS_MS) {}

  give(about: string): void {
    this.givenAt.set(about, performance.now());
  }

  clear(): void {
    this.givenAt.clear();
  }

  wasGiven(about: string): boolean {
    return performance.now() - (this.givenAt.get(about) ?? Number.NEGATIVE_INFINITY) < this.lastsMs;
  }
}

const USUAL_MS = 200;
const LONGEST_SENDING_MS = 20_000;

const unsentText =
  'Ваши последние сообщения ещё не отправлены, а потом их уже никто не получит. Подождите немного. Чтобы всё равно продолжить, нажмите кнопку ещё раз.';

/** What the user has written goes out before they lose the channels. */
export class LastWords {
  private readonly warnings = new Warnings();

  constructor(private readonly allSent: (chatIds: readonly string[]) => Promise<void>) {}

  /** Fails when it takes long, but not a second time: then the user wants to go all the same. */
  async sent(
    communityId: string,
    channels: readonly Pick<CommunityChannel, 'chatId'>[],
    tell: Farewell['tell'],
  ): Promise<void> {
    if (this.warnings.wasGiven(communityId)) return;
    const sent = this.allSent(channels.map(({ chatId }) => chatId));
    if (await isOverSoon(sent, USUAL_MS)) return;
    tell('Отправляем ваши последние сообщения…');
    if (await isOverSoon(sent, LONGEST_SENDING_MS)) return;
    this.warnings.give(communityId);
    throw new UserError(unsentText);
  }
}
