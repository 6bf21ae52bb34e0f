/*
 * Joins groups built by a separate test implementation of MLS, to show that `join` does not merely
 * agree with the library it uses. A group is filled, sometimes spoiled, and asked for a welcome to
 * the newcomer's key package; the device then joins or must fail with `join_failed`. Spoiling has
 * to come before the welcome, so that the altered tree is what gets hashed and signed.
 */
import { describe, expect, it } from 'vitest';
import { TestDevice } from '../test/devices';
import { ReferenceGroup } from '../test/reference-group';

/**
 * Eight places. Places 3 and 7 were empty when member 0 last renewed its path, then 3 was filled: the
 * parents above it list it, and the one that joins at 7 meets lists that differ from level to level.
 */
async function groupWithUnmergedLeaf(): Promise<ReferenceGroup> {
  const group = new ReferenceGroup();
  for (const index of [0, 1, 2, 4, 5, 6]) await group.add(index);
  // Member 0's path runs through nodes 1, 3 and 7. Leaf 3, added afterwards, lies below nodes 3
  // and 7, so both list it as unmerged, while node 5 above it stays empty. Adding it before the
  // renewal would leave no such lists.
  await group.renewPath(0);
  await group.add(3);
  return group;
}

function flip(bytes: Buffer, at: number): void {
  // Flipping one bit in place is certain to change the byte, whatever it was.
  bytes[at]! ^= 1;
}

function addParent(group: ReferenceGroup, node: number): void {
  // Parents are numbered by tree node, leaves by place: node 9 is the parent of places 4 and 5.
  // Its empty parent hash links it to nothing.
  group.parents.set(node, { key: Buffer.alloc(32, 7), parentHash: Buffer.alloc(0), unmerged: [] });
}

const join = (device: TestDevice, welcome: string) =>
  device.run('join', { chatId: 'c', welcome, sequence: 1 });

describe('joining a group that another implementation made', () => {
  it.each([
    ['that only added the device', 0, false],
    ['that also renewed its sender’s keys', 4, true],
    ['that renewed keys on the other side of the tree', 1, true],
  ])('works from a commit %s', async (_name, signer, renew) => {
    const group = await groupWithUnmergedLeaf();
    const device = await TestDevice.create('newcomer');
    // For place 7, signer 4 shares node 11 with the newcomer, while signer 1 meets it only at the
    // root, node 7. The renewing cases thus start the path at different heights.
    await join(device, await group.welcome(7, await device.keyPackage(), signer, renew));
    // Reading a message from a third member shows that the derived secrets are right, not just
    // that the join went through.
    const bytes = group.message(5, { text: 'привет' });
    const { payload, senderDeviceId } = await device.run('receive', { chatId: 'c', bytes, sequence: 2 });
    expect([payload, senderDeviceId]).toEqual([{ text: 'привет' }, 'reference-5']);
    // Six places filled at first, then 3, then the newcomer at 7.
    expect((await device.run('members', { chatId: 'c' })).members).toHaveLength(8);
  });

  // Each of these trees is hashed and signed correctly: only the tree itself is wrong.
  it.each<[string, (group: ReferenceGroup) => void]>([
    ['a parent that hides a leaf it does not know', (group) => void group.parents.get(3)!.unmerged.pop()],
    ['a parent that lists a leaf of another branch', (group) => void group.parents.get(3)!.unmerged.push(5)],
    ['a parent that nobody below vouches for', (group) => flip(group.parents.get(3)!.key, 0)],
    ['a parent out of nowhere', (group) => addParent(group, 9)],
    ['two leaves with one key', (group) => group.leaves.set(2, group.leaves.get(1)!)],
    ['a leaf that its device did not sign', (group) => flip(group.leaves.get(6)!.encoded, 0x24)],
  ])('refuses %s', async (_name, spoil) => {
    const group = await groupWithUnmergedLeaf();
    spoil(group);
    const device = await TestDevice.create('newcomer');
    const welcome = await group.welcome(7, await device.keyPackage(), 0, false);
    await expect(join(device, welcome)).rejects.toThrow(/^join_failed$/);
  });

  it('refuses one with far more members than there are known devices', async () => {
    const group = new ReferenceGroup(128);
    for (let index = 0; index < 127; index++) await group.add(index);
    const device = await TestDevice.create('newcomer');
    const welcome = await group.welcome(127, await device.keyPackage(), 0, false);
    const joining = { chatId: 'c', welcome, sequence: 1 };
    // The tree has 128 leaves with the newcomer. That is 100 more than these 28 names, which must
    // pass, and 101 more than the 27 left by `slice(1)`, which must not.
    const known = Array.from({ length: 28 }, (_, index) => [`reference-${index}`, 'key']);
    const join = (devices: string[][]) =>
      device.run('join', { ...joining, allowedMembers: Object.fromEntries(devices) });
    // The later call uses the same welcome, so a refused join must not use up the device's keys.
    await expect(join(known.slice(1))).rejects.toThrow(/^join_failed$/);
    // The store names the others.
    await join(known);
  });

  it('refuses a path secret that does not fit the tree', async () => {
    const group = await groupWithUnmergedLeaf();
    const device = await TestDevice.create('newcomer');
    // Keeps the original method, bound to its group, before the name is taken over below.
    const renewPath = group.renewPath.bind(group);
    group.renewPath = async (index) => {
      await renewPath(index);
      // Runs after the renewal has finished, so the tree keeps public keys that no longer belong
      // to these secrets.
      for (const secret of group.pathSecrets.values()) flip(secret, 0);
    };
    const welcome = await group.welcome(7, await device.keyPackage(), 0, true);
    await expect(join(device, welcome)).rejects.toThrow(/^join_failed$/);
  });
});
