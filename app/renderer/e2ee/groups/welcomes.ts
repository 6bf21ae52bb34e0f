import {
  ChatWaitingError,
  existingChatPeerWaiting,
  freshGroupKeysNeeded,
  groupAdmissionWaiting,
  groupChangeRefused,
  isGroupMaterialPending,
  thisDeviceWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import type { AllowedDevices } from '@nadri/shared/e2ee/store/store-operations';
import { type ChatCryptoState, type CryptoWelcome, chatPath, memberDevices } from '../chat-records';
import type { DeviceLink } from '../device-link';
import { apiFailureStatus, errorText } from '../transport-errors';
import { isIdentityChanged } from './conflicts';
import { hasMembershipPolicy } from './group-policy';
import type { Groups } from './groups';
import type { KeyPackages } from './key-packages';
import type { Rosters } from './rosters';

/** Why a group could not be joined yet. */
export interface GroupWaitingNotice {
  chatId: string;
  kind: 'material' | 'identity' | 'security' | 'connection';
  message: string;
}

/** A fresh welcome has replaced the one that was to be refreshed. */
export const welcomeRefreshGoneText = `${freshGroupKeysNeeded} Получаем актуальное подключение.`;

export const reconnectingText = `${freshGroupKeysNeeded} Переподключение продолжится автоматически; история сохранена.`;

/** The last one: this device doesn't know of a change of its own, since its computer was set back to an earlier state. */
const LOST_PLACE = /message_rejected|commit_rejected|LOCAL_ROLLBACK/;
/** Any member can make such changes. */
const UNTRUSTED_CHANGE = /SECURITY_(?:UNTRUSTED_MLS_LEAF|MLS_SENDER_MISMATCH)/;

const WELCOME_TRIES = 3;
/** The welcome comes right after the change of the group, unless the member who made both is gone in between. */
const WELCOME_WAIT_MS = 45_000;
const ACKNOWLEDGING_WORKERS = 4;
const REMEMBERED_ACKNOWLEDGEMENTS = 1024;

/** Joins groups, and joins again where this device has lost its place. */
export class Welcomes {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly rosters: Rosters,
    private readonly keyPackages: KeyPackages,
  ) {}

  welcomes(): Promise<CryptoWelcome[]> {
    return this.link.signedRequest('GET', '/crypto/welcomes');
  }

  async joinWelcomes(chatId?: string, given?: readonly CryptoWelcome[]): Promise<string[]> {
    for (let attempt = 1; ; attempt++) {
      try {
        const welcomes = attempt === 1 && given ? given : await this.welcomes();
        return await this.joinWelcomeBatch(welcomes, chatId);
      } catch (error) {
        if (errorText(error) !== welcomeRefreshGoneText || attempt === WELCOME_TRIES) throw error;
      }
    }
  }

  /** One chat that can't be joined doesn't keep the others waiting. */
  async joinAvailableWelcomes(): Promise<{ joined: string[]; waiting: GroupWaitingNotice[] }> {
    const welcomes = await this.welcomes();
    const joined: string[] = [];
    const waiting: GroupWaitingNotice[] = [];
    for (const chatId of new Set(welcomes.map((welcome) => welcome.chatId))) {
      try {
        joined.push(...(await this.joinWelcomes(chatId, welcomes)));
      } catch (error) {
        waiting.push({ chatId, ...waitingNotice(error) });
      }
    }
    return { joined, waiting };
  }

  private async joinWelcomeBatch(welcomes: readonly CryptoWelcome[], onlyChatId?: string): Promise<string[]> {
    const newestFirst = [...welcomes].sort((first, second) => second.sequence - first.sequence);
    const handled: CryptoWelcome[] = [];
    const joined: string[] = [];
    try {
      for (const welcome of newestFirst) {
        const { chatId } = welcome;
        if (onlyChatId && chatId !== onlyChatId) continue;
        if (await this.isNew(chatId, welcome)) {
          await this.joinChat(welcome);
          joined.push(chatId);
        }
        handled.push(welcome);
      }
    } catch (error) {
      await this.acknowledgeWelcomes(handled).catch(() => {});
      throw error;
    }
    await this.acknowledgeWelcomes(handled);
    // The chat is joined all the same: the next backup publishes what is missing.
    if (joined.length) await this.keyPackages.replenishKeyPackages().catch(() => {});
    return joined;
  }

  /** Event numbers begin anew in a group that replaces one which nobody was left in. */
  async isNew(chatId: string, { sequence }: CryptoWelcome): Promise<boolean> {
    const local = await this.groups.localCheckpoint(chatId);
    if (!local.groupId || local.sequence < sequence) return true;
    const path = `${this.groups.groupPath(chatId)}/state`;
    const state = await this.link.requestUncached<ChatCryptoState | undefined>('GET', path);
    return state !== undefined && state.groupId !== local.groupId;
  }

  private async joinChat(welcome: CryptoWelcome): Promise<void> {
    const { chatId } = welcome;
    if (welcome.refreshRequestedAt) {
      this.noteLostPlace(chatId);
      throw new ChatWaitingError(reconnectingText);
    }
    // What the group is judged by must not be older than the welcome.
    this.link.forgetAnswers();
    const { allowed, undecided } = await this.rosters.groupDevices(chatId);
    // It would take the place of a group that is known, and anybody can make one with keys that nobody knows.
    if (undecided.size && (await this.groups.localCheckpoint(chatId)).groupId) {
      const members = memberDevices(await this.groups.groupState(chatId));
      if ([...undecided].some((id) => members.has(id))) throw new ChatWaitingError(groupAdmissionWaiting);
    }
    await this.joinWelcome(chatId, welcome, allowed);
  }

  private async acknowledgeWelcomes(welcomes: readonly CryptoWelcome[]): Promise<void> {
    if (!welcomes.length) return;
    const me = await this.link.identity();
    const { welcomeAcks } = this.link.coordination;
    const waiting = [...welcomes];
    const work = async () => {
      for (let welcome = waiting.shift(); welcome; welcome = waiting.shift()) {
        const key = [this.link.baseUrl, this.link.userId, me.id, welcome.id].join(':');
        let acknowledgement = welcomeAcks.get(key);
        if (!acknowledgement) {
          const started = this.link.signedRequest('POST', `/crypto/welcomes/${welcome.id}/ack`, {});
          acknowledgement = started;
          welcomeAcks.set(key, started);
          started.catch(() => {
            if (welcomeAcks.get(key) === started) welcomeAcks.delete(key);
          });
        }
        await acknowledgement;
      }
    };
    await Promise.all(Array.from({ length: ACKNOWLEDGING_WORKERS }, work));
    for (const oldest of welcomeAcks.keys()) {
      if (welcomeAcks.size <= REMEMBERED_ACKNOWLEDGEMENTS) break;
      welcomeAcks.delete(oldest);
    }
  }

  async joinWelcome(chatId: string, welcome: CryptoWelcome, allowedMembers: AllowedDevices): Promise<void> {
    const { sequence, epoch, bytes } = welcome;
    const { groupId: expectedGroupId } = await this.groups.requireGroupState(chatId);
    const expected = { expectedGroupId, expectedEpoch: epoch, allowedMembers };
    try {
      await this.link.store.join({ chatId, welcome: bytes, sequence, ...expected });
    } catch (error) {
      const text = errorText(error);
      if (text.includes('SECURITY_')) throw error;
      const local = await this.groups.localCheckpoint(chatId);
      if (local.groupId && local.sequence >= sequence && local.epoch >= epoch) return;
      // A welcome that nobody can use is its sender's fault: another member can make a good one.
      if (!/welcome_lifetime_expired|welcome_key_package_missing|join_failed/.test(text)) throw error;
      await this.keyPackages.ensureKeyPackage();
      await this.requestRefresh(chatId, welcome.id);
      throw new ChatWaitingError(
        `${freshGroupKeysNeeded} Откройте Nadri на другом доверенном устройстве участника. Подключение продолжится автоматически; история сохранена.`,
      );
    }
  }

  private async requestRefresh(chatId: string, welcomeId: string): Promise<void> {
    const base = chatId === this.groups.selfChatId ? '/crypto/self/welcomes' : '/crypto/welcomes';
    try {
      await this.link.signedRequest('POST', `${base}/${welcomeId}/refresh`, {});
    } catch (error) {
      throw apiFailureStatus(error) === 404 ? new ChatWaitingError(welcomeRefreshGoneText) : error;
    }
  }

  /** Asks the other members to let this device in again, which keeps its last good state until then. */
  private async requestRejoin(chatId: string): Promise<void> {
    await this.keyPackages.ensureKeyPackage();
    await this.link.signedRequest('POST', `${this.groups.groupPath(chatId)}/rejoin`, {});
    this.noteLostPlace(chatId);
  }

  private noteLostPlace(chatId: string): void {
    const { lostPlaces } = this.link.coordination;
    const key = `${this.link.userId}:${chatId}`;
    if (!lostPlaces.has(key)) lostPlaces.set(key, undefined);
  }

  /**
   * For an event that this device can't take although it is in the group. It is never passed over: others may have taken
   * it, and would go on without this device.
   */
  async refuseEvent(chatId: string, error: unknown): Promise<never> {
    const text = errorText(error);
    if (LOST_PLACE.test(text)) await this.requestRejoin(chatId);
    else if (!UNTRUSTED_CHANGE.test(text)) throw error;
    throw new ChatWaitingError(chatId === this.groups.selfChatId ? reconnectingText : groupChangeRefused, {
      cause: error,
    });
  }

  /** After a removal the device starts again where it was let back in; returns whether it had to join for that. */
  async ensureCurrentAdmission(chatId: string, fresh = false): Promise<boolean> {
    const path = `${chatPath(chatId)}/state`;
    const state = fresh
      ? await this.link.requestUncached<ChatCryptoState | undefined>('GET', path)
      : await this.groups.groupState(chatId);
    if (!state || !hasMembershipPolicy(state)) return false;
    const me = await this.link.identity();
    if (!memberDevices(state).has(me.id)) {
      await this.rosters.assertTrusted(me);
      throw new ChatWaitingError(
        (await this.needsComparing(chatId)) ? groupAdmissionWaiting : existingChatPeerWaiting,
      );
    }
    const admission = state.admissionSequences?.[me.id];
    if (!Number.isSafeInteger(admission) || admission! < 0) {
      throw new Error('SECURITY_GROUP_ADMISSION_CHECKPOINT');
    }
    const isCurrent = async () => {
      const { groupId, sequence } = await this.groups.localCheckpoint(chatId);
      return groupId === state.groupId && sequence >= admission!;
    };
    if (await isCurrent()) {
      if (!(await this.groups.localCheckpoint(chatId)).removed) return false;
      if (!fresh) return this.ensureCurrentAdmission(chatId, true);
      // A member has taken this device out under the name of another change, which the service can't see.
      await this.requestRejoin(chatId);
      throw new ChatWaitingError(groupChangeRefused);
    }
    await this.joinWelcomes(chatId);
    if (await isCurrent()) return true;
    await this.askForLostWelcome(chatId, admission!);
    throw new ChatWaitingError(thisDeviceWaiting);
  }

  /**
   * Whether members let in this account, which was reset, only once one of them has compared its code. Who is outside can't check
   * the word that the service lists.
   */
  private needsComparing(chatId: string): Promise<boolean> {
    const { userId } = this.link;
    return this.rosters.groupDevices(chatId).then(
      ({ outside, unsponsored }) => outside.has(userId) && unsponsored.has(userId),
      () => false,
    );
  }

  /**
   * For a member without a welcome, some time after that event. Others count this device as one of them and make no copies for
   * it: nobody else would notice that it is still outside.
   */
  async askForLostWelcome(chatId: string, sequence: number): Promise<void> {
    const isRecent = this.link.now() - (await this.timeOf(chatId, sequence)) < WELCOME_WAIT_MS;
    if (!isRecent) await this.requestRejoin(chatId);
  }

  /** Asked for once: all that was written since comes with it. */
  private async timeOf(chatId: string, sequence: number): Promise<number> {
    // There is no such event for the founder, whose computer was set back to an earlier state.
    if (!sequence) return 0;
    const { admissionTimes } = this.link.coordination;
    const key = `${chatId}:${sequence}`;
    let time = admissionTimes.get(key);
    if (time === undefined) {
      const [event] = await this.groups.groupEvents(chatId, sequence - 1);
      time = event ? Date.parse(event.createdAt) : 0;
      admissionTimes.set(key, time);
    }
    return time;
  }

  async recoverReadmission(chatId: string, error: unknown): Promise<boolean> {
    const text = errorText(error);
    if (!LOST_PLACE.test(text) || text.includes('SECURITY_')) return false;
    return this.ensureCurrentAdmission(chatId, true);
  }
}

const REFUSED_GROUP_TEXT =
  'Данные одной из групп не прошли проверку безопасности. Прежняя история сохранена.';

export function waitingNotice(error: unknown): Omit<GroupWaitingNotice, 'chatId'> {
  const text = errorText(error);
  if (text === groupAdmissionWaiting || isIdentityChanged(error)) {
    return {
      kind: 'identity',
      message: 'Изменился ключ участника. Проверьте его защитный номер; прежняя история сохранена.',
    };
  }
  if (isGroupMaterialPending(error)) {
    return {
      kind: 'material',
      message: 'Ожидаем свежих ключей группы. Откройте Nadri на другом доверенном устройстве.',
    };
  }
  if (UNTRUSTED_CHANGE.test(text)) return { kind: 'material', message: REFUSED_GROUP_TEXT };
  if (text.includes('SECURITY_')) {
    return { kind: 'security', message: REFUSED_GROUP_TEXT };
  }
  return {
    kind: 'connection',
    message: 'Подключение одной из групп будет повторено при восстановлении связи.',
  };
}
