import { PASSWORD, TestClient } from '@nadri/local-service/testing/client';
import { API_ORIGIN } from '@nadri/shared/configuration';
import type { CoordinationScope } from '../../renderer/e2ee/coordination';
import { QrLoginTransport } from '../../renderer/e2ee/qr-login-transport';
import { RecoveryTransport } from '../../renderer/e2ee/recovery-transport';
import type { TransportServices } from '../../renderer/e2ee/transport-services';
import type { Device, Remote } from './device';
import type { Installation } from './installation';
import type { World } from './world';

export const trustOf = (device: Device): Remote<RecoveryTransport> => device.open(RecoveryTransport);

/** The application's own address stands for wherever the service of the test listens. */
export function pageOf({ services, client }: Pick<Installation, 'services' | 'client'>): TransportServices {
  const scope = Object.assign(services.scope, { desktopApi: {} }) as CoordinationScope;
  return {
    ...services,
    scope,
    fetch: (url, init) => services.fetch(url.replace(API_ORIGIN, client.origin), init),
  };
}

export const qrLoginOf = (device: Installation): QrLoginTransport =>
  new QrLoginTransport(device.runtime, device.userId, pageOf(device));

/** A new account whose first device has made its backup, and the code that opens it. */
export async function begin(world: World, name: string): Promise<{ device: Installation; code: string }> {
  const device = world.install(await TestClient.register(world.service.origin, name));
  return { device, code: await protect(device) };
}

/** The account's first device makes its backup; returns the code that opens it. */
export async function protect(device: Device): Promise<string> {
  const { code } = await trustOf(device).initialize();
  await trustOf(device).confirmSaved();
  return String(code);
}

/** Another installation where the account signs in. */
export async function signIn(world: World, account: Installation): Promise<Installation> {
  return world.install(await new TestClient(world.service.origin, account.client.email).login());
}

/** The account gets a new identity, with a new device. */
export async function resetAccount(world: World, account: Installation): Promise<Installation> {
  const renewed = await signIn(world, account);
  await trustOf(renewed).prepareAccountReset(PASSWORD);
  await trustOf(renewed).completeAccountReset();
  await trustOf(renewed).initialize();
  return renewed;
}

/** The device's user compares codes with the other one. */
export async function compareCodes(
  { transport }: Installation,
  chatId: string,
  { userId }: { readonly userId: string },
): Promise<void> {
  const states = await transport.contactStates(chatId);
  const { payload, revision } = states.find(({ targetUserId }) => targetUserId === userId)!;
  await transport.verifyContact(chatId, userId, payload!, revision);
}

/** What a trusted device does by itself every few seconds. */
export async function maintain(device: Device): Promise<void> {
  const trust = trustOf(device);
  await trust.maintainGroups();
  await trust.joinAvailableWelcomes();
  await trust.resumeLostGroups();
  await trust.flush();
}
