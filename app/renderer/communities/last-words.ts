import type { CommunityChannel } from '@nadri/api-client';
import { isPlainRecord } from '@nadri/shared/values';
import { readStoredJson } from '../core/stored-json';
import { UserError } from '../core/user-error';
import { isOverSoon } from '../e2ee/queues';

/** Somebody is about to lose channels, which may take a while. */
export interface Farewell {
  /** Says what it waits for. */
  tell(what: string): void;
  isWanted(): boolean;
}

/** Warnings ask their reader to wait for somebody. */
const WARNING_LASTS_MS = 5 * 60_000;

/**
 * The last thing that users were told before they may do it all the same. Each attempt does everything that it can, and one
 * warning says all that it could not do.
 */
export class Warnings {
  constructor(
    private readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
    private readonly key: string,
  ) {}

  /** Fails if there are losses, but not a second time: then the user wants it all the same. */
  tellOnce(about: string, losses: readonly (string | null)[]): void {
    const told = losses.filter((loss) => loss !== null);
    if (told.length === 0 || this.wasGiven(about)) return;
    this.storage.setItem(this.key, JSON.stringify({ about, endsAt: Date.now() + WARNING_LASTS_MS }));
    throw new UserError([...told, 'Чтобы всё равно продолжить, нажмите кнопку ещё раз.'].join(' '));
  }

  wasGiven(about: string): boolean {
    const last = readStoredJson(this.storage, this.key);
    if (!isPlainRecord(last) || last['about'] !== about) return false;
    const leftMs = Number(last['endsAt']) - Date.now();
    // The clock may have been set back meanwhile.
    return leftMs > 0 && leftMs <= WARNING_LASTS_MS;
  }

  clear(): void {
    this.storage.removeItem(this.key);
  }
}

const USUAL_MS = 200;
const LONGEST_SENDING_MS = 20_000;

/** What the user has written goes out before they lose the channels. Resolves with what they lose otherwise. */
export async function sendLastWords(
  allSent: (chatIds: readonly string[]) => Promise<void>,
  channels: readonly Pick<CommunityChannel, 'chatId'>[],
  tell: Farewell['tell'],
): Promise<string | null> {
  const sent = allSent(channels.map(({ chatId }) => chatId));
  if (await isOverSoon(sent, USUAL_MS)) return null;
  tell('Отправляем ваши последние сообщения и изменения…');
  if (await isOverSoon(sent, LONGEST_SENDING_MS)) return null;
  return 'Ваши последние сообщения и изменения ещё не отправлены, а потом их уже никто не получит. Подождите немного.';
}
