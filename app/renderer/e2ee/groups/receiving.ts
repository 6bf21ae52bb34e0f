import { startCryptoTimer } from '@nadri/shared/e2ee/crypto-diagnostics';
import { ChatWaitingError, thisDeviceWaiting } from '@nadri/shared/e2ee/enrollment-error';
import type { ApplicationPayload } from '@nadri/shared/e2ee/history-types';
import type { AllowedDevices, HeldSend, LocalCheckpoint } from '@nadri/shared/e2ee/store/store-operations';
import { ownEntry } from '@nadri/shared/values';
import {
  type ChatCryptoState,
  type CryptoEvent,
  memberDevices,
  readableVersions,
  readingDevices,
} from '../chat-records';
import type { DeviceLink } from '../device-link';
import { joinFlight, runInOrder } from '../queues';
import { errorText } from '../transport-errors';
import type { Commits } from './commits';
import { isConflict } from './conflicts';
import type { Delivery } from './delivery';
import type { GroupPolicy } from './group-policy';
import type { Groups } from './groups';
import type { Posting } from './posting';
import type { GroupDevices, Rosters } from './rosters';
import type { Welcomes } from './welcomes';

/** Who may appear in the chat's group and whom each device belongs to. */
interface ChatDevices extends GroupDevices {
  owners: Record<string, string>;
}

const MAX_READMISSIONS = 8;

/** More of them mean that the device was away: then it catches up in the ordinary way. */
const MAX_NEWS = 50;

/** The store writes its whole record for each step: some messages together save it work. */
const LARGEST_BATCH = { web: 4, desktop: 16 };

/** Reads the events of groups in order. */
export class Receiving {
  /** How many messages were read here. */
  received = 0;

  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly rosters: Rosters,
    private readonly policy: GroupPolicy,
    private readonly commits: Commits,
    private readonly welcomes: Welcomes,
    private readonly posting: Posting,
    private readonly delivery: Delivery,
  ) {}

  /** Brings the chat's group and history up to date; returns what was received on the way. */
  async sync(chatId: string): Promise<ApplicationPayload[]> {
    const key = [this.link.baseUrl, this.link.userId, chatId].join(':');
    return joinFlight(this.link.coordination.syncFlights, key, (close) => this.syncSerial(chatId, close));
  }

  private async syncSerial(chatId: string, onEventsPage: () => void): Promise<ApplicationPayload[]> {
    const finishQueueing = startCryptoTimer('sync.queue', { chatId });
    const catchUp = async () => {
      finishQueueing();
      const payloads = await this.catchUp(chatId, false, onEventsPage);
      const overtaken = await this.overtakenReady(chatId);
      if (overtaken) await this.delivery.resend(overtaken);
      return payloads;
    };
    return runInOrder(this.link.coordination.sync, this.link.userId, catchUp, false);
  }

  /** Outside the queue of synchronisations, for a message that came too late. False when it can't go out for now. */
  async catchUpInSend(chatId: string): Promise<boolean> {
    await this.catchUp(chatId, true);
    return !!(await this.overtakenReady(chatId));
  }

  private async catchUp(
    chatId: string,
    isInSend: boolean,
    onEventsPage: () => void = () => {},
  ): Promise<ApplicationPayload[]> {
    return this.link.withinSnapshot(async () => {
      const payloads: ApplicationPayload[] = [];
      for (let readmissions = 0; readmissions <= MAX_READMISSIONS; readmissions++) {
        if (await this.readOn(chatId, isInSend, onEventsPage, payloads)) return payloads;
        this.link.forgetAnswers();
      }
      throw new ChatWaitingError(thisDeviceWaiting);
    });
  }

  /** False when this device has had to join the group again, and goes on from there. */
  private async readOn(
    chatId: string,
    isInSend: boolean,
    onEventsPage: () => void,
    payloads: ApplicationPayload[],
  ): Promise<boolean> {
    const earlierState = await this.groups.knownState(chatId);
    const start = await this.groups.localCheckpoint(chatId);
    const isPending = await this.isPending(chatId, isInSend);
    onEventsPage();
    // Rosters, state and events don't depend on each other: they are asked for side by side.
    this.groups.askAhead(chatId);
    let firstPage = start.groupId && !isPending ? this.firstPage(chatId, start, earlierState) : undefined;
    firstPage?.catch(() => {});
    let devices = await this.readDevices(chatId);
    if (isPending) await this.deliverPending(chatId, isInSend);
    await this.welcomes.ensureCurrentAdmission(chatId);
    // Asked for together with the events, the state names the newest one. Whatever comes later is announced.
    const newest = earlierState ? undefined : (await this.groups.knownState(chatId))?.sequence;

    const me = await this.link.identity();
    const { groupId, sequence } = await this.groups.localCheckpoint(chatId);
    let cursor = sequence;
    if (groupId !== start.groupId || cursor !== start.sequence) firstPage = undefined;
    for (;;) {
      const page = await (firstPage ?? this.groups.groupEvents(chatId, cursor));
      firstPage = undefined;
      if (!page.length) break;
      if (page.some(({ senderDeviceId }) => senderDeviceId === me.id)) {
        // What this device sends meanwhile may be on the page before it is acknowledged here.
        await this.deliverPending(chatId, isInSend);
        const { sequence } = await this.groups.localCheckpoint(chatId);
        if (sequence > cursor) {
          cursor = sequence;
          continue;
        }
      }
      if (!(await this.isCovered(chatId, page, devices))) {
        this.link.forgetAnswers();
        devices = await this.readDevices(chatId);
      }
      const batches = [...this.batches(page)];
      for (let batch = batches.shift(); batch; batch = batches.shift()) {
        try {
          assertFollow(batch, cursor, devices.allowed, me.id);
          const received = await this.receive(chatId, batch, devices, me.id);
          this.received += received.length;
          payloads.push(...received);
        } catch (error) {
          const { sequence } = await this.groups.localCheckpoint(chatId);
          if (!errorText(error).includes('SECURITY_') && sequence > cursor) {
            // A send that catches up by itself has read the same event.
            cursor = sequence;
            break;
          }
          if (batch.length > 1) {
            // All were refused for one of them: those before it can be read.
            batches.unshift(...batch.map((event) => [event]));
            continue;
          }
          if (!(await this.welcomes.recoverReadmission(chatId, error))) {
            await this.welcomes.refuseEvent(chatId, error);
          }
          return false;
        }
        cursor = batch.at(-1)!.sequence;
      }
      if (newest !== undefined && cursor >= newest) break;
    }
    if (devices.undecided.size) {
      // Their sponsor may have come into the group on the way.
      this.link.forgetAnswers();
      await this.readDevices(chatId);
    }
    return true;
  }

  /**
   * Takes messages that were already read from the service, if there is nothing else among them: they change neither the
   * group nor who may be in it, so nothing has to be asked. Returns whether that was so.
   */
  async takeNews(chatId: string, events: readonly CryptoEvent[]): Promise<boolean> {
    if (!events.length || events.length > MAX_NEWS) return false;
    const devices = await this.readDevices(chatId);
    const me = await this.link.identity();
    for (;;) {
      const { sequence, epoch } = await this.groups.localCheckpoint(chatId);
      if (events.some((event) => event.kind !== 'application' || event.epoch !== epoch)) return false;
      const [batch] = this.batches(events.filter((event) => event.sequence > sequence));
      if (!batch) return true;
      try {
        assertFollow(batch, sequence, devices.allowed, me.id);
        await this.receive(chatId, batch, devices, me.id);
      } catch {
        // Another reader may have been faster. Otherwise catching up in the ordinary way shows what is wrong.
        if ((await this.groups.localCheckpoint(chatId)).sequence === sequence) return false;
      }
    }
  }

  /** Informs the store, too: it then shows what it has withheld of devices that this one believes by now. */
  private async readDevices(chatId: string): Promise<ChatDevices> {
    const devices = await this.rosters.groupDevices(chatId);
    const owners = Object.fromEntries(
      devices.rosters.flatMap((roster) => roster.devices.map(({ id }) => [id, roster.userId])),
    );
    await this.link.store.bind_history_owners({ chatId, owners, undecided: [...devices.undecided] });
    const isToDecide = readingDevices(devices.rosters).some(({ id }) => devices.undecided.has(id));
    this.link.coordination.decidedChats[isToDecide ? 'delete' : 'add'](`${this.link.userId}:${chatId}`);
    return { ...devices, owners };
  }

  /** Whether the rosters that were read are new enough for the events: they know all who have written, and all members' keys. */
  private async isCovered(
    chatId: string,
    page: readonly CryptoEvent[],
    { allowed }: ChatDevices,
  ): Promise<boolean> {
    const change = page.findLast(({ kind }) => kind === 'commit');
    const state = change && (await this.groups.knownState(chatId));
    const isStateOlder = change && !(state && state.sequence >= change.sequence);
    return (
      !isStateOlder &&
      page.every(({ senderDeviceId }) => Object.hasOwn(allowed, senderDeviceId)) &&
      [...memberDevices(state)].every((id) => ownEntry(allowed, id)?.includes(state!.credentialBindings[id]!))
    );
  }

  private async firstPage(
    chatId: string,
    { groupId, sequence }: LocalCheckpoint,
    state: ChatCryptoState | undefined,
  ): Promise<CryptoEvent[]> {
    // Nobody but this device can have written in a group that it has just founded.
    const isNew = !!state && state.groupId === groupId && state.sequence === 0 && sequence === 0;
    return isNew ? [] : this.groups.groupEvents(chatId, sequence);
  }

  /** Whether anything is on its way out that has to be settled before reading on. */
  private async isPending(chatId: string, isInSend: boolean): Promise<boolean> {
    const { store } = this.link;
    const found = await Promise.all([
      store.pending_commit(),
      store.pending_commit({ chatId }),
      ...(isInSend ? [] : [store.pending_send(), store.pending_send({ chatId })]),
    ]);
    return found.some(({ pending }) => pending);
  }

  private async deliverPending(chatId: string, isInSend: boolean): Promise<void> {
    await this.commits.deliverPendingCommit(chatId);
    if (!isInSend) await this.delivery.retryPendingSend(chatId);
  }

  private *batches(page: readonly CryptoEvent[]): Generator<CryptoEvent[]> {
    const limit = LARGEST_BATCH[this.link.runtime.capabilities.kind === 'web' ? 'web' : 'desktop'];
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

  /** A computer that was set back to an earlier state reads what its user has written since like the messages of others. */
  private async receive(
    chatId: string,
    batch: readonly CryptoEvent[],
    { allowed, undecided, owners }: ChatDevices,
    ownDeviceId: string,
  ): Promise<ApplicationPayload[]> {
    const [event] = batch as [CryptoEvent];
    if (event.kind === 'commit') {
      await this.link.store.apply_commit({
        chatId,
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
      // Passed over, one of this device's own would leave its key to be used again.
      skipInvalid: item.senderDeviceId !== ownDeviceId,
      isSenderUndecided: undecided.has(item.senderDeviceId),
    }));
    const payloads: (ApplicationPayload | null)[] =
      requests.length === 1
        ? [(await this.link.store.receive(requests[0]!)).payload]
        : (await this.link.store.receive_batch({ chatId, events: requests })).payloads;
    if (!Array.isArray(payloads) || payloads.length !== batch.length) {
      throw new Error('SECURITY_RECEIVE_BATCH_RECEIPT');
    }
    return payloads.filter((payload) => payload !== null);
  }

  /** The message that is to be encrypted again, as soon as its chat allows. */
  private async overtakenReady(chatId: string): Promise<HeldSend | null> {
    const overtaken = await this.delivery.overtakenSend(chatId);
    if (!overtaken) return null;
    if (await this.posting.isPaused(overtaken)) {
      await this.delivery.withdraw(overtaken);
      return null;
    }
    const { ready } = await this.policy.membershipDifference(chatId);
    if (!ready || (await this.policy.strangers(chatId))) return null;
    if (!overtaken.isAction && (await this.policy.missingReaders(chatId))) return null;
    const { rotationRequired } = await this.groups.localCheckpoint(chatId);
    return !rotationRequired || (await this.renewOwnKeys(chatId)) ? overtaken : null;
  }

  private async renewOwnKeys(chatId: string): Promise<boolean> {
    const rosters = await this.rosters.checkedRosters(chatId);
    if ((await this.groups.requireGroupState(chatId)).rekeyRequired) return false;
    const { id } = await this.link.identity();
    const offer = { membershipAction: 'update', targetDeviceId: id } as const;
    try {
      await this.commits.commit(chatId, offer, readableVersions(rosters));
      return true;
    } catch (error) {
      if (isConflict(error)) return false;
      throw error;
    }
  }
}

function assertFollow(
  batch: readonly CryptoEvent[],
  cursor: number,
  allowed: AllowedDevices,
  ownDeviceId: string,
): void {
  for (const [index, { kind, sequence, senderDeviceId }] of batch.entries()) {
    if (sequence !== cursor + index + 1) throw new Error('MLS event gap');
    if (!Object.hasOwn(allowed, senderDeviceId)) throw new Error('SECURITY_UNTRUSTED_SENDER');
    const isOwnChange = kind === 'commit' && senderDeviceId === ownDeviceId;
    if (isOwnChange) throw new Error('SECURITY_MLS_LOCAL_ROLLBACK');
  }
}
