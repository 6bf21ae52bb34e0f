/*
 * Turns what the service keeps for this device, welcomes to groups and numbered group events, into
 * state of the local store. A sync is shared by callers through a flight, waits in the account's
 * queue, and then reads pages of events from the local checkpoint on until a page is empty. The
 * checkpoint ties both halves together: a join or a received event moves it, and it tells which
 * welcomes are outdated and which event must come next. Rosters are checked before a join or an
 * event reaches the store. Waiting commits and messages of this device go out before events are
 * read.
 */
import { startCryptoTimer } from '@nadri/shared/e2ee/crypto-diagnostics';
import {
  existingChatPeerWaiting,
  freshGroupKeysNeeded,
  groupAdmissionWaiting,
  isGroupMaterialPending,
} from '@nadri/shared/e2ee/enrollment-error';
import type { ApplicationPayload } from '@nadri/shared/e2ee/history-types';
import type { AllowedDevices, HeldSend } from '@nadri/shared/e2ee/store/store-operations';
import {
  activeDevices,
  type ChatCryptoState,
  type ChatRoster,
  type CryptoEvent,
  type CryptoWelcome,
  chatPath,
  memberDevices,
  readableVersions,
} from './chat-records';
import { joinFlight, runInOrder } from './coordination';
import { hasMembershipPolicy } from './group-policy-transport';
import { isConflict, MembershipTransport, thisDeviceWaiting } from './membership-transport';
import { apiFailureStatus, errorText } from './transport-errors';

/** Why a group could not be joined yet. */
export interface GroupWaitingNotice {
  chatId: string;
  kind: 'material' | 'identity' | 'security' | 'connection';
  message: string;
}

export interface GroupCommit {
  commit: string;
  sequence: number;
  expectedEpoch: number;
  allowedMembers: AllowedDevices;
  expectedSenderDeviceId: string;
}

/** Who may appear in the chat's group and whom each device belongs to. */
interface ChatDevices {
  /**
   * `owners` covers all devices in the rosters, while `allowed` holds what the check of the
   * rosters has let through. Whether a sender is acceptable is decided by `allowed` alone.
   */
  rosters: ChatRoster[];
  allowed: AllowedDevices;
  owners: Record<string, string>;
}

interface CatchUp {
  /** The caller holds the account's send queue. */
  unlocked: boolean;
  /**
   * Called right before each page is requested. In a shared run it closes the flight: whoever
   * comes later may wait for an event that this page no longer includes.
   */
  onEventsPage: () => void;
  payloads: ApplicationPayload[];
}

/** A fresh welcome has replaced the one that was to be refreshed. */
export const welcomeRefreshGoneText = `${freshGroupKeysNeeded} Получаем актуальное подключение.`;
export const reconnectingText = `${freshGroupKeysNeeded} Переподключение продолжится автоматически; история сохранена.`;

const WELCOME_TRIES = 3;
const ACKNOWLEDGING_WORKERS = 4;
const REMEMBERED_ACKNOWLEDGEMENTS = 1024;
/**
 * Counts restarts within one sync: eight are made, and a ninth readmission ends it with an error.
 * Without the limit, a device that is let in and rejected in turn would go round for ever.
 */
const MAX_READMISSIONS = 8;
/** A browser's store writes its whole record for each step: some messages together save it work. */
const BROWSER_BATCH = 4;

/** Joins groups and reads their events in order. */
export abstract class ReceivingTransport extends MembershipTransport {
  abstract retryPendingSend(): Promise<string | null>;
  /** For callers who hold the account's send queue. */
  abstract retryPendingSendUnlocked(): Promise<string | null>;
  /** The user has stopped the message in the outbox. */
  abstract outboxSendPaused(send: Pick<HeldSend, 'chatId' | 'messageId'>): Promise<boolean>;

  // Welcomes

  joinWelcomes(chatId?: string): Promise<string[]> {
    return this.joinCurrentWelcomes(chatId);
  }

  welcomes(): Promise<CryptoWelcome[]> {
    return this.request('GET', '/crypto/welcomes', undefined, true);
  }

  /**
   * The given list serves the first try only. A retry follows when a welcome was replaced in the
   * meantime, so the list has to be read again to find its successor. The third failure reaches
   * the caller, as does any other error at once.
   */
  async joinCurrentWelcomes(chatId?: string, given?: readonly CryptoWelcome[]): Promise<string[]> {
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
    // One list serves all chats. If reading it fails, the whole call fails; later errors become a
    // notice for their own chat.
    const welcomes = await this.welcomes();
    const joined: string[] = [];
    const waiting: GroupWaitingNotice[] = [];
    for (const chatId of new Set(welcomes.map((welcome) => welcome.chatId))) {
      try {
        joined.push(...(await this.joinCurrentWelcomes(chatId, welcomes)));
      } catch (error) {
        waiting.push({ chatId, ...waitingNotice(error) });
      }
    }
    return { joined, waiting };
  }

  /**
   * The newest welcome of a chat comes first, so older ones needn't be joined. With welcomes at 40
   * and 25 and no local group, 40 is joined; once the checkpoint stands there, 25 is merely
   * acknowledged.
   */
  async joinWelcomeBatch(welcomes: readonly CryptoWelcome[], onlyChatId?: string): Promise<string[]> {
    const newestFirst = [...welcomes].sort((first, second) => second.sequence - first.sequence);
    const handled: CryptoWelcome[] = [];
    const joined: string[] = [];
    try {
      for (const welcome of newestFirst) {
        const { chatId } = welcome;
        if (onlyChatId && chatId !== onlyChatId) continue;
        const local = await this.localCheckpoint(chatId);
        if (!local.groupId || local.sequence < welcome.sequence) {
          await this.#joinChat(welcome);
          joined.push(chatId);
        }
        // Outdated welcomes count as handled too, or the service would go on offering them.
        handled.push(welcome);
      }
    } catch (error) {
      // What was handled before the failure is still acknowledged. An error in doing so is dropped
      // here, since the caller needs the one that stopped the batch; after a complete batch it is
      // passed on.
      await this.acknowledgeWelcomes(handled).catch(() => {});
      throw error;
    }
    await this.acknowledgeWelcomes(handled);
    // A key package is meant for one join, so a new one may be needed for the next invitation.
    if (joined.length) await this.replenishKeyPackages();
    return joined;
  }

  async #joinChat(welcome: CryptoWelcome): Promise<void> {
    const { chatId } = welcome;
    // New keys have been asked for already. Trying the old welcome again would only repeat the
    // request.
    if (welcome.refreshRequestedAt) throw new Error(reconnectingText);
    const allowed = await this.withCurrentRosters(async () => {
      const rosters = await this.chatRosters(chatId);
      const { scoped, groupState, pending } = await this.groupResetContext(chatId, rosters);
      const members = memberDevices(groupState);
      // A user whose admission is pending, but who has an active device in the group, holds up the
      // join in a scoped group. The error leaves the welcome unacknowledged for a later try.
      const hasUnadmitted = rosters.some(
        (roster) => pending.has(roster.userId) && activeDevices(roster).some(({ id }) => members.has(id)),
      );
      if (scoped && groupState && hasUnadmitted) throw new Error(groupAdmissionWaiting);
      return this.checkChatRosters(chatId, rosters);
    });
    await this.joinWelcome(chatId, welcome, allowed);
  }

  /** While the device changes its credential, new packages would carry the old one. */
  async replenishKeyPackages(): Promise<void> {
    const { pending } = await this.store.credential_rotation();
    if (!pending) await this.ensureKeyPackage();
  }

  /**
   * Requests are remembered as promises, so callers at the same time share one and a welcome
   * acknowledged before isn't sent again. The key names service, account and device, because the
   * map outlives a single call.
   */
  async acknowledgeWelcomes(welcomes: readonly CryptoWelcome[]): Promise<void> {
    if (!welcomes.length) return;
    const me = await this.identity();
    const { welcomeAcks } = this.coordination;
    const waiting = [...welcomes];
    const work = async () => {
      // Up to four workers take from one list. `shift` runs without a pause between look and
      // removal, so no two get the same welcome.
      for (let welcome = waiting.shift(); welcome; welcome = waiting.shift()) {
        const key = [this.baseUrl, this.userId, me.id, welcome.id].join(':');
        let acknowledgement = welcomeAcks.get(key);
        if (!acknowledgement) {
          const started = this.request('POST', `/crypto/welcomes/${welcome.id}/ack`, {}, true);
          acknowledgement = started;
          welcomeAcks.set(key, started);
          started.catch(() => {
            // A failure is forgotten so that a later call can try again, unless another request
            // has taken its place in the meantime.
            if (welcomeAcks.get(key) === started) welcomeAcks.delete(key);
          });
        }
        await acknowledgement;
      }
    };
    await Promise.all(Array.from({ length: ACKNOWLEDGING_WORKERS }, work));
    // A `Map` keeps the order of insertion, so the oldest go first: of 1,030 entries six are
    // removed. Losing one costs no more than a repeated request.
    for (const oldest of welcomeAcks.keys()) {
      if (welcomeAcks.size <= REMEMBERED_ACKNOWLEDGEMENTS) break;
      welcomeAcks.delete(oldest);
    }
  }

  async joinWelcome(chatId: string, welcome: CryptoWelcome, allowedMembers: AllowedDevices): Promise<void> {
    const { sequence, epoch, bytes } = welcome;
    try {
      await this.store.join({ chatId, welcome: bytes, sequence, expectedEpoch: epoch, allowedMembers });
    } catch (error) {
      const text = errorText(error);
      // A failed security check must not be covered up by the recovery below, not even if the
      // group is there by now.
      if (text.includes('SECURITY_')) throw error;
      const local = await this.localCheckpoint(chatId);
      // Somebody else in this application may have joined meanwhile. The failure doesn't matter if
      // the checkpoint has reached both the sequence and the epoch of the welcome.
      if (local.groupId && local.sequence >= sequence && local.epoch >= epoch) return;
      if (!/welcome_lifetime_expired|welcome_key_package_missing/.test(text)) throw error;
      // The package has to be there before the refresh is requested, as the new welcome is made
      // for one. The method throws even when the request succeeds: the join has to wait for that
      // welcome.
      await this.ensureKeyPackage();
      await this.#requestRefresh(chatId, welcome.id);
      throw new Error(
        `${freshGroupKeysNeeded} Откройте Nadri на другом доверенном устройстве участника. Подключение продолжится автоматически; история сохранена.`,
      );
    }
  }

  async #requestRefresh(chatId: string, welcomeId: string): Promise<void> {
    const base = chatId === this.selfChatId ? '/crypto/self/welcomes' : '/crypto/welcomes';
    try {
      await this.request('POST', `${base}/${welcomeId}/refresh`, {}, true);
    } catch (error) {
      // The exact text is a signal to `joinCurrentWelcomes`, which compares it and reads the list
      // again. A changed wording must stay the same constant in both places.
      throw apiFailureStatus(error) === 404 ? new Error(welcomeRefreshGoneText) : error;
    }
  }

  async applyGroupCommit(chatId: string, commit: GroupCommit): Promise<unknown> {
    try {
      return await this.store.apply_commit({ chatId, ...commit });
    } catch (error) {
      if (!errorText(error).includes('commit_lifetime_expired')) throw error;
      // An expired commit can't be applied, and the events after it build on it. The device
      // therefore offers a fresh package and asks to be let in anew; the error keeps the cursor
      // before the commit.
      await this.ensureKeyPackage();
      await this.request('POST', `${this.groupPath(chatId)}/rejoin`, {}, true);
      throw new Error(reconnectingText);
    }
  }

  // Events

  /** Brings the chat's group and history up to date; answers what was received on the way. */
  async sync(chatId: string): Promise<ApplicationPayload[]> {
    // The flight belongs to one chat, but the queue in `syncSerial` to the whole account:
    // different chats are not merged, yet run one after another.
    const key = [this.baseUrl, this.userId, chatId].join(':');
    return joinFlight(this.coordination.syncFlights, key, (close) => this.syncSerial(chatId, close));
  }

  async syncSerial(chatId: string, onEventsPage: () => void): Promise<ApplicationPayload[]> {
    // Measures the wait alone: it is stopped as the first thing once the step gets its turn.
    const finishQueueing = startCryptoTimer('sync.queue', { chatId });
    return runInOrder(this.coordination.sync, this.userId, () => {
      finishQueueing();
      return this.syncUnlocked(chatId, false, onEventsPage);
    });
  }

  /** Outside the queue of synchronisations. */
  async syncUnlocked(
    chatId: string,
    unlocked = false,
    onEventsPage: () => void = () => {},
    readmissions = 0,
  ): Promise<ApplicationPayload[]> {
    const catchUp: CatchUp = { unlocked, onEventsPage, payloads: [] };
    let devices = await this.#chatDevices(chatId);
    await this.deliverPendingCommit();
    await this.#deliverPendingSend(unlocked);
    await this.ensureCurrentAdmission(chatId);

    const me = await this.identity();
    // Read only now, because the deliveries and the admission above may have moved the checkpoint.
    // An earlier value would ask for events that the store already has.
    let cursor = (await this.localCheckpoint(chatId)).sequence;
    for (;;) {
      onEventsPage();
      const page = await this.groupEvents(chatId, cursor);
      if (!page.length) break;
      if (page.some(({ senderDeviceId }) => senderDeviceId === me.id)) {
        // What this device sends meanwhile may be on the page before it is acknowledged here.
        await this.deliverPendingCommit();
        await this.#deliverPendingSend(unlocked);
        const { sequence } = await this.localCheckpoint(chatId);
        // With the cursor at 10 and an own message at 11, delivery moves the checkpoint to 11 and
        // the page is read again from there. If it doesn't move, the own event stays on the page
        // and `assertFollows` rejects it.
        if (sequence > cursor) {
          cursor = sequence;
          continue;
        }
      }
      const isNews = page.some(
        ({ kind, senderDeviceId }) => kind === 'commit' || !Object.hasOwn(devices.allowed, senderDeviceId),
      );
      // A commit may change who belongs to the group, and an unknown sender may be a device added
      // since. The remembered metadata goes first, so that the check below works with new rosters.
      if (isNews) {
        this.operationMetadata?.clear();
        devices = await this.#chatDevices(chatId);
      }
      for (const batch of this.#batches(page)) {
        // The whole batch is checked before the store sees any of it. After cursor 20, three
        // events must be 21, 22 and 23. This stands outside the `try`, so a gap or a wrong sender
        // ends the sync without recovery.
        batch.forEach((event, index) => {
          assertFollows(event, cursor + index + 1, devices.allowed, me.id);
        });
        try {
          catchUp.payloads.push(...(await this.#receive(chatId, batch, devices)));
        } catch (error) {
          const { sequence } = await this.localCheckpoint(chatId);
          if (!errorText(error).includes('SECURITY_') && sequence > cursor) {
            // A send that catches up by itself has read the same event.
            cursor = sequence;
            break;
          }
          // Reached when the checkpoint hasn't passed the cursor. If the device had to join again,
          // this page is of no more use: a new round starts from the new checkpoint, and its
          // payloads follow those received so far.
          if (!(await this.recoverReadmission(chatId, error))) throw error;
          if (readmissions === MAX_READMISSIONS) throw new Error(thisDeviceWaiting);
          const rest = await this.syncUnlocked(chatId, unlocked, onEventsPage, readmissions + 1);
          return [...catchUp.payloads, ...rest];
        }
        cursor = batch.at(-1)!.sequence;
      }
    }
    if (await this.#resendDeferred(chatId, unlocked)) await this.recordGroupMembers(chatId, devices.rosters);
    return catchUp.payloads;
  }

  async #chatDevices(chatId: string): Promise<ChatDevices> {
    const { rosters, allowed } = await this.withCurrentRosters(async () => {
      const found = await this.chatRosters(chatId);
      return { rosters: found, allowed: await this.checkChatRosters(chatId, found) };
    });
    const owners = Object.fromEntries(
      rosters.flatMap(({ userId, devices }) => devices.map(({ id }) => [id, userId])),
    );
    // The store learns the owners before any event of this round is received.
    await this.store.bind_history_owners({ chatId, owners });
    return { rosters, allowed, owners };
  }

  #deliverPendingSend(unlocked: boolean): Promise<string | null> {
    return unlocked ? this.retryPendingSendUnlocked() : this.retryPendingSend();
  }

  /**
   * Commits stay alone, and messages share a batch only within one epoch. In a browser, five
   * messages of one epoch, a commit and another message give batches of 4, 1, 1 and 1; elsewhere
   * each event is its own batch.
   */
  *#batches(page: readonly CryptoEvent[]): Generator<CryptoEvent[]> {
    const limit = this.runtime.capabilities.kind === 'web' ? BROWSER_BATCH : 1;
    let batch: CryptoEvent[] = [];
    for (const event of page) {
      const [first] = batch;
      const fits =
        first?.kind === 'application' &&
        event.kind === 'application' &&
        event.epoch === first.epoch &&
        batch.length < limit;
      if (first && !fits) {
        yield batch;
        batch = [];
      }
      batch.push(event);
    }
    if (batch.length) yield batch;
  }

  async #receive(
    chatId: string,
    batch: readonly CryptoEvent[],
    { allowed, owners }: ChatDevices,
  ): Promise<ApplicationPayload[]> {
    // A commit has its batch to itself, so the first event speaks for all.
    const [event] = batch as [CryptoEvent];
    if (event.kind === 'commit') {
      await this.applyGroupCommit(chatId, {
        commit: event.bytes,
        sequence: event.sequence,
        expectedEpoch: event.epoch,
        allowedMembers: allowed,
        expectedSenderDeviceId: event.senderDeviceId,
      });
      return [];
    }
    const requests = batch.map((item) => ({
      chatId,
      bytes: item.bytes,
      sequence: item.sequence,
      expectedEpoch: item.epoch,
      createdAt: item.createdAt,
      expectedSenderDeviceId: item.senderDeviceId,
      expectedClientEventId: item.clientEventId,
      senderUserId: owners[item.senderDeviceId],
      routing: item,
      expectedAttachmentObjectIds: item.attachmentObjectIds ?? [],
      skipInvalid: true,
    }));
    const payloads: (ApplicationPayload | null)[] =
      requests.length === 1
        ? [(await this.store.receive(requests[0]!)).payload]
        : (await this.store.receive_batch({ chatId, events: requests })).payloads;
    // The store has to account for every event, with `null` where there is no payload. The cursor
    // then moves past the whole batch, so a shorter answer would lose a message unnoticed. The
    // nulls are dropped only after the count.
    if (!Array.isArray(payloads) || payloads.length !== batch.length) {
      throw new Error('SECURITY_RECEIVE_BATCH_RECEIPT');
    }
    return payloads.filter((payload) => payload !== null);
  }

  /** The account's one set-aside message goes out again as soon as its chat allows; false when it has to wait. */
  async #resendDeferred(chatId: string, unlocked: boolean): Promise<boolean> {
    const { deferred } = await this.store.deferred_send();
    if (!deferred) return true;
    // Syncing the other chat comes back to this method with the matching id and can send the
    // message there. The answer is false, so the members of the present chat are not recorded this
    // time.
    if (deferred.chatId !== chatId) {
      await this.#catchUpWithDeferred(deferred, unlocked);
      return false;
    }
    if (await this.outboxSendPaused(deferred)) {
      await this.store.cancel_local_send({ chatId, clientEventId: deferred.clientEventId });
      return true;
    }
    // Neither a membership that isn't ready nor a failed renewal of keys is an error: the message
    // stays set aside for a later sync.
    if (!(await this.membershipDifference(chatId)).ready) return false;
    if ((await this.localCheckpoint(chatId)).rotationRequired && !(await this.#renewOwnKeys(chatId)))
      return false;

    // Read after the renewal, whose commit may have moved both values.
    const { sequence, epoch } = await this.localCheckpoint(chatId);
    try {
      // The store gets the state that the message is prepared for, and a new event id. `messageId`
      // tells afterwards whether the same message is still set aside: if so, the error is real; if
      // not, delivery goes on.
      await this.store.prepare_deferred_send({
        chatId,
        clientEventId: crypto.randomUUID(),
        expectedSequence: sequence,
        expectedEpoch: epoch,
      });
    } catch (error) {
      // Another catch-up may have taken it up.
      if ((await this.store.deferred_send()).deferred?.messageId === deferred.messageId) throw error;
    }
    await this.#deliverPendingSend(unlocked);
    return true;
  }

  async #catchUpWithDeferred({ chatId, clientEventId }: HeldSend, unlocked: boolean): Promise<void> {
    try {
      await this.syncUnlocked(chatId, unlocked);
    } catch (error) {
      // In a lost chat the message could never go out and would be tried again in each sync, so it
      // is cancelled. Other errors also fail the sync that led here.
      if (!(await this.isChatLost(chatId, error))) throw error;
      await this.store.cancel_local_send({ chatId, clientEventId });
    }
  }

  async #renewOwnKeys(chatId: string): Promise<boolean> {
    const rosters = await this.checkedRosters(chatId);
    // Where the whole group needs new keys, an update of this device alone is not attempted.
    if ((await this.requireGroupState(chatId)).rekeyRequired) return false;
    const { id } = await this.identity();
    const offer = { membershipAction: 'update', targetDeviceId: id } as const;
    try {
      await this.commit(chatId, offer, readableVersions(rosters));
      return true;
    } catch (error) {
      // Another commit came first. The next sync reads it and can try again.
      if (isConflict(error)) return false;
      throw error;
    }
  }

  /** After a removal the device starts again where it was let back in; answers whether it had to join for that. */
  async ensureCurrentAdmission(chatId: string, fresh = false): Promise<boolean> {
    const path = `${chatPath(chatId)}/state`;
    const state = fresh
      ? await this.requestUncached<ChatCryptoState | undefined>('GET', path)
      : await this.chatState(chatId);
    if (!state || !hasMembershipPolicy(state)) return false;
    const me = await this.identity();
    // A device that isn't a member can't be helped by welcomes at hand, so this stops before any
    // join.
    if (!memberDevices(state).has(me.id)) throw new Error(existingChatPeerWaiting);
    const admission = state.admissionSequences?.[me.id];
    if (!Number.isSafeInteger(admission) || admission! < 0) {
      throw new Error('SECURITY_GROUP_ADMISSION_CHECKPOINT');
    }
    // Being in the right group is not enough. If the device was let back in at 30 and its
    // checkpoint is at 12, it can't read on from 12 and has to join; from 30 on it is current.
    const isCurrent = async () => {
      const { groupId, sequence } = await this.localCheckpoint(chatId);
      return groupId === state.groupId && sequence >= admission!;
    };
    if (await isCurrent()) return false;
    await this.joinWelcomes(chatId);
    // No error from the join doesn't mean that a welcome was there. The second look tells whether
    // the device has really arrived.
    if (!(await isCurrent())) throw new Error(thisDeviceWaiting);
    return true;
  }

  async recoverReadmission(chatId: string, error: unknown): Promise<boolean> {
    const text = errorText(error);
    // Rejections alone can come from a removal that this device missed. The state is then read
    // past the cache, and the answer is true only after a new join, so a message that is simply
    // bad doesn't restart the sync.
    if (!/message_rejected|commit_rejected/.test(text) || text.includes('SECURITY_')) return false;
    return this.ensureCurrentAdmission(chatId, true);
  }
}

function assertFollows(
  event: CryptoEvent,
  sequence: number,
  allowed: AllowedDevices,
  ownDeviceId: string,
): void {
  if (event.sequence !== sequence) throw new Error('MLS event gap');
  if (!Object.hasOwn(allowed, event.senderDeviceId)) throw new Error('SECURITY_UNTRUSTED_SENDER');
  // Own events should have been settled by the deliveries before. One beyond the checkpoint means
  // that the local store is behind what this device has already sent.
  if (event.senderDeviceId === ownDeviceId) throw new Error('SECURITY_MLS_LOCAL_ROLLBACK');
}

function waitingNotice(error: unknown): Omit<GroupWaitingNotice, 'chatId'> {
  if (isGroupMaterialPending(error)) {
    return {
      kind: 'material',
      message: 'Ожидаем свежих ключей группы. Откройте Nadri на другом доверенном устройстве.',
    };
  }
  const text = errorText(error);
  // This text also begins with `SECURITY_`, so it has to be tested before the general case, or the
  // user wouldn't be told to check the safety number.
  if (text.includes('SECURITY_CONTACT_IDENTITY_CHANGED')) {
    return {
      kind: 'identity',
      message: 'Изменился ключ участника. Проверьте его защитный номер; прежняя история сохранена.',
    };
  }
  if (text.includes('SECURITY_')) {
    return {
      kind: 'security',
      message: 'Данные одной из групп не прошли проверку безопасности. Прежняя история сохранена.',
    };
  }
  return {
    kind: 'connection',
    message: 'Подключение одной из групп будет повторено при восстановлении связи.',
  };
}
