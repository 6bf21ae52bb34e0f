/**
 * Works out which devices to add to a group, remove from it or leave for deferred history, without
 * changing the group itself. Devices of wanted accounts become candidates, and a present candidate
 * whose key equals its binding makes its account covered. Coverage then decides whether an absent
 * device that cannot join is put off or still listed in `add`. A plan with anything left to add or
 * remove is not ready.
 */
export interface CandidateDevice {
  id: string;
  userId: string;
  credentialPublicKey: string;
  /** The service can admit the device now. */
  canJoin: boolean;
}

export interface MembershipPlan {
  ready: boolean;
  /** In the order in which to add them. */
  add: string[];
  remove: string[];
  /** Devices that get deferred history instead. */
  deferred: string[];
  present: string[];
  credentialsMatch: boolean;
}

/** Compares the wanted members of a group with the present ones: `members` by leaf, `credentialBindings` by device. */
export function planGroupMembership(
  userIds: readonly string[],
  devices: readonly CandidateDevice[],
  members: Readonly<Record<string, string>>,
  credentialBindings: Readonly<Record<string, string>>,
  deferredUserIds: readonly string[] = [],
): MembershipPlan {
  const users = new Set(userIds);
  const deferredUsers = new Set(deferredUserIds);
  const candidates = new Map(
    devices.filter(({ userId }) => users.has(userId)).map((device) => [device.id, device]),
  );
  const present = Object.values(members);
  const presentIds = new Set(present);
  const matches = (device: CandidateDevice | undefined) =>
    device !== undefined && credentialBindings[device.id] === device.credentialPublicKey;

  const all = [...candidates.values()];
  const covered = new Set(
    all.filter((device) => presentIds.has(device.id) && matches(device)).map(({ userId }) => userId),
  );
  const missing = all.filter(({ id }) => !presentIds.has(id));
  const waits = ({ canJoin, userId }: CandidateDevice) =>
    !canJoin && (covered.has(userId) || deferredUsers.has(userId));
  // False sorts before true as 0 before 1, so accounts without coverage come first, then devices
  // that can join, then lower ids. If a1 covers account a, and b2 cannot join, the absent a3, b2
  // and b1 become b1, b2, a3.
  const add = missing
    .filter((device) => !waits(device))
    .sort(
      (first, second) =>
        Number(covered.has(first.userId)) - Number(covered.has(second.userId)) ||
        Number(second.canJoin) - Number(first.canJoin) ||
        (first.id < second.id ? -1 : 1),
    )
    .map(({ id }) => id);
  const remove = present.filter((id) => !candidates.has(id));
  // Also true for an empty group, since `every` holds on an empty list; `covered.size > 0` keeps
  // such a group from being ready.
  const credentialsMatch = present.every((id) => matches(candidates.get(id)));
  return {
    ready:
      covered.size > 0 &&
      userIds.every((userId) => covered.has(userId) || deferredUsers.has(userId)) &&
      presentIds.size === present.length &&
      credentialsMatch &&
      remove.length === 0 &&
      add.length === 0,
    add,
    remove,
    deferred: missing
      .filter(waits)
      .map(({ id }) => id)
      .sort(),
    present,
    credentialsMatch,
  };
}
