import { sha } from '@nadri/shared/e2ee/encoding';
import { isPlainRecord, ownEntry } from '@nadri/shared/values';
import { readStoredJson } from '../core/stored-json';
import type { RecoveryChat } from './chat-records';
import { type ListedChat, NewChats, TURN_MS } from './new-chats';

interface OrderlyGroup {
  /** What the list of chats said of the group then. */
  readonly line: string;
  /** On the monotonic clock. */
  readonly trustedUntil: number;
  /** The account's trusted devices at that time. */
  readonly ownDeviceIds: string;
  /** Something will be due there though nothing changes: the next start may be the only time to do it. */
  readonly isTemporary: boolean;
  /** Since when there is something to do for its members, on the monotonic clock, and who they were then. */
  task?: { readonly members: string; readonly since: number } | undefined;
}

/** Keys are to be renewed by the clock alone. Not all groups at once: each is trusted for one to two times as long. */
const TRUST_MS = 60 * 60_000;
/** A device waits to be let in, or may do so: a service that gives no marks doesn't say it. */
const SHORT_TRUST_MS = 50_000;
/** The service has not taken this device's word for somebody's new keys. */
const WORD_TRUST_MS = 10 * 60_000;
/** Most members of a large group are away: one in so many goes first. */
const MEMBERS_FOR_EACH_FIRST = 32;
/** In place of the mark of a group that this device has just come into. */
const NOT_SEEN = 'not seen';

/** Beside the chats in the storage. */
const COMPARED = 'compared codes';

/** What is still to be done in a group that is in order: renew the keys with which this device came, or let in others. */
export type OpenMatter = 'first keys' | 'device outside' | 'word for new keys';

/** The mark stands for the members. */
const lineOf = ({ members, ...chat }: RecoveryChat) =>
  JSON.stringify(chat.upkeepMark ? chat : { members, ...chat });

/** The groups of a device that were in order when it last looked them through. */
export class OrderlyGroups {
  readonly newChats: NewChats;
  private readonly groups = new Map<string, OrderlyGroup>();
  private readonly met: Set<string>;
  private readonly key: string;
  /** Stands for all codes that the user has compared. */
  private compared: unknown;

  /** After a start, those groups are known that have not changed since the last run. */
  constructor(
    private readonly deviceId: string,
    /** Those that the account trusts. */
    public ownDeviceIds: readonly string[],
    chats: readonly RecoveryChat[],
    private readonly storage: Pick<Storage, 'getItem' | 'setItem'> | undefined,
  ) {
    this.met = new Set(chats.map(({ chatId }) => chatId));
    this.newChats = new NewChats(deviceId);
    this.key = `nadri:orderly-groups:v2:${deviceId}`;
    const lines = storage && readStoredJson(storage, this.key);
    if (!isPlainRecord(lines)) return;
    this.compared = ownEntry(lines, COMPARED);
    for (const chat of chats) {
      const isUnchanged = !!chat.upkeepMark && ownEntry(lines, chat.chatId) === lineOf(chat);
      if (isUnchanged) this.trust(chat, Math.random() * TRUST_MS);
    }
  }

  /** Somebody with new keys may wait in any group until the user has compared their code, perhaps on another device. */
  noteCompared(compared: string): void {
    if (this.compared === compared) return;
    this.compared = compared;
    for (const [chatId, known] of this.groups)
      this.groups.set(chatId, { ...known, trustedUntil: 0, isTemporary: true });
  }

  /** Whether the chat has come since the start, and this device has not been seen in its group before. */
  isNew({ chatId, upkeepMark }: RecoveryChat): boolean {
    return !!upkeepMark && !this.met.has(chatId);
  }

  /** Where many are let in one after another, whoever has let in this device goes on, and needs no help at once. */
  meet(chat: RecoveryChat, areOthersOutside: boolean): void {
    this.met.add(chat.chatId);
    if (areOthersOutside) this.trust({ ...chat, upkeepMark: NOT_SEEN }, 0, true);
  }

  /** This device goes on with those who come there. */
  noteSetUp(chat: ListedChat): void {
    this.met.add(chat.chatId);
    this.newChats.noteDone(chat);
  }

  /** An idle application does this all the time: a group in which nothing has changed since is left alone. */
  isUnchanged(chat: RecoveryChat): boolean {
    const known = this.groups.get(chat.chatId);
    if (known?.line !== lineOf(chat)) return false;
    // Others have done it, or nobody has to any more: whoever comes next begins a new one.
    known.task = undefined;
    return performance.now() < known.trustedUntil;
  }

  hasNews(chat: RecoveryChat): boolean {
    const known = this.groups.get(chat.chatId);
    return !!known && known.line !== lineOf(chat);
  }

  /** Whether something has come to the chat, but nothing is to be done there once the device has read it. */
  hasOnlyMessages(chat: RecoveryChat): boolean {
    const known = this.groups.get(chat.chatId);
    if (!known || !chat.upkeepMark || !this.hasNews(chat)) return false;
    const { sequence } = chat;
    return lineOf({ ...JSON.parse(known.line), sequence }) === lineOf(chat);
  }

  passMessages(chat: RecoveryChat): void {
    const known = this.groups.get(chat.chatId);
    if (known) this.groups.set(chat.chatId, { ...known, line: lineOf(chat) });
  }

  /**
   * Whether other members are to see to the group first. All at once they would use up the keys of whoever is to be let in. Each
   * device reckons its turn by itself; for each change it is another one's.
   */
  async isLeftToOthers(chat: RecoveryChat, readMembers: () => Promise<string[]>): Promise<boolean> {
    const known = this.groups.get(chat.chatId);
    if (!known || !chat.upkeepMark) return false;
    const { groupId, upkeepMark }: RecoveryChat = JSON.parse(known.line);
    const isNewTask = upkeepMark !== chat.upkeepMark && groupId === chat.groupId;
    // For a new computer of the account, its user waits.
    if (!isNewTask || known.ownDeviceIds !== this.ownDeviceIds.join()) return false;

    const ids = (await readMembers()).sort();
    if (!ids.includes(this.deviceId)) return false;
    const members = ids.join();
    // As long as others let one after another in, they need no help.
    if (known.task?.members !== members) known.task = { members, since: performance.now() };
    const first = Number.parseInt((await sha(chat.chatId + chat.upkeepMark)).slice(0, 8), 16);
    const place = (ids.indexOf(this.deviceId) + ids.length - (first % ids.length)) % ids.length;
    const turn = place < ids.length / MEMBERS_FOR_EACH_FIRST ? 0 : place <= ids.length / 2 ? 1 : 2;
    const before = upkeepMark === NOT_SEEN ? 1 : 0;
    return performance.now() < known.task.since + (before + turn) * TURN_MS;
  }

  forget({ chatId }: RecoveryChat): void {
    this.groups.delete(chatId);
  }

  note(chat: RecoveryChat, open?: OpenMatter): void {
    const isShort = !chat.upkeepMark || open === 'device outside';
    const time = open === 'word for new keys' ? WORD_TRUST_MS : TRUST_MS * (1 + Math.random());
    this.trust(chat, isShort ? SHORT_TRUST_MS : time, !!open);
  }

  /** It is looked at again in the next pass, but what is to be done next goes in turn as ever. */
  noteFailure(chat: RecoveryChat): void {
    this.trust(chat, 0, true);
  }

  /** For the next start. */
  save(): void {
    const lasting = [...this.groups].filter(([, { isTemporary }]) => !isTemporary);
    const lines = lasting.map(([chatId, { line }]) => [chatId, line]);
    const stored = { ...Object.fromEntries(lines), [COMPARED]: this.compared };
    try {
      this.storage?.setItem(this.key, JSON.stringify(stored));
    } catch {
      // Without room all groups are looked through again.
    }
  }

  private trust(chat: RecoveryChat, time: number, isTemporary = false): void {
    const trustedUntil = performance.now() + time;
    const ownDeviceIds = this.ownDeviceIds.join();
    this.groups.set(chat.chatId, { line: lineOf(chat), ownDeviceIds, trustedUntil, isTemporary });
  }
}
