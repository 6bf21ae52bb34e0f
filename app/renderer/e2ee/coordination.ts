import type { ApplicationPayload } from '@nadri/shared/e2ee/history-types';
import type { ContactObservation } from '@nadri/shared/e2ee/store/store-operations';
import type { ChatRoster } from './chat-records';
import { CheckedAnswers } from './checked-answers';
import type { OrderlyGroups } from './orderly-groups';
import type { Flight, Queue } from './queues';
import { RunningUploads } from './running-uploads';

export interface Denial {
  /** On the monotonic clock: until when the chat's messages wait for the device. */
  until: number;
  /** They have gone on without it, and won't wait again. */
  isOver: boolean;
}

/** What the page's short-lived transport objects share: above all queues, and runs that several of them wait for. */
export class CryptoCoordination {
  /** By account: chat synchronisations. */
  readonly sync: Queue = new Map();
  /** By account, and by account and chat: deliveries of commits. */
  readonly commit: Queue = new Map();
  /** By account and chat: enrolments that are continued. */
  readonly enrollment: Queue = new Map();
  readonly uploads = new RunningUploads();
  /** By account and chat: attachment sends and resumptions. */
  readonly attachments: Queue = new Map();
  /** By account: all its interrupted uploads, which go on one after another. By account and chat: that of the chat. */
  readonly resumptions = new Map<string, Promise<unknown>>();
  /** By account and chat: membership changes, leaf updates and welcome refreshes. */
  readonly membership: Queue = new Map();
  /** By account: publications of key packages. */
  readonly keyPackages: Queue = new Map();
  /**
   * On the monotonic clock: by device, until when nobody waits for its keys; by chat and device, until when the chat goes on
   * without it although it has some.
   */
  readonly leftOutUntil = new Map<string, number>();
  /** By origin, account, device and welcome: acknowledgements already asked for. */
  readonly welcomeAcks = new Map<string, Promise<unknown>>();
  /** By origin, account and chat. */
  readonly syncFlights = new Map<string, Flight<ApplicationPayload[]>>();
  /** By account, and by account and chat: encrypted sends. */
  readonly sends: Queue = new Map();
  /** By account and chat: those in which the user has nobody's new keys to decide on. */
  readonly decidedChats = new Set<string>();
  /** On the monotonic clock, by device, group and account reset: until when its word for the new keys isn't offered again. */
  readonly wordsRefusedUntil = new Map<string, number>();
  /** By account and chat: where this device has not got rid of its word for new keys yet. */
  readonly openWords = new Set<string>();
  /** By account: how many published keys must not be given out, since some were found that this device doesn't have. */
  readonly keysToCover = new Map<string, number>();
  /** By account and chat, where this device has asked to be let in again: the `upkeepMark` with which somebody was inside. */
  readonly lostPlaces = new Map<string, string | undefined>();
  /** On the monotonic clock, by chat and device: until when others wait for a member to bring its new key into the group. */
  readonly newKeysDue = new Map<string, number>();
  /** On the monotonic clock, by account, chat and the device that asks to be let in again: until when no message tries it. */
  readonly backInTries = new Map<string, number>();
  /** By account and chat, then by device: those that the service fails to let in, until they are inside or have no keys. */
  readonly denials = new Map<string, Map<string, Denial>>();
  /** By chat and event: when a member whose welcome is missing was let in. */
  readonly admissionTimes = new Map<string, number>();
  /** By origin and account. */
  readonly selfSyncFlights = new Map<string, Flight<void>>();
  /** By origin and account: the registration of the account's first device. */
  readonly registration = new Map<string, Promise<unknown>>();
  /** By account: its trusted devices, as the service has last said. */
  readonly ownDeviceIds = new Map<string, readonly string[]>();
  /** Devices that their account has confirmed since this page was opened. */
  readonly confirmedDevices = new Set<string>();
  /** By account: changes of this device's signing key. */
  readonly rotations = new Map<string, Promise<unknown>>();
  /** By account: restores with a code. */
  readonly restores = new Map<string, Promise<unknown>>();
  /** By account. */
  readonly backups: Queue = new Map();
  /** By account: when the next routine one is due, on the monotonic clock. */
  readonly nextBackups = new Map<string, number>();
  /** By account: this device. */
  readonly deviceIds = new Map<string, string>();
  readonly checkedAnswers = new CheckedAnswers();
  /** What the store has found in rosters that are still the same: it need not get them again. */
  readonly observations = new WeakMap<readonly ChatRoster[], { mark: string; all: ContactObservation[] }>();
  /** By device. */
  readonly orderlyGroups = new Map<string, OrderlyGroups>();

  isLeftOut(key: string): boolean {
    return performance.now() < (this.leftOutUntil.get(key) ?? 0);
  }
}

export interface CoordinationScope {
  __nadriCryptoCoordination?: Partial<CryptoCoordination>;
}

/** The page has one; a process that plays several devices keeps one for each. */
export function cryptoCoordination(scope: CoordinationScope): CryptoCoordination {
  const found = scope.__nadriCryptoCoordination;
  if (found instanceof CryptoCoordination) return found;
  const coordination = Object.assign(new CryptoCoordination(), found);
  scope.__nadriCryptoCoordination = coordination;
  return coordination;
}
