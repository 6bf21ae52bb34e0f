import { extendsByReset } from '@nadri/shared/e2ee/contact-trust';
import { isDigest, isVersion } from '@nadri/shared/e2ee/identifiers';
import {
  type DeviceRoster,
  type RosterAction,
  type RosterDevice,
  rosterEventText,
  verifyRoster,
} from '@nadri/shared/e2ee/roster-trust';
import type { RosterPlace, TransferState } from '@nadri/shared/e2ee/store/store-operations';
import { activeDevices } from '../chat-records';
import type { DeviceIdentity, DeviceLink } from '../device-link';
import type { GroupLog } from '../groups/group-log';

export interface DeviceList extends DeviceRoster {
  /** This device. */
  currentId: string;
}

interface OwnPlace {
  id: string;
  isActive: boolean;
  /** Another device has given the account a new identity, if that is true: the service could make it up. */
  isResetElsewhere: boolean;
}

/** Stands before the first event of a roster. */
const GENESIS = 'genesis';

/**
 * What the service says about a place enters a text that a trusted key signs: with line breaks in it, that signature would
 * fit another event, such as one that adds a device.
 */
export function requirePlace(place: RosterPlace): RosterPlace {
  const { version, previousHash } = place;
  if (!isVersion(version) || (previousHash !== GENESIS && !isDigest(previousHash))) {
    throw new Error('SECURITY_ROSTER_CHAIN');
  }
  return place;
}

export const nextPlace = ({ version, events }: Pick<DeviceRoster, 'version' | 'events'>): RosterPlace =>
  requirePlace({ version: version + 1, previousHash: events.at(-1)?.eventHash ?? GENESIS });

export const activeDevice = (roster: DeviceRoster, deviceId: string): RosterDevice | undefined =>
  activeDevices(roster).find(({ id }) => id === deviceId);

const PLATFORM_NAMES: [sign: (browser: Navigator) => boolean, name: string][] = [
  [({ userAgent }) => /iPhone|iPad/.test(userAgent), 'iPhone / iPad'],
  [({ userAgent }) => userAgent.includes('Android'), 'Android'],
  [({ platform }) => platform?.includes('Win'), 'Windows'],
  [({ platform }) => platform?.includes('Mac'), 'Mac'],
  [({ platform }) => platform?.includes('Linux'), 'Linux'],
];

function platformName(): string {
  const browser = globalThis.navigator as Navigator | undefined;
  if (!browser?.userAgent) return 'Desktop';
  return PLATFORM_NAMES.find(([fits]) => fits(browser))?.[1] ?? 'Браузер';
}

/** The account's devices and this one's place among them. */
export class Devices {
  constructor(
    private readonly link: DeviceLink,
    private readonly log: GroupLog,
  ) {}

  async devices(): Promise<DeviceList> {
    const { pending, restored } = await this.transferState();
    const isWaiting = !!pending && !restored;
    const roster = await this.log.rosters.withCurrentRosters(async () => {
      const found = await this.log.rosters.ownRoster();
      // While the history is on the way, the store judges no roster.
      if (found.version !== 0 && !isWaiting) await this.log.rosters.checkRoster(found);
      return found;
    });
    return { ...roster, currentId: (await this.link.identity()).id };
  }

  /**
   * Whether the account lists this device, by the service's word alone: while its history is on the way, its store
   * judges no roster.
   */
  async ownPlace(): Promise<OwnPlace> {
    const { id } = await this.link.identity();
    const roster = await this.log.rosters.ownRoster();
    const isActive = !!activeDevice(roster, id);
    return { id, isActive, isResetElsewhere: !isActive && (await this.isNewIdentity(roster)) };
  }

  private async isNewIdentity(roster: DeviceRoster): Promise<boolean> {
    const { checkpoint } = await this.link.store.get_trust({ peerUserId: this.link.userId });
    return !!checkpoint && extendsByReset(roster, checkpoint);
  }

  /**
   * The identity to ask for trust with: a fresh one when the present one was revoked, since no roster takes it back. After
   * an account reset elsewhere there is none before the user has given up what is stored here.
   */
  async enrollmentIdentity(confirmHistoryLoss = false): Promise<DeviceIdentity> {
    const identity = await this.link.identity();
    const roster = await this.log.rosters.ownRoster();
    const listed = roster.devices.find(({ id }) => id === identity.id);
    const isFresh = !listed && !(await this.isNewIdentity(roster));
    if (isFresh || listed?.status === 'active') return identity;
    const { pending, restored } = await this.transferState();
    if (pending && !restored) await this.meetAccount(roster);
    const renewed = await this.link.store.prepare_reenrollment({
      expectedId: identity.id,
      expectedPublicKey: identity.publicKey,
      roster,
      ...(confirmHistoryLoss && { confirmHistoryLoss }),
    });
    return { id: renewed['id'], publicKey: renewed['publicKey'] };
  }

  transferState(): Promise<TransferState> {
    return this.link.store.transfer_pending();
  }

  /**
   * A device that was revoked before it got the history has never seen whose account it is in, and its store gives no new
   * identity without that. It takes the service's word as any new device does.
   */
  private async meetAccount(roster: DeviceRoster): Promise<void> {
    const { checkpoint } = await this.link.store.get_trust({ peerUserId: this.link.userId });
    if (checkpoint) return;
    await this.link.store.set_trust({
      peerUserId: this.link.userId,
      checkpoint: await verifyRoster(roster),
    });
  }

  nameCurrentDevice(): Promise<unknown> {
    const { kind, standalone } = this.link.runtime.capabilities;
    const client = kind !== 'web' ? 'Desktop' : standalone ? 'PWA' : 'Web';
    const displayName = `Nadri ${client} · ${platformName()}`;
    return this.link.signedRequest('POST', '/crypto/devices/name', { displayName });
  }

  /** This device's signature of the roster's next event. */
  async signRosterEvent(
    roster: DeviceRoster,
    action: RosterAction,
    targetDeviceId: string,
    key: string,
  ): Promise<RosterPlace & { signature: string }> {
    const place = nextPlace(roster);
    const { version, previousHash } = place;
    const text = rosterEventText(this.link.userId, version, action, targetDeviceId, key, previousHash);
    return { ...place, signature: await this.link.sign(text) };
  }

  async postRevocation(roster: DeviceRoster, { id, credentialPublicKey }: RosterDevice): Promise<void> {
    const event = await this.signRosterEvent(roster, 'revoke', id, credentialPublicKey);
    await this.link.signedRequest('POST', `/crypto/devices/${id}/revoke`, event);
  }

  async revokeDevice(deviceId: string): Promise<DeviceList> {
    const before = await this.devices();
    const device = activeDevice(before, deviceId);
    if (!device) throw new Error('Устройство уже отозвано. Обновите список.');
    await this.postRevocation(before, device);
    const after = await this.devices();
    if (activeDevice(after, deviceId)) throw new Error('Не удалось подтвердить отзыв устройства.');
    if (deviceId === after.currentId) this.link.services.endOfflineSession?.(this.link.userId);
    return after;
  }

  /** Publishes the key that backups and earlier history are sealed for on this device. */
  async ensureRecoveryKey(): Promise<void> {
    const me = await this.link.identity();
    await this.log.rosters.publishHistoryKey(me, activeDevice(await this.log.rosters.ownRoster(), me.id));
  }

  /** The user has written the recovery code down; it is never shown again. */
  confirmSaved(): Promise<{ confirmed: true }> {
    return this.link.store.recovery_confirm();
  }
}
