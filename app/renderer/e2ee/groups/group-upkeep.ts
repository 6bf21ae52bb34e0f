import type { Attachments } from '../attachments';
import type { DeviceLink } from '../device-link';
import type { Backups, RecoveryChat } from '../devices/backups';
import { apiFailureStatus, errorText } from '../transport-errors';
import type { Enrollment } from './enrollment';
import type { GroupLog } from './group-log';
import type { SelfGroup } from './self-group';

export interface MaintenanceNotice {
  chatId: string;
  message: string;
}

/** Beginnings of the texts that say what a group waits for. */
const WAITING_TEXTS = ['Группа ждёт', 'Одно из доверенных устройств'];

/** Keys are to be renewed by the clock alone. Not all groups at once: each is trusted for one to two times as long. */
const TRUST_MS = 60 * 60_000;
/** A service that gives no marks doesn't say which devices wait to be let in. */
const TRUST_WITHOUT_MARK_MS = 50_000;
/** After a start all groups are unknown. What else the account waits for shouldn't wait for all of them. */
const MAX_ROUTINE_LOOKS = 20;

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

  /**
   * Differs as soon as anything waits for this device: at the service, for whose mark it needs no signature, or here.
   * Undefined when the service gives no marks.
   */
  async accountSigns(deviceId: string): Promise<string | undefined> {
    const waitingHere = await this.waitingHere();
    try {
      const { mark } = await this.link.request('GET', `/crypto/devices/${deviceId}/mark`);
      return JSON.stringify([mark, ...waitingHere]);
    } catch (error) {
      if (!apiFailureStatus(error)) throw error;
      return undefined;
    }
  }

  /**
   * Keeps the keys of all groups fresh. `pause` lets the user's own work go first. With many groups to look at for no
   * special reason, some are left for the next call, and `isComplete` is false.
   */
  async maintainGroups(
    pause: () => Promise<unknown> = async () => {},
  ): Promise<{ waiting: MaintenanceNotice[]; isComplete: boolean }> {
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
    const waitingHere = await this.waitingHere();
    let routineLooks = 0;
    let isComplete = true;
    for (const chat of chats) {
      const { chatId } = chat;
      const isUrgent = waitingHere.includes(chatId) || this.hasNews(chat);
      if (!isUrgent && this.isUnchanged(chat)) continue;
      if (!isUrgent && routineLooks === MAX_ROUTINE_LOOKS) {
        isComplete = false;
        continue;
      }
      await pause();
      try {
        await this.link.withMetadataSnapshot(() => this.maintainGroup(chat));
        // Groups that stay in disorder are looked at each time: they must not keep the others from their turn.
        if (!isUrgent && this.isUnchanged(chat)) routineLooks++;
      } catch (error) {
        const text = errorText(error);
        const message = WAITING_TEXTS.some((beginning) => text.startsWith(beginning))
          ? text
          : 'Подготовка защищённой группы будет повторена при подключении.';
        waiting.push({ chatId, message });
      }
    }
    return { waiting, isComplete };
  }

  /** The chats that have something to deliver. */
  private async waitingHere(): Promise<string[]> {
    const { deferred } = await this.link.store.deferred_send();
    const { chatIds } = await this.link.store.set_aside_chats();
    return [...(deferred ? [deferred.chatId] : []), ...chatIds];
  }

  private hasNews(chat: RecoveryChat): boolean {
    const known = this.orderlyGroups.get(this.keyOf(chat));
    return !!known && known.line !== JSON.stringify(chat);
  }

  /** An idle application does this all the time: a group in which nothing has changed since is left alone. */
  private isUnchanged(chat: RecoveryChat): boolean {
    const known = this.orderlyGroups.get(this.keyOf(chat));
    return known?.line === JSON.stringify(chat) && performance.now() < known.trustedUntil;
  }

  private async maintainGroup(chat: RecoveryChat): Promise<void> {
    const { chatId, groupId } = chat;
    const key = this.keyOf(chat);
    this.orderlyGroups.delete(key);
    const isInside = (await this.log.groups.localCheckpoint(chatId)).groupId === groupId;
    if (isInside) await this.log.membership.maintainGroupMaterial(chatId, chat.hasWaitingDevices);
    await this.enrollment.resumeEnrollment(chatId);
    if (isInside && (await this.enrollment.isProtected(chatId))) {
      const trust = chat.upkeepMark ? TRUST_MS * (1 + Math.random()) : TRUST_WITHOUT_MARK_MS;
      this.orderlyGroups.set(key, { line: JSON.stringify(chat), trustedUntil: performance.now() + trust });
    }
  }

  private get orderlyGroups() {
    return this.link.coordination.orderlyGroups;
  }

  private keyOf = ({ chatId }: RecoveryChat) => `${this.link.userId}:${chatId}`;
}
