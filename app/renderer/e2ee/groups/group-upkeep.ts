import type { Attachments } from '../attachments';
import type { DeviceLink } from '../device-link';
import type { Backups, RecoveryChat } from '../devices/backups';
import { recoveryFlights } from '../devices/recovery-flights';
import { errorText } from '../transport-errors';
import { activeDevices } from './chat-records';
import type { Enrollment } from './enrollment';
import type { GroupLog } from './group-log';
import type { SelfGroup } from './self-group';

export interface MaintenanceNotice {
  chatId: string;
  message: string;
}

/** Beginnings of the texts that tell the user what a group waits for. */
const TELLING_TEXTS = ['Группа ждёт', 'Одно из доверенных устройств'];

/** Keys run out by the clock alone. */
const LONGEST_TRUST_MS = 10 * 60_000;

/** Keeps the groups of all chats fresh while the user does something else. */
export class GroupUpkeep {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly selfGroup: SelfGroup,
    private readonly enrollment: Enrollment,
    private readonly attachments: Attachments,
    private readonly backups: Backups,
  ) {}

  /** Keeps the keys of all groups fresh. `pause` lets the user's own work go first. */
  async maintainGroups(
    pause: () => Promise<unknown> = async () => {},
  ): Promise<{ waiting: MaintenanceNotice[] }> {
    this.attachments.finishInterruptedUpload();
    const chats = await this.backups.recoveryChats();
    const waiting: MaintenanceNotice[] = [];
    try {
      await this.selfGroup.membership.maintainGroupMaterial(this.log.groups.selfChatId);
    } catch {
      waiting.push({
        chatId: this.log.groups.selfChatId,
        message:
          'Ожидаем обновления ключей ваших устройств. Откройте Nadri на другом доверенном устройстве; попытка повторится автоматически.',
      });
    }
    for (const chat of chats) {
      const { chatId } = chat;
      await pause();
      try {
        await this.link.withMetadataSnapshot(() => this.#maintainGroup(chat));
      } catch (error) {
        const text = errorText(error);
        const message = TELLING_TEXTS.some((beginning) => text.startsWith(beginning))
          ? text
          : 'Подготовка защищённой группы будет повторена при подключении.';
        waiting.push({ chatId, message });
      }
    }
    return { waiting };
  }

  /** An idle application does this all the time: a group in which nothing has changed since is left alone. */
  async #maintainGroup(chat: RecoveryChat): Promise<void> {
    const { chatId, groupId } = chat;
    const { orderlyGroups } = recoveryFlights(this.link.services.scope);
    const key = `${this.link.userId}:${chatId}`;
    const signs = await this.#groupSigns(chat);
    const known = orderlyGroups.get(key);
    const isFresh = known?.signs === signs && performance.now() - known.seenAt < LONGEST_TRUST_MS;
    if (isFresh && !(await this.#hasWork(chatId))) return;

    orderlyGroups.delete(key);
    const isInside = (await this.log.groups.localCheckpoint(chatId)).groupId === groupId;
    if (isInside) await this.log.membership.maintainGroupMaterial(chatId);
    await this.enrollment.resumeEnrollment(chatId);
    if (isInside && (await this.enrollment.isProtected(chatId))) {
      orderlyGroups.set(key, { signs, seenAt: performance.now() });
    }
  }

  /** Differ as soon as a device has to be let in or taken out, or has written something. */
  async #groupSigns({ chatId, groupId, generation, sequence, members }: RecoveryChat): Promise<string> {
    const rosters = await this.log.rosters.chatRosters(chatId);
    const inside = new Set(Object.values(members));
    const outside = rosters
      .filter(({ canRead }) => canRead)
      .flatMap((roster) => activeDevices(roster).map(({ id }) => id))
      .filter((id) => !inside.has(id));
    // They can be added once they have published keys, which no roster tells.
    const joinable = outside.length ? (await this.log.groups.chatState(chatId))?.joinableDeviceIds : [];
    return JSON.stringify([
      groupId,
      generation,
      sequence,
      members,
      rosters.map(({ userId, version, canRead }) => [userId, version, canRead]),
      outside.filter((id) => joinable?.includes(id)),
    ]);
  }

  /** Things that a group waits for although it looks the same. */
  async #hasWork(chatId: string): Promise<boolean> {
    const { initial } = await this.link.store.get_initial_send({ chatId });
    const { deferred } = await this.link.store.deferred_send();
    return (
      !!initial || deferred?.chatId === chatId || (await this.log.groups.welcomeRefreshes(chatId)).length > 0
    );
  }
}
