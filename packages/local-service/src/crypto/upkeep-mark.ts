import type { ChatStates } from './chat-state';
import type { GroupMember, Groups } from './groups';
import type { ResetAdmissions } from './reset-admissions';
import type { Device, Rosters } from './rosters';
import { sha256 } from './signatures';
import type { Welcomes } from './welcomes';

/**
 * Says in a few letters what the group's members have to do: whom to take out or let in, and whose keys to renew. A device that
 * finds the same mark again need not ask for each of these, and once all is done the mark is what it was before.
 */
export class UpkeepMarks {
  constructor(
    private readonly rosters: Rosters,
    private readonly groups: Groups,
    private readonly states: ChatStates,
    private readonly admissions: ResetAdmissions,
    private readonly welcomes: Welcomes,
  ) {}

  of(key: string, device: Device): string {
    const members = this.groups.members(key);
    const present = new Set(members.map(({ deviceId }) => deviceId));
    const joinable = [...this.states.joinableDevices(key)].filter((id) => !present.has(id));
    const isOutdated = (member: GroupMember) =>
      this.states.hasExpiredLeaf(member) ||
      this.rosters.device(member.deviceId)?.publicKey !== member.publicKey;
    const state = [
      this.groups.membersToRemove(key).map(({ deviceId }) => deviceId),
      joinable.sort(),
      members.filter(isOutdated).map(({ deviceId }) => deviceId),
      this.admissions.list(key).map(({ signature }) => signature),
      this.welcomes.refreshRequests(key, device),
    ];
    return sha256(JSON.stringify(state)).slice(0, 16);
  }
}
