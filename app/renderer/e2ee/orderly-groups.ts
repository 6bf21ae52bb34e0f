import { isPlainRecord, ownEntry } from '@nadri/shared/values';
import { readStoredJson } from '../core/stored-json';
import type { RecoveryChat } from './chat-records';

interface OrderlyGroup {
  /** What the list of chats said of the group then. */
  readonly line: string;
  /** On the monotonic clock. */
  readonly trustedUntil: number;
  /** Something will be due there though nothing changes: the next start may be the only time to do it. */
  readonly isTemporary: boolean;
}

/** Keys are to be renewed by the clock alone. Not all groups at once: each is trusted for one to two times as long. */
const TRUST_MS = 60 * 60_000;
/** A device waits to be let in, or may do so: a service that gives no marks doesn't say it. */
const SHORT_TRUST_MS = 50_000;

/** What is still to be done in a group that is in order: renew the keys with which this device came, or let in another. */
export type OpenMatter = 'first keys' | 'device outside';

/** The mark stands for the members. */
const lineOf = ({ members, ...chat }: RecoveryChat) =>
  JSON.stringify(chat.upkeepMark ? chat : { members, ...chat });

/** The groups of a device that were in order when it last looked them through. */
export class OrderlyGroups {
  private readonly groups = new Map<string, OrderlyGroup>();
  private readonly key: string;

  /** After a start, those groups are known that have not changed since the last run. */
  constructor(
    deviceId: string,
    chats: readonly RecoveryChat[],
    private readonly storage: Pick<Storage, 'getItem' | 'setItem'> | undefined,
  ) {
    this.key = `nadri:orderly-groups:v1:${deviceId}`;
    const lines = storage && readStoredJson(storage, this.key);
    if (!isPlainRecord(lines)) return;
    for (const chat of chats) {
      const isUnchanged = !!chat.upkeepMark && ownEntry(lines, chat.chatId) === lineOf(chat);
      if (isUnchanged) this.trust(chat, Math.random() * TRUST_MS);
    }
  }

  /** An idle application does this all the time: a group in which nothing has changed since is left alone. */
  isUnchanged(chat: RecoveryChat): boolean {
    const known = this.groups.get(chat.chatId);
    return known?.line === lineOf(chat) && performance.now() < known.trustedUntil;
  }

  hasNews(chat: RecoveryChat): boolean {
    const known = this.groups.get(chat.chatId);
    return !!known && known.line !== lineOf(chat);
  }

  /** The device has read all that has come to the chat since. Messages alone leave nothing to look after. */
  passMessages(chat: RecoveryChat): void {
    const known = this.groups.get(chat.chatId);
    if (!known || !chat.upkeepMark) return;
    const line = lineOf(chat);
    const { sequence } = chat;
    if (lineOf({ ...JSON.parse(known.line), sequence }) === line) {
      this.groups.set(chat.chatId, { ...known, line });
    }
  }

  forget({ chatId }: RecoveryChat): void {
    this.groups.delete(chatId);
  }

  note(chat: RecoveryChat, open?: OpenMatter): void {
    const isShort = !chat.upkeepMark || open === 'device outside';
    this.trust(chat, isShort ? SHORT_TRUST_MS : TRUST_MS * (1 + Math.random()), !!open);
  }

  /** For the next start. */
  save(): void {
    const lasting = [...this.groups].filter(([, { isTemporary }]) => !isTemporary);
    const lines = lasting.map(([chatId, { line }]) => [chatId, line]);
    try {
      this.storage?.setItem(this.key, JSON.stringify(Object.fromEntries(lines)));
    } catch {
      // Without room all groups are looked through again.
    }
  }

  private trust(chat: RecoveryChat, time: number, isTemporary = false): void {
    const trustedUntil = performance.now() + time;
    this.groups.set(chat.chatId, { line: lineOf(chat), trustedUntil, isTemporary });
  }
}
