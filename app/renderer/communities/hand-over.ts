import {
  ApiError,
  type CommunitiesClient,
  type Community,
  type CommunityChannel,
  type PermissionOverride,
} from '@nadri/api-client';
import { LimitedRequests } from '../content/limited-requests';
import { readStoredJson } from '../core/stored-json';
import { within } from '../core/time-limit';
import { UserError } from '../core/user-error';
import { pause } from '../e2ee/device-link';
import { withFullNames } from './channel-order';
import { type Farewell, sendLastWords, Warnings } from './last-words';

export interface HandOverServices {
  readonly userId: string;
  readonly communitiesApi: CommunitiesClient;
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  /** Lets others into the chat, and resolves with whether this one is inside, or anybody; also when the chat has no members yet. */
  admitBeforeLeaving(chatId: string, userId?: string): Promise<boolean>;
  /** Resolves once nothing that the user has written in these chats waits to be sent. */
  allSent(chatIds: readonly string[]): Promise<void>;
}

/** The heir sees a channel before the community is theirs. */
interface Loan {
  readonly communityId: string;
  readonly channelId: string;
  readonly heirId: string;
  /** The heir's own rule forbade it before. */
  readonly wasDenied: boolean;
}

const REQUESTS_AT_ONCE = 4;
/** On a slow line: one admission takes some fifteen requests, one after the other. */
const LONGEST_ADMISSION_MS = 45_000;
/** Whoever has come into many channels makes new keys within seconds. */
const NEW_KEYS_MS = 10_000;
const PAUSE_MS = 3_000;
/** Without keys of the new owner, all channels fail, and each takes a while. */
const LONGEST_WITHOUT_SUCCESS_MS = 50_000;
const RETRY_MS = 30_000;

type Rights = Pick<PermissionOverride, 'allow' | 'deny'>;

const VIEW = 'VIEW_CHANNEL';
const without = (permissions: Rights['allow']) => permissions.filter((one) => one !== VIEW);
const attemptOf = ({ communityId, heirId }: Pick<Loan, 'communityId' | 'heirId'>) =>
  `${communityId}:${heirId}`;
const isRefusal = (error: unknown) => error instanceof ApiError && [400, 403, 404].includes(error.status);

const cancelledText = 'Окно было закрыто раньше, чем всё было готово. Владелец сообщества остался прежним.';

const MOST_NAMES = 3;

const closedText = (names: readonly string[]) => {
  const others = names.length > MOST_NAMES ? ` и ещё ${names.length - MOST_NAMES}` : '';
  const channels = `${names.length > 1 ? 'закрытых каналах' : 'закрытом канале'} «${names.slice(0, MOST_NAMES).join('», «')}»${others}`;
  return `Новый владелец пока не может писать в ${channels}, а подключить его туда после передачи будет некому. Подождите, пока он откроет Nadri, и попробуйте снова.`;
};

/**
 * The new owner will see every channel, but only members of its group can let them into its chat. Where the old owner is
 * the only one, nobody could any more. So the new owner comes in first, and for that sees the channel a moment earlier.
 */
export class HandOver {
  private readonly key: string;
  /** Every tab knows of them: while one is being read, the new owner stays in the channels that they have come into. */
  private readonly warnings: Warnings;
  private nextTry: ReturnType<typeof setTimeout> | undefined;
  private isStopped = false;

  constructor(private readonly services: HandOverServices) {
    this.key = `nadri:hand-over:${services.userId}`;
    this.warnings = new Warnings(services.storage, `${this.key}:warning`);
  }

  run({ id, name }: Pick<Community, 'id' | 'name'>, heirId: string, farewell: Farewell): Promise<void> {
    return this.inOneTab(async () => {
      try {
        await this.letIn(id, heirId, farewell);
        farewell.tell('Передаём владение…');
        await this.transfer(id, heirId, name);
        this.warnings.clear();
      } finally {
        await this.endLoans();
      }
    });
  }

  start(): () => void {
    this.isStopped = false;
    void this.tidyUp();
    return () => {
      this.isStopped = true;
      clearTimeout(this.nextTry);
    };
  }

  /** After an attempt that the application or the connection did not survive. */
  async tidyUp(): Promise<void> {
    if (this.loans().length > 0) await this.inOneTab(() => this.endLoans());
  }

  /** The user does not come back to a warning. */
  giveUp(): Promise<void> {
    return this.inOneTab(async () => {
      this.warnings.clear();
      await this.endLoans();
    });
  }

  private async transfer(communityId: string, heirId: string, name: string): Promise<void> {
    const api = this.services.communitiesApi;
    try {
      await api.transferOwnership(communityId, heirId, name);
    } catch (error) {
      // Perhaps only the answer was lost.
      const answer = await api.getCommunity(communityId).catch(() => null);
      if (answer?.community.ownerId !== heirId) throw error;
    }
  }

  private async letIn(communityId: string, heirId: string, { tell, isWanted }: Farewell): Promise<void> {
    tell('Проверяем, в какие каналы нужно подключить нового владельца…');
    const channels = await this.closedChannels(communityId);
    const unsent = await sendLastWords(this.services.allSent, channels, tell);
    const outside = [...channels];
    let lastSuccessAt = performance.now();
    for (let tries = 0; outside[0] && isWanted(); tries++) {
      const isRepeated = tries >= channels.length;
      const longestMs = isRepeated ? NEW_KEYS_MS : LONGEST_WITHOUT_SUCCESS_MS;
      if (performance.now() - lastSuccessAt > longestMs) break;
      if (isRepeated) await pause(PAUSE_MS);
      const next = channels.length - outside.length + 1;
      tell(`Подключаем нового владельца к закрытым каналам: ${next} из ${channels.length}…`);
      const [channel] = outside.splice(0, 1) as [CommunityChannel];
      if (await this.letIntoChannel(channel, heirId)) lastSuccessAt = performance.now();
      else outside.push(channel);
    }
    if (!isWanted()) throw new UserError(cancelledText);
    // Fails if only the connection was lost.
    if (outside.length > 0) await this.services.communitiesApi.getCommunity(communityId);
    // In their order: of the later ones, some may not have been tried.
    const names = channels.filter((channel) => outside.includes(channel)).map(({ name }) => name);
    const closed = names.length > 0 ? closedText(names) : null;
    this.warnings.tellOnce(attemptOf({ communityId, heirId }), [unsent, closed]);
  }

  /** Where everybody may come in, the old owner stays and can let others in later. */
  private async closedChannels(communityId: string): Promise<CommunityChannel[]> {
    const api = this.services.communitiesApi;
    const [{ community }, { roles }] = await Promise.all([
      api.getCommunity(communityId),
      api.getRoles(communityId),
    ]);
    const everyone = roles.find(({ isEveryone }) => isEveryone);
    const all = withFullNames(community);
    if (!everyone?.permissions.includes(VIEW)) return all;
    const requests = new LimitedRequests(REQUESTS_AT_ONCE);
    const closedAmong = async <Place extends { id: string }>(
      places: readonly Place[],
      read: (id: string) => Promise<{ overrides: PermissionOverride[] }>,
    ) => {
      const isClosed = async ({ id }: Place) => {
        const { overrides } = await read(id);
        return overrides.some(({ targetId, deny }) => targetId === everyone.id && deny.includes(VIEW));
      };
      const closed = places.map((place) => requests.run(() => isClosed(place)).catch(() => true));
      const answers = await Promise.all(closed);
      return places.filter((_, index) => answers[index]);
    };
    const [categories, channels] = await Promise.all([
      closedAmong(community.categories, (id) => api.getCategoryPermissionOverrides(communityId, id)),
      closedAmong(all, (id) => api.getChannelPermissionOverrides(communityId, id)),
    ]);
    return all.filter(
      (channel) => channels.includes(channel) || categories.some(({ id }) => id === channel.categoryId),
    );
  }

  /** Resolves with whether the heir is inside, or somebody else who can let them in. */
  private async letIntoChannel(channel: CommunityChannel, heirId: string): Promise<boolean> {
    const isInside = (userId?: string) =>
      within(LONGEST_ADMISSION_MS, this.services.admitBeforeLeaving(channel.chatId, userId));
    try {
      if (await isInside(heirId)) return true;
      await this.lend(channel, heirId);
      return (await isInside(heirId)) || (await isInside());
    } catch (error) {
      console.warn('[communities] it is unknown who is inside a channel', channel.id, error);
      return false;
    }
  }

  private async lend({ communityId, id: channelId }: CommunityChannel, heirId: string): Promise<void> {
    const rule = await this.ruleOf({ communityId, channelId, heirId });
    if (rule.allow.includes(VIEW)) return;
    const loan = { communityId, channelId, heirId, wasDenied: rule.deny.includes(VIEW) };
    // First, since the application may end at any moment.
    this.setLoans([...this.loans(), loan]);
    await this.setRule(loan, { allow: [...rule.allow, VIEW], deny: without(rule.deny) });
  }

  /** Also of a community that was handed over, where the service allows that. */
  private async endLoans(): Promise<void> {
    clearTimeout(this.nextTry);
    await this.endEach(this.loans());
    if (this.loans().length > 0 && !this.isStopped) {
      this.nextTry = setTimeout(() => void this.tidyUp(), RETRY_MS);
    }
  }

  private async endEach(loans: readonly Loan[]): Promise<void> {
    for (const loan of loans) {
      // Out of a channel and in again, somebody who is away would need another key, and has only a few.
      if (this.warnings.wasGiven(attemptOf(loan))) continue;
      const isThis = ({ channelId, heirId }: Loan) => channelId === loan.channelId && heirId === loan.heirId;
      const others = this.loans().filter((one) => !isThis(one));
      try {
        const { allow, deny } = await this.ruleOf(loan);
        const otherDenials = without(deny);
        await this.setRule(loan, {
          allow: without(allow),
          deny: loan.wasDenied ? [...otherDenials, VIEW] : otherDenials,
        });
      } catch (error) {
        if (!isRefusal(error)) {
          // At the end, since it may fail for ever.
          this.setLoans([...others, loan]);
          if (error instanceof ApiError) continue;
          // Without a connection all others would fail as well, each after a while.
          return;
        }
      }
      this.setLoans(others);
    }
  }

  private async ruleOf({ communityId, channelId, heirId }: Omit<Loan, 'wasDenied'>): Promise<Rights> {
    const api = this.services.communitiesApi;
    const { overrides } = await api.getChannelPermissionOverrides(communityId, channelId);
    const rule = overrides.find(({ targetType, targetId }) => targetType === 'member' && targetId === heirId);
    return rule ?? { allow: [], deny: [] };
  }

  private async setRule({ communityId, channelId, heirId }: Loan, rights: Rights): Promise<void> {
    const rule = { targetType: 'member', targetId: heirId, ...rights } as const;
    await this.services.communitiesApi.updateChannelPermissionOverride(communityId, channelId, rule);
  }

  private loans(): readonly Loan[] {
    const stored = readStoredJson(this.services.storage, this.key);
    return Array.isArray(stored) ? stored : [];
  }

  private setLoans(loans: readonly Loan[]): void {
    const { storage } = this.services;
    if (loans.length > 0) storage.setItem(this.key, JSON.stringify(loans));
    else storage.removeItem(this.key);
  }

  /** Another tab must not take back what this one has just lent. */
  private async inOneTab(work: () => Promise<void>): Promise<void> {
    const locks = globalThis.navigator?.locks;
    await (locks ? locks.request(this.key, work) : work());
  }
}
