import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import { sendFailureCode, sendHttpFailure } from '@nadri/shared/chat/send-failure';
import {
  existingChatKeyWaiting,
  existingChatPeerWaiting,
  groupAdmissionWaiting,
  isDeviceUnconfirmed,
  isGroupMaterialPending,
} from '@nadri/shared/e2ee/enrollment-error';
import { isDiskFull } from '@nadri/shared/full-disk';
import { genericActionFailureText, isClaimedElsewhere } from '../../../core/user-error-message';
import { storeClient } from '../../../e2ee/store-client';
import type { CryptoRuntime } from '../../../e2ee/transport-services';

/** The queue's copy of a stored message. */
export interface QueuedItem extends OutboxItem {
  /** The text is stored on the device. */
  readonly durable: boolean;
}

type Patch = Partial<
  Pick<
    OutboxItem,
    | 'state'
    | 'error'
    | 'failureCode'
    | 'retryable'
    | 'chatId'
    | 'serverMessageId'
    | 'deferredRekeyRecoveryAttempted'
  >
>;

export interface OutboxQueueServices {
  readonly userId: string;
  readonly runtime: Pick<CryptoRuntime, 'invokeCrypto'>;
  /**
   * Sends the message and returns the service's id; a repeated call must not send it twice. Awaits `onChatCreated`
   * as soon as a first message has a chat, also when sending then fails.
   */
  send(item: QueuedItem, onChatCreated: (chatId: string) => Promise<void>): Promise<string>;
  /** Called at each change with the messages being sent, and the sent ones that no loaded history contains yet. */
  changed(items: readonly QueuedItem[]): void;
  /** Called with each message once it is stored, and at the start with those stored earlier. */
  stored(item: OutboxItem): void;
  /** Puts the text of a message that is being deleted into its chat's draft. Resolves once the device has it there. */
  returnToDraft(item: OutboxItem): Promise<void>;
  /** The failure in words for the user. */
  describe(error: unknown): string;
  isOnline(): boolean;
  /** Keeps other windows of the account from delivering at the same time. */
  readonly locks?: Pick<LockManager, 'request'>;
}

/** The ids of a message in the history. */
export interface SeenMessage {
  readonly id: string;
  readonly clientMessageId?: string;
}

/** A session that is really over ends the account's parts, so a 401 only means that new tokens couldn't be had yet. */
const PASSING_STATUSES = new Set([401, 408, 425, 429, 502, 503, 504]);
const PASSING_TROUBLE = /network|fetch|load failed|timeout|502|503|504|DirectEnrollmentPending/i;

/** Whether the message can be sent later without the user's help. */
export function isRetryable(error: unknown, isOnline: boolean): boolean {
  if (isDeviceUnconfirmed(error) || isDiskFull(error)) return true;
  const { name, message } = error instanceof Error ? error : { name: '', message: String(error) };
  if (`${name} ${message}`.includes('SECURITY_')) return false;
  if (isClaimedElsewhere(error)) return true;
  const http = sendHttpFailure(error);
  if (http && [400, 409].includes(http.status) && !http.admissionPending) return false;
  if (!isOnline || isGroupMaterialPending(error)) return true;
  // The text of a refusal contains ids, whose digits could look like a status.
  return http
    ? PASSING_STATUSES.has(http.status) || PASSING_TROUBLE.test(name)
    : PASSING_TROUBLE.test(`${name} ${message}`);
}

const stopped = { error: '', failureCode: 'SEND_STOPPED' } as const;

/** Earlier versions stored only this text with a message that the user had stopped. */
const STOPPED_TEXT_BEFORE = 'Отправка остановлена. Нажмите «Повторить», чтобы отправить сообщение.';

/** The only fields of a stored message that change. */
const CHANGING = ['state', 'error', 'retryable', 'failureCode', 'chatId', 'serverMessageId'] as const;

const isSame = (known: QueuedItem, item: OutboxItem): boolean =>
  known.durable && CHANGING.every((field) => known[field] === item[field]);

const HOLDS_BACK_NOTHING = new Set<string | undefined>([
  // It is no part of this conversation, and can never go out here.
  'SEND_OTHER_PARTNER',
  // Whoever may write again is heard at once; what they said before that is for them to repeat.
  'SEND_FORBIDDEN',
  // Nor does whoever has the device back wait for what somebody else has written there.
  'SEND_DEVICE_REVOKED',
]);

/** The conversation goes on without it. */
export const isLeftBehind = ({ state, failureCode }: OutboxItem): boolean =>
  state === 'error' && HOLDS_BACK_NOTHING.has(failureCode);

/** It is sent without the user's help, now or later. */
export const goesOutAlone = ({ state, retryable }: OutboxItem): boolean =>
  state === 'waiting' || (state === 'error' && retryable === true);

/** Only this page has it, until there is room on the disk. */
const isUnsafe = ({ durable, failureCode }: QueuedItem): boolean =>
  !durable && failureCode === 'SEND_DISK_FULL';

const withoutFailure = ({ error: _, failureCode: __, retryable: ___, ...item }: OutboxItem): OutboxItem =>
  item;

const attemptLock = (id: string): string => `nadri-outbox-attempt-${id}`;

/** Some chats respond slowly; more at a time would use up the connections that other requests need. */
const CHATS_AT_A_TIME = 4;

/** Whoever has just come into a chat is let in by its members within seconds: nothing has failed until then. */
const isOutsideYet = (error: unknown): boolean =>
  error instanceof Error &&
  [existingChatKeyWaiting, existingChatPeerWaiting, groupAdmissionWaiting].includes(error.message);
const ADMISSION_MS = 30_000;
const ADMISSION_LOOK_MS = 2_000;

/** A failed message blocks its own chat, not a later chat with the same person. */
const chatKey = ({ chatId, route }: OutboxItem): string => (chatId ? `chat:${chatId}` : route);

/** A first message gets its chat while it is sent; one written meanwhile knows only the person. */
const chatKeys = ({ chatId, route }: OutboxItem): string[] => (chatId ? [`chat:${chatId}`, route] : [route]);

/** All other failures last until somebody does something about them, perhaps on another device. */
const PASSING_FAILURE = /^SEND_(?:NETWORK|AUTH|UNKNOWN|HTTP)/;

const isStuck = ({ state, retryable, failureCode }: OutboxItem): boolean =>
  // One that is tried again still has the code of its last failure.
  state === 'error' && (!retryable || (!!failureCode && !PASSING_FAILURE.test(failureCode)));

/** Those that are not stored yet have the highest order. */
const byOrder = (first: QueuedItem, second: QueuedItem): number => first.order - second.order;

/** The first unsent message that may go: it doesn't wait, and nothing of its chat waits before it or is under way. */
function firstFree(
  items: Iterable<QueuedItem>,
  waits: (item: QueuedItem) => boolean,
  underWay: readonly QueuedItem[] = [],
): QueuedItem | undefined {
  const blocked = new Set(underWay.flatMap(chatKeys));
  /** A first message has got its chat, but is to be sent again: what was written to the person since comes after it. */
  const unfinished = new Set<string>();
  const unsent = [...items].filter(({ state }) => state !== 'accepted');
  return unsent.sort(byOrder).find((item) => {
    const { chatId, route } = item;
    if (waits(item)) {
      if (!isLeftBehind(item)) blocked.add(chatKey(item));
      if (goesOutAlone(item)) unfinished.add(route);
      return false;
    }
    return !chatKeys(item).some((key) => blocked.has(key)) && (!!chatId || !unfinished.has(route));
  });
}

/** Whether one of these can still go out by itself, or is lost with this page. */
export const hasMoreToSend = (items: readonly QueuedItem[]): boolean =>
  items.some(isUnsafe) || !!firstFree(items, isStuck);

/**
 * Stores each text in the account's encrypted store, then sends it, in order within its chat. A message that fails
 * blocks only later ones of its chat.
 */
export class OutboxDeliveryQueue {
  private readonly items = new Map<string, QueuedItem>();
  /** When this run of the application first tried to send a message, on the monotonic clock. */
  private readonly triedAt = new Map<string, number>();
  /** Messages that are tried again in a moment. */
  private readonly postponed = new Set<string>();
  private readonly writing = new Map<string, Promise<QueuedItem>>();
  private flight: Promise<void> | null = null;
  private wakeAgain = false;
  /** The messages that are being delivered, at most one of a chat. */
  private readonly delivering = new Map<string, Promise<void>>();
  /** Wakes a run that waits for slow chats, to look for other messages. */
  private lookAgain = () => {};
  private isRunning = false;
  private loading: Promise<void> | null = null;
  /** The user is stopping them, which the store doesn't know yet. */
  private readonly stopping = new Set<string>();
  /** Have been in a loaded history, so they are no longer published. */
  private readonly projected = new Set<string>();

  private readonly store = storeClient((operation, input) =>
    this.services.runtime.invokeCrypto(this.services.userId, operation, { ...input }),
  );

  constructor(private readonly services: OutboxQueueServices) {}

  /** Delivers from now on, until `stop`. Fails when the stored messages can't be read; it may be called again. */
  async start(): Promise<void> {
    this.isRunning = true;
    this.loading ??= this.load().catch((error) => {
      this.loading = null;
      throw error;
    });
    await this.loading;
    this.wake();
  }

  /** Stored messages stay; a running delivery ends by itself. */
  stop(): void {
    this.isRunning = false;
  }

  private async load(): Promise<void> {
    const stored = await this.list();
    for (const item of stored) {
      this.services.stored(item);
      if (item.error === STOPPED_TEXT_BEFORE) await this.patch(item.id, stopped);
    }
  }

  private emit(): void {
    const published = [...this.items.values()].filter(({ id }) => !this.projected.has(id));
    this.services.changed(published.sort(byOrder));
  }

  /** The store answers in the order in which it works, so each answer is newer than those before it. */
  private async list(): Promise<readonly OutboxItem[]> {
    const { items } = await this.store.outbox_list();
    for (const item of items) {
      // Delivered earlier or by another window, so the history contains it.
      const known = this.items.get(item.id);
      if (item.state === 'accepted' && !known) this.projected.add(item.id);
      if (!known || !isSame(known, item)) this.items.set(item.id, { ...item, durable: true });
    }
    const stored = new Set(items.map(({ id }) => id));
    for (const { id, durable, state } of this.items.values()) {
      if (!durable || stored.has(id)) continue;
      // The store drops old delivered messages; a waiting one was cancelled in another window.
      if (this.projected.has(id) || state !== 'accepted') this.drop(id);
    }
    this.emit();
    return items;
  }

  private keep(item: OutboxItem, durable: boolean): QueuedItem {
    const kept = { ...item, durable };
    this.items.set(item.id, kept);
    this.emit();
    return kept;
  }

  private drop(id: string): void {
    this.items.delete(id);
    this.projected.delete(id);
    this.triedAt.delete(id);
  }

  /** Resolves once the message is on the device. One that could not be stored stays in the list as failed. */
  enqueue(item: OutboxItem): Promise<QueuedItem> {
    const running = this.writing.get(item.id);
    if (running) return running;
    const earlier = this.ofSameDraft(item);
    // It could not be stored, so its text is a draft again: sent once more, it is the same message.
    if (earlier && !earlier.durable) return this.enqueue(earlier);
    this.keep({ ...withoutFailure(item), state: 'waiting' }, false);
    // What was written before it goes out before it.
    return this.write(item, this.storeLate());
  }

  private ofSameDraft({ id, draftMutationId: draft }: OutboxItem): QueuedItem | undefined {
    return [...this.items.values()].find((one) => one.id !== id && draft && draft === one.draftMutationId);
  }

  private write(item: OutboxItem, others?: Promise<void>): Promise<QueuedItem> {
    const write = this.put(withoutFailure(item), others).finally(() => this.writing.delete(item.id));
    this.writing.set(item.id, write);
    return write;
  }

  private async put(item: OutboxItem, others?: Promise<void>): Promise<QueuedItem> {
    // After a restart, a draft that is already being sent stays in the text field until the stored messages are read.
    await this.loading?.catch(() => {});
    await others;
    const earlier = this.ofSameDraft(item);
    if (earlier) {
      this.drop(item.id);
      this.emit();
      return earlier;
    }
    try {
      const answer = await this.store.outbox_put({ item });
      const stored = this.keep(answer.item, true);
      this.services.stored(stored);
      this.wake();
      return stored;
    } catch (error) {
      const failure = { error: this.services.describe(error), failureCode: sendFailureCode(error) };
      this.keep({ ...item, state: 'error', ...failure }, false);
      throw error;
    }
  }

  private async patch(id: string, patch: Patch): Promise<void> {
    const { item } = await this.store.outbox_patch({ id, patch });
    if (this.items.has(id)) this.keep(item, true);
  }

  /** Sends a failed message again. */
  async retry(id: string): Promise<void> {
    const item = this.items.get(id);
    if (!item || item.state === 'accepted') return;
    if (item.durable) await this.patch(id, { state: 'waiting', error: '' });
    else await this.enqueue(item);
    this.wake();
  }

  /** The connection may be back: messages that failed without one are sent again. */
  async online(): Promise<void> {
    await this.start();
    await this.list();
    await this.repairLegacyDeferred();
    await this.storeLate();
    // Not a copy: the user may stop one while another is stored.
    for (const { id, durable, state, retryable } of this.items.values()) {
      if (!durable || state !== 'error' || !retryable || this.stopping.has(id)) continue;
      await this.patch(id, { state: 'waiting', error: '' });
    }
    this.wake();
  }

  /** What was written while the disk was full is safe, and can go out, as soon as there is room. */
  async storeLate(): Promise<void> {
    // Not a copy: the user may delete one while another is stored.
    for (const item of this.items.values()) {
      if (!isUnsafe(item) || item.retryable === false || this.writing.has(item.id)) continue;
      const isStored = await this.write(item).then(
        () => true,
        () => false,
      );
      if (!isStored) return;
    }
  }

  /** An older version gave up messages permanently that only wait for their chat's new keys. */
  private async repairLegacyDeferred(): Promise<void> {
    const candidates = [...this.items.values()].filter(
      (item) =>
        item.state === 'error' &&
        item.retryable === false &&
        item.error === genericActionFailureText &&
        !('failureCode' in item) &&
        !item.deferredRekeyRecoveryAttempted,
    );
    if (candidates.length === 0) return;
    const { deferred } = await this.store.deferred_send().catch(() => ({ deferred: null }));
    const found = candidates.find(
      ({ id, chatId }) => id === deferred?.messageId && chatId === deferred.chatId,
    );
    if (!found) return;
    const repaired = { error: '', retryable: true, deferredRekeyRecoveryAttempted: true } as const;
    await this.patch(found.id, { state: 'waiting', ...repaired });
  }

  // Cancelling

  /** These messages are not sent, also after a restart, until the user retries them. */
  async hold(ids: readonly string[]): Promise<void> {
    for (const id of ids) this.stopping.add(id);
    try {
      for (const id of ids) {
        await Promise.allSettled([this.writing.get(id)]);
        const item = this.items.get(id);
        if (item && !item.durable) this.keep({ ...item, retryable: false }, false);
        // One that has failed for good doesn't go out by itself, and says why.
        else if (item && goesOutAlone(item)) {
          await this.patch(id, { state: 'error', retryable: false, ...stopped });
        }
      }
    } finally {
      // Those that could not be stopped are still shown as waiting, so they must go out.
      for (const id of ids) this.stopping.delete(id);
    }
  }

  /** Finds out what other windows have stored, changed or deleted, if the store can be read. */
  async refresh(): Promise<void> {
    await this.list().catch(() => {});
  }

  async find(id: string): Promise<QueuedItem | undefined> {
    await this.refresh();
    return this.items.get(id);
  }

  /** Whether the message is still to be sent: the user has neither stopped nor deleted it, also in no other window. */
  async isWanted(id: string): Promise<boolean> {
    await this.list();
    const item = this.items.get(id);
    return !!item && item.state !== 'error' && !this.stopping.has(id);
  }

  /** Makes an unsent message a draft again; returns false if it was sent. */
  async takeBack(id: string): Promise<boolean> {
    // One that is still being stored would come back, and the draft of another would still hold its text.
    await Promise.allSettled(this.writing.values());
    // Another window may have sent or deleted it.
    await this.list();
    const item = this.items.get(id);
    if (!item) return true;
    if (item.state === 'accepted') return false;
    // First, so that the text isn't lost if this window closes now.
    await this.services.returnToDraft(item);
    if (item.durable && !(await this.store.outbox_remove({ id })).removed) return false;
    this.drop(id);
    this.emit();
    this.wake();
    return true;
  }

  /** Resolves when no attempt to send the message is running, also in no other window. */
  async idle(id: string): Promise<void> {
    await this.delivering.get(id);
    await this.services.locks?.request(attemptLock(id), async () => {});
  }

  // Delivery

  /** Sends waiting messages: at once, or after the running delivery. */
  wake(): void {
    if (!this.isRunning || !this.services.isOnline()) return;
    if (this.flight) {
      this.wakeAgain = true;
      this.lookAgain();
      return;
    }
    if (!this.candidate()) return;
    this.flight = Promise.resolve()
      .then(() => this.deliverAlone())
      // A message whose state could not be stored is tried again by the next run.
      .catch((error) => console.warn('[outbox] delivery stopped', error))
      .finally(() => {
        this.flight = null;
        if (!this.wakeAgain) return;
        this.wakeAgain = false;
        this.wake();
      });
  }

  private async deliverAlone(): Promise<void> {
    const { locks, userId } = this.services;
    if (!locks) return this.deliver();
    await locks.request(`nadri-outbox-delivery-${userId}`, { ifAvailable: true }, (lock) =>
      lock ? this.deliver() : undefined,
    );
  }

  private async deliver(): Promise<void> {
    await this.loading;
    // Another window may have delivered some meanwhile.
    await this.list();
    try {
      while (this.isRunning && this.services.isOnline()) {
        const item = this.delivering.size < CHATS_AT_A_TIME ? this.candidate() : undefined;
        if (item) {
          const delivery = this.deliverWanted(item).finally(() => this.delivering.delete(item.id));
          this.delivering.set(item.id, delivery);
        } else if (this.delivering.size > 0) {
          const somethingNew = new Promise<void>((resolve) => {
            this.lookAgain = resolve;
          });
          await Promise.race([...this.delivering.values(), somethingNew]);
        } else return;
      }
    } finally {
      await Promise.allSettled(this.delivering.values());
    }
  }

  private candidate(): QueuedItem | undefined {
    const underWay = [...this.delivering.keys()].flatMap((id) => this.items.get(id) ?? []);
    const waits = ({ id, durable, state }: QueuedItem) =>
      !durable || state === 'error' || this.stopping.has(id) || this.postponed.has(id);
    return firstFree(this.items.values(), waits, underWay);
  }

  /** Another window may delete it at any moment. */
  private async deliverWanted(item: QueuedItem): Promise<void> {
    const { locks } = this.services;
    if (!locks) return this.deliverOne(item);
    await locks.request(attemptLock(item.id), async () => {
      if (await this.isWanted(item.id)) await this.deliverOne(item);
    });
  }

  private async deliverOne(item: QueuedItem): Promise<void> {
    const { send, describe, isOnline } = this.services;
    const { id } = item;
    const triedAt = this.triedAt.get(id) ?? performance.now();
    this.triedAt.set(id, triedAt);
    let serverMessageId: string;
    try {
      serverMessageId = await send(item, (chatId) => this.bindChat(item.route, chatId));
    } catch (error) {
      if (!this.isRunning) return;
      // Stopped or found in the history meanwhile, which is newer than this error.
      if (this.stopping.has(id) || this.items.get(id)?.state !== 'waiting') return;
      if (isOutsideYet(error) && performance.now() - triedAt < ADMISSION_MS) return this.postpone(id);
      const failure = { error: describe(error), failureCode: sendFailureCode(error) };
      return this.patch(id, { state: 'error', retryable: isRetryable(error, isOnline()), ...failure });
    }
    await this.accept(id, serverMessageId);
  }

  /** The service has the message. */
  async accept(id: string, serverMessageId = id): Promise<void> {
    if (this.items.has(id)) await this.patch(id, { state: 'accepted', serverMessageId, error: '' });
  }

  private postpone(id: string): void {
    this.postponed.add(id);
    setTimeout(() => {
      this.postponed.delete(id);
      this.wake();
    }, ADMISSION_LOOK_MS);
  }

  private async bindChat(route: string, chatId: string): Promise<void> {
    const unbound = [...this.items.values()].filter(
      (item) => item.durable && item.route === route && !item.chatId,
    );
    for (const { id } of unbound) await this.patch(id, { chatId });
  }

  // History

  /** The chat's history contains these messages; one may have arrived although sending seemed to fail. */
  async observeAccepted(chatId: string, messages: readonly SeenMessage[]): Promise<void> {
    // A first message may have gone out before the response that names its chat.
    const items = [...this.items.values()].filter(
      (item) => item.durable && (item.chatId ?? chatId) === chatId && !this.projected.has(item.id),
    );
    if (items.length === 0) return;
    const known = new Map(
      messages.flatMap((message) => [
        [message.id, message],
        [message.clientMessageId ?? message.id, message],
      ]),
    );
    for (const { id, serverMessageId, state } of items) {
      const seen = known.get(id) ?? (serverMessageId ? known.get(serverMessageId) : undefined);
      if (!seen) continue;
      this.projected.add(id);
      if (state !== 'accepted') await this.accept(id, seen.id);
    }
    this.emit();
    this.wake();
  }

  /**
   * Call it before asking for a chat's newest messages, and the returned function once they are shown: messages
   * delivered before are among them or older.
   */
  beginHistoryLoad(chatId: string): () => void {
    const arrived = [...this.items.values()].filter(
      (item) => item.chatId === chatId && item.state === 'accepted',
    );
    return () => {
      for (const { id } of arrived) this.projected.add(id);
      if (arrived.length > 0) this.emit();
    };
  }
}
