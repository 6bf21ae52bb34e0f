import type { ChatStates } from './chat-state';
import type { Groups } from './groups';
import type { ResetAdmissions } from './reset-admissions';
import type { Device } from './rosters';
import { sha256 } from './signatures';
import type { Welcomes } from './welcomes';

/**
 * Says in a few letters whether something has changed that the group's members look after: who belongs in, who can be let
 * in, and who asks to be. A device that finds the same mark again need not ask for each of these.
 */
export class UpkeepMarks {
  constructor(
    private readonly groups: Groups,
    private readonly states: ChatStates,
    private readonly admissions: ResetAdmissions,
    private readonly welcomes: Welcomes,
  ) {}

  of(key: string, device: Device): string {
    const members = this.groups.members(key);
    const present = new Set(members.map(({ deviceId }) => deviceId));
    const joinable = [...this.states.joinableDevices(key)].filter((id) => !present.has(id));
    const expired = members.filter((member) => this.states.hasExpiredLeaf(member));
    const state = [
      this.groups.rosterVersions(key),
      this.groups.needsRekey(key),
      members.map(({ publicKey }) => publicKey),
      joinable.sort(),
      expired.map(({ deviceId }) => deviceId),
      this.admissions.list(key).map(({ signature }) => signature),
      this.welcomes.refreshRequests(key, device),
    ];
    return sha256(JSON.stringify(state)).slice(0, 16);
  }
}
