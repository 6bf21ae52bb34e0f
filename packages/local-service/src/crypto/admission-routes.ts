/*
 * Registers the HTTP handlers through which a device publishes key packages, reads and answers its
 * welcomes, and helps other devices into a group. Handlers first resolve the calling device from
 * its proof, then pass it to `KeyPackages`, `Welcomes` or `Groups`, which hold the state. Routes
 * bound to one group are written once in a helper and registered twice, with a function that turns
 * the request into a device and a group key.
 */
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { conflict } from '../core/http-error';
import { pathPart } from '../core/http-server';
import type { ChatAccess } from './chat-access';
import type { DeviceProofs } from './device-proofs';
import { EVENT_BODY_LIMIT } from './event-input';
import { type Groups, selfGroupKey } from './groups';
import type { KeyPackages } from './key-packages';
import type { Device, Rosters } from './rosters';
import { readBytes } from './signatures';
import type { Welcomes } from './welcomes';

const MOST_REFS = 1024;
const LARGEST_KEY_PACKAGE = 64 * 1024;
/**
 * 7 × 24 × 3600 seconds, used when a publisher names no lifetime.
 */
const WEEK_SECONDS = 604_800;

/** How devices get into groups: key packages, welcomes, and requests for another welcome. */
export function registerAdmissionRoutes(
  http: FastifyInstance,
  access: ChatAccess,
  proofs: DeviceProofs,
  rosters: Rosters,
  groups: Groups,
  keyPackages: KeyPackages,
  welcomes: Welcomes,
): void {
  http.post('/crypto/key-packages/status', async (request) => {
    const device = proofs.require(request);
    const refs = new Fields(request.body).textList('refs', MOST_REFS);
    return { retainedRefs: keyPackages.retained(device.id, refs) };
  });

  http.post('/crypto/key-packages', async (request) => {
    const device = proofs.require(request);
    const body = new Fields(request.body);
    const bytes = readBytes(body, 'bytes', LARGEST_KEY_PACKAGE);
    const ttlSeconds = body.has('ttlSeconds') ? body.integer('ttlSeconds', { min: 1 }) : WEEK_SECONDS;
    keyPackages.publish(device, body.uuid('id'), bytes, ttlSeconds);
    return {};
  });

  http.get('/crypto/key-packages/available', async (request) =>
    keyPackages.stock(proofs.require(request).id),
  );

  http.get('/crypto/welcomes', async (request) => {
    const device = proofs.require(request);
    const ownGroup = selfGroupKey(device.userId);
    // Welcomes for the account's own group are held back here, because the self route below lists
    // them. Readers are looked up at listing time, so a welcome to a chat that the user may no
    // longer read is left out.
    return welcomes.list(
      device,
      (groupKey) => groupKey !== ownGroup && groups.readers(groupKey).includes(device.userId),
    );
  });
  http.get('/crypto/self/welcomes', async (request) => {
    const device = proofs.require(request);
    const ownGroup = selfGroupKey(device.userId);
    return welcomes.list(device, (groupKey) => groupKey === ownGroup);
  });
  // A welcome id and the device are enough for these two actions, so both prefixes share the
  // handlers and no group key is resolved.
  for (const prefix of ['/crypto', '/crypto/self']) {
    http.post(`${prefix}/welcomes/:welcomeId/ack`, async (request) => {
      welcomes.acknowledge(proofs.require(request), pathPart(request, 'welcomeId'));
      return {};
    });
    http.post(`${prefix}/welcomes/:welcomeId/refresh`, async (request) => {
      welcomes.requestRefresh(proofs.require(request), pathPart(request, 'welcomeId'));
      return {};
    });
  }

  /** The same routes for chats and for the group of the account's own devices. */
  const registerGroup = (
    path: string,
    find: (request: FastifyRequest) => { device: Device; groupKey: string },
  ) => {
    http.post(`${path}/key-packages/consume`, async (request) => {
      const { device, groupKey } = find(request);
      const target = rosters.device(new Fields(request.body).uuid('targetDeviceId'));
      // An unknown target gives undefined and fails here like an inactive one, with the same
      // conflict. The caller's own device must also be a member: being a reader of the chat is not
      // enough to claim a package.
      const isEntitled = target?.status === 'active' && groups.readers(groupKey).includes(target.userId);
      if (!isEntitled || !groups.member(groupKey, device.id)) throw conflict('Group state changed');
      return keyPackages.claim(groupKey, device.id, target);
    });

    http.post(`${path}/welcomes`, { bodyLimit: EVENT_BODY_LIMIT }, async (request) => {
      const { device, groupKey } = find(request);
      const body = new Fields(request.body);
      welcomes.post(groupKey, device, {
        recipientDeviceId: body.uuid('recipientDeviceId'),
        epoch: body.integer('epoch'),
        sequence: body.integer('sequence'),
        bytes: readBytes(body, 'bytes', EVENT_BODY_LIMIT),
      });
      return {};
    });

    http.post(`${path}/rejoin`, async (request) => {
      const { device, groupKey } = find(request);
      welcomes.requestRejoin(groupKey, device);
      // Skipped for chats, whose group key is the chat id.
      if (groupKey === selfGroupKey(device.userId)) groups.endIfLost(groupKey);
      return {};
    });

    http.get(`${path}/welcome-refreshes`, async (request) => {
      const { device, groupKey } = find(request);
      return welcomes.refreshRequests(groupKey, device);
    });
  };
  // `access.device` also renews the device's claim, so each of these chat routes does that, even
  // the GET.
  registerGroup('/crypto/chats/:chatId', (request) => {
    const { device, chat } = access.device(request);
    return { device, groupKey: chat.id };
  });
  // The key comes from the proven device's account, so the request cannot name another account's
  // group.
  registerGroup('/crypto/self', (request) => {
    const device = proofs.require(request);
    return { device, groupKey: selfGroupKey(device.userId) };
  });
}
