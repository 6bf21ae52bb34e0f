import { type DeviceRoster, rosterEventHash, rosterEventText } from '@nadri/shared/e2ee/roster-trust';
import type { Installation } from './installation';

/** A group that the service has founded with the keys of `spy`, named `identity` there, and a welcome for the device. */
export async function forgeGroup(spy: Installation, identity: string, device: Installation) {
  const place = { chatId: crypto.randomUUID() };
  const { id: targetDeviceId } = await device.transport.identity();
  const { groupId } = await spy.run('create_group', { ...place, identity });
  const { keyPackage } = await device.run('key_package', { identity: targetDeviceId, ttlSeconds: 3600 });
  const { welcome: bytes } = await spy.run('add_member', { ...place, keyPackage, targetDeviceId });
  return { groupId: String(groupId), bytes: String(bytes) };
}

/** An account that nobody has registered: its only device has that id and the keys of `spy`. */
export async function forgeAccount(spy: Installation, deviceId: string): Promise<DeviceRoster> {
  const userId = crypto.randomUUID();
  const { publicKey: credentialPublicKey } = await spy.transport.identity();
  const text = rosterEventText(userId, 1, 'add', deviceId, credentialPublicKey, 'genesis');
  const signature = await spy.transport.sign(text);
  const event = {
    version: 1,
    previousHash: 'genesis',
    action: 'add' as const,
    targetDeviceId: deviceId,
    signedByDeviceId: deviceId,
    credentialPublicKey,
    signature,
    eventHash: await rosterEventHash(text, signature),
  };
  return {
    userId,
    version: 1,
    events: [event],
    devices: [{ id: deviceId, status: 'active', credentialPublicKey }],
  };
}
