import { contactPinSnapshot } from '@nadri/shared/e2ee/contact-trust';
import { sha } from '@nadri/shared/e2ee/encoding';
import type { Attachments } from './attachments';
import { memberDevices, type RecoveryChat } from './chat-records';
import type { DeviceLink } from './device-link';
import type { Enrollment } from './groups/enrollment';
import type { GroupLog } from './groups/group-log';
import type { SelfGroup } from './groups/self-group';
import type { History } from './history';
import type { ListedChat } from './new-chats';
import { type OpenMatter, OrderlyGroups } from './orderly-groups';
import { apiFailureStatus, errorText, isCryptoNetworkError } from './transport-errors';

export interface MaintenanceNotice {
  chatId: string;
  message: string;
}

/** How the texts begin that say what a group waits for, and which device is to be opened. */
const WAITING_TEXTS = ['Группа ждёт', 'Одно из доверенных устройств'];

/** After a long time away all groups may have changed. What else the account waits for shouldn't wait for all of them. */
const MAX_ROUTINE_LOOKS = 20;
/** Nor for all the channels of a new community. */
const SETTING_UP_MS = 20_000;
/** The list of chats is long where there are hundreds. */
const LOOK_BACK_MS = 5_000;

interface ListedGroup {
  readonly chat: ListedChat;
  /** Undefined as long as nobody has begun to set it up. */
  readonly group: RecoveryChat | undefined;
}

/** As a community shows its channels: people read and write in the first ones before they open any other. */
function inReadingOrder(chats: readonly RecoveryChat[], channels: readonly ListedChat[]): RecoveryChat[] {
  const places = new Map(channels.map(({ chatId }, place) => [chatId, place]));
  const placeOf = ({ chatId }: RecoveryChat) => places.get(chatId) ?? -1;
  return [...chats].sort((first, second) => placeOf(first) - placeOf(second));
}

/** Keeps the groups of all chats fresh while the user does something else. */
export class GroupUpkeep {
  /** Up to where the chats were read that wait for somebody to let this device in. */
  readonly #readOutside = new Map<string, string>();

  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
    private readonly selfGroup: SelfGroup,
    private readonly enrollment: Enrollment,
    private readonly attachments: Attachments,
    private readonly histories: History,
  ) {}

  /**
   * Differs as soon as anything waits for this device: at the service, for whose mark it needs no signature, or here.
   * Undefined when the service gives no marks.
   */
  async accountSigns(deviceId: string): Promise<string | undefined> {
    const waitingHere = await this.waitingHere();
    try {
      const { mark } = await this.link.request('GET', `/crypto/devices/${deviceId}/mark`);
      const { chatsToSetUp } = this.link.services;
      return JSON.stringify([mark, chatsToSetUp?.mark, ...waitingHere, ...(await this.filesLeft())]);
    } catch (error) {
      if (!apiFailureStatus(error)) throw error;
      return undefined;
    }
  }

  /**
   * Keeps the keys of all groups fresh. `pause` lets the user's own work go first, and `isAwaited` says whether the user waits
   * for what comes next. With many groups to look at for no special reason, some are left for the next call, and `isComplete`
   * is false.
   */
  async maintainGroups(
    pause: () => Promise<unknown> = async () => {},
    isAwaited = () => false,
  ): Promise<{ waiting: MaintenanceNotice[]; isComplete: boolean }> {
    this.attachments.finishInterruptedUpload();
    const channels = (await this.link.services.chatsToSetUp?.read()) ?? [];
    const readChats = async () => inReadingOrder(await this.log.groups.recoveryChats(), channels);
    const chats = await readChats();
    await this.forgetLeftGroups(chats);
    const orderly = await this.orderlyGroups(chats);
    const listed = this.listedChats(channels, chats, orderly);
    await this.offerKeys(listed, orderly.ownDeviceIds.length > 1).catch(() => {});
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
    const { pins } = await this.link.store.contact_pins();
    orderly.noteCompared(await sha(contactPinSnapshot(pins)));
    const waitingHere = await this.waitingHere();
    let routineLooks = 0;
    let isComplete = true;
    /** Returns whether it has looked the group through. */
    const look = async (chat: RecoveryChat): Promise<boolean> => {
      const { chatId } = chat;
      // What is wrong with it is seen when the group is looked through.
      if (orderly.isNew(chat)) await this.meet(orderly, chat).catch(() => {});
      if (orderly.hasOnlyMessages(chat) && (await this.read(chat, pause))) orderly.passMessages(chat);
      const isWaitingHere = waitingHere.includes(chatId);
      const isUrgent = isWaitingHere || orderly.hasNews(chat);
      if (!isUrgent && orderly.isUnchanged(chat)) return false;
      const isLeftForNow = isUrgent
        ? !isWaitingHere && (await orderly.isLeftToOthers(chat, () => this.readMembers(chatId)))
        : routineLooks === MAX_ROUTINE_LOOKS;
      if (isLeftForNow) {
        isComplete = false;
        return false;
      }
      await pause();
      try {
        orderly.forget(chat);
        await this.link.withMetadataSnapshot(async () => {
          if (await this.maintainGroup(chat)) orderly.note(chat, await this.openMatter(chat));
        });
        // Groups that stay in disorder are looked at each time: they must not keep the others from their turn.
        if (!isUrgent && orderly.isUnchanged(chat)) routineLooks++;
      } catch (error) {
        orderly.noteFailure(chat);
        const text = errorText(error);
        const message = WAITING_TEXTS.some((beginning) => text.startsWith(beginning))
          ? text
          : 'Подготовка защищённой группы будет повторена при подключении.';
        waiting.push({ chatId, message });
      }
      return true;
    };

    const ahead = new Set(chats.map(({ chatId }) => chatId));
    const marks = new Map(chats.map(({ chatId, upkeepMark }) => [chatId, upkeepMark]));
    let lastReadAt = performance.now();
    /** Whoever comes to a chat whose turn is over would wait for all the others. One chat at a time, so that these go on, too. */
    const lookBack = async () => {
      if (performance.now() < lastReadAt + LOOK_BACK_MS) return;
      const current = await readChats().catch(() => []);
      lastReadAt = performance.now();
      for (const chat of current) {
        const { chatId, upkeepMark } = chat;
        if (ahead.has(chatId) || marks.get(chatId) === upkeepMark) continue;
        const hasNewcomers =
          (await this.isInside(chat)) && (await this.hasNewcomers(chat).catch(() => false));
        if (hasNewcomers && !(await look(chat))) continue;
        marks.set(chatId, upkeepMark);
        if (hasNewcomers) return;
      }
    };
    for (const chat of chats) {
      ahead.delete(chat.chatId);
      if (await look(chat)) await lookBack();
    }
    orderly.save();
    const isAllSetUp = await this.setUpNewChats(listed, orderly, pause, isAwaited, lookBack);
    return { waiting, isComplete: isComplete && isAllSetUp };
  }

  /** Without those whose groups are known to be in order. */
  private listedChats(
    listed: readonly ListedChat[],
    chats: readonly RecoveryChat[],
    orderly: OrderlyGroups,
  ): ListedGroup[] {
    const groups = new Map(chats.map((chat) => [chat.chatId, chat]));
    return listed.flatMap((chat) => {
      const group = groups.get(chat.chatId);
      return group && orderly.isUnchanged(group) ? [] : { chat, group };
    });
  }

  /** Each takes a key of this device as soon as somebody lets it in, perhaps while it is away. */
  private async offerKeys(listed: readonly ListedGroup[], hasOtherDevices: boolean): Promise<void> {
    let outside = 0;
    for (const { chat, group } of listed) {
      const isFounder = !group && chat.turn === 'first' && !hasOtherDevices;
      if (!isFounder && !(group && (await this.isInside(group)))) outside++;
    }
    if (outside > 0) await this.log.keyPackages.ensureKeyPackage(outside);
  }

  /** Nobody can write in a channel before somebody who manages it has done so. Returns whether none is left for soon. */
  private async setUpNewChats(
    listed: readonly ListedGroup[],
    orderly: OrderlyGroups,
    pause: () => Promise<unknown>,
    isAwaited: () => boolean,
    lookBack: () => Promise<void>,
  ): Promise<boolean> {
    const { newChats } = orderly;
    const waiting = newChats.waiting(listed.flatMap(({ chat, group }) => (group ? [] : chat)));
    if (!waiting.length) return true;
    const underWay = new Map<ListedChat, number>();
    for (const { chat, group } of listed) {
      const isReady = () => this.enrollment.isProtected(chat.chatId).catch(() => true);
      if (group && !(await isReady())) underWay.set(chat, group.sequence);
    }
    const now = newChats.inTurn(waiting, underWay);
    const begin = performance.now();
    let tried = 0;
    for (const chat of now) {
      // Whoever is at it goes on with the next one.
      if (newChats.isLeftToOthers(chat)) continue;
      if (tried > 0 && (isAwaited() || performance.now() - begin > SETTING_UP_MS)) break;
      if (tried > 0) await lookBack();
      await pause();
      tried++;
      try {
        const place = await this.link.withMetadataSnapshot(() => this.enrollment.setUp(chat.chatId));
        if (place === 'here') orderly.noteSetUp(chat);
        else if (place) newChats.noteDone(chat);
        else newChats.noteOthers(chat);
      } catch (error) {
        console.warn('[crypto] a chat could not be set up yet', chat.chatId, error);
        newChats.noteFailure(chat, error);
        // A bad line is bad for all.
        if (isCryptoNetworkError(error)) break;
      }
    }
    return tried === waiting.length;
  }

  private async forgetLeftGroups(chats: readonly RecoveryChat[]): Promise<void> {
    const chatIds = chats.map(({ chatId }) => chatId);
    try {
      await this.link.store.forget_left_groups({ chatIds, now: this.link.now() });
    } catch (error) {
      console.warn('[crypto] the groups that the user has left stay for now', error);
    }
  }

  /** The chats that have something to deliver. */
  private async waitingHere(): Promise<string[]> {
    const { deferred } = await this.link.store.deferred_send();
    const { chatIds } = await this.link.store.set_aside_chats();
    return [...(deferred ? [deferred.chatId] : []), ...chatIds];
  }

  /** Messages with files that nobody here brings to the service just now: another tab may have closed in the midst of it. */
  private async filesLeft(): Promise<string[]> {
    const { uploads } = await this.link.store.attachment_uploads();
    return uploads.flatMap((one) => (this.link.runningUpload(one.chatId) ? [] : one.messageId));
  }

  /** Returns whether the device has read all that has come to the chat. */
  private async read(chat: RecoveryChat, pause: () => Promise<unknown>): Promise<boolean> {
    if (await this.isRead(chat)) return true;
    await pause();
    // What is wrong with it is seen when the group is looked through.
    await this.log.receiving.sync(chat.chatId).catch(() => {});
    return this.isRead(chat);
  }

  private async isRead({ chatId, groupId, sequence }: RecoveryChat): Promise<boolean> {
    const here = await this.log.groups.localCheckpoint(chatId);
    return here.groupId === groupId && here.sequence >= sequence;
  }

  /** Somebody new may have written and gone again, and the list of chats is to show what they want. */
  private async readOutside({ chatId, groupId, sequence }: RecoveryChat): Promise<void> {
    // A new group may count its events anew.
    const place = `${groupId}:${sequence}`;
    if (this.#readOutside.get(chatId) === place) return;
    await this.histories.importDeferredHistory(chatId);
    this.#readOutside.set(chatId, place);
  }

  /** Nobody in a damaged group: what is wrong with it is seen when it is looked through. */
  private async readMembers(chatId: string): Promise<string[]> {
    const members = await this.log.groups.committedMembers(chatId).catch(() => []);
    return members.map(({ deviceId }) => deviceId);
  }

  private async isInside({ chatId, groupId }: RecoveryChat): Promise<boolean> {
    return (await this.log.groups.localCheckpoint(chatId)).groupId === groupId;
  }

  private async meet(orderly: OrderlyGroups, chat: RecoveryChat): Promise<void> {
    if (await this.isInside(chat)) orderly.meet(chat, await this.hasNewcomers(chat));
  }

  private async hasNewcomers({ chatId }: RecoveryChat): Promise<boolean> {
    const state = await this.log.groups.groupState(chatId);
    const present = memberDevices(state);
    return !!state?.joinableDeviceIds?.some((id) => !present.has(id));
  }

  /** Returns whether it is in order now. */
  private async maintainGroup(chat: RecoveryChat): Promise<boolean> {
    const { chatId, hasWaitingDevices } = chat;
    if (!(await this.isInside(chat))) {
      // Whoever is to let this device in may be gone: it waits no longer than it has to.
      await this.readOutside(chat).catch(() => {});
      const hasJoined = await this.log.welcomes.ensureCurrentAdmission(chatId).catch(() => false);
      // Whoever has just let it in goes on with the others.
      if (!hasJoined) await this.enrollment.resumeEnrollment(chatId, 'routine');
      return false;
    }
    try {
      await this.log.membership.maintainGroupMaterial(chatId, hasWaitingDevices);
    } finally {
      // A member who wants to come back without having keys would keep all newcomers outside.
      await this.enrollment.resumeEnrollment(chatId, 'routine');
    }
    return this.enrollment.isProtected(chatId);
  }

  private async openMatter({ chatId }: RecoveryChat): Promise<OpenMatter | undefined> {
    const {
      leafExpiries = {},
      joinableDeviceIds = [],
      members,
    } = (await this.log.groups.groupState(chatId))!;
    const present = memberDevices({ members });
    const { leftOutUntil, openWords } = this.link.coordination;
    // Others may have claimed all keys that it had: new ones change nothing in the list of chats.
    const isLeftOut = (id: string) => !present.has(id) && leftOutUntil.has(`${chatId}:${id}`);
    if (joinableDeviceIds.some(isLeftOut)) return 'device outside';
    if (openWords.has(`${this.link.userId}:${chatId}`)) return 'word for new keys';
    return Object.hasOwn(leafExpiries, (await this.link.identity()).id) ? 'first keys' : undefined;
  }

  private async orderlyGroups(chats: readonly RecoveryChat[]): Promise<OrderlyGroups> {
    const { coordination, services } = this.link;
    const { id } = await this.link.identity();
    const ownDeviceIds = coordination.ownDeviceIds.get(this.link.userId) ?? [];
    const known =
      coordination.orderlyGroups.get(id) ?? new OrderlyGroups(id, ownDeviceIds, chats, services.storage);
    known.ownDeviceIds = ownDeviceIds;
    coordination.orderlyGroups.set(id, known);
    return known;
  }
}
