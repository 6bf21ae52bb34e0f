import type { FastifyInstance } from 'fastify';
import { notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import type { Backups } from './backups';
import { type Groups, selfGroupKey } from './groups';
import type { KeyPackages } from './key-packages';
import type { Rosters } from './rosters';
import { sha256 } from './signatures';
import type { Transfers } from './transfers';
import type { UpkeepMarks } from './upkeep-mark';
import type { Welcomes } from './welcomes';

/**
 * Idle devices read this mark again and again. It changes whenever the response to one of their signed requests would
 * change. It reveals nothing else, so it needs no proof of the device.
 */
export function registerDeviceMark(
  http: FastifyInstance,
  rosters: Rosters,
  groups: Groups,
  keyPackages: KeyPackages,
  welcomes: Welcomes,
  transfers: Transfers,
  backups: Backups,
  upkeepMarks: UpkeepMarks,
): void {
  http.get('/crypto/devices/:deviceId/mark', async (request) => {
    const { userId } = callerOf(request);
    const device = rosters.device(pathPart(request, 'deviceId'));
    if (device?.userId !== userId) throw notFound('Device not found');
    const state = [
      rosters.readOwn(userId),
      transfers.open(userId),
      keyPackages.stock(device.id),
      welcomes.list(device, () => true),
      backups.version(userId),
      [groups.find(selfGroupKey(userId)), ...groups.ofReader(userId)].map(
        (group) => group && [group, upkeepMarks.of(group.key, device)],
      ),
    ];
    return { mark: sha256(JSON.stringify(state)).slice(0, 16) };
  });
}
