/*
 * Registers the route by which a device replaces a chat's abandoned group with a new one that it
 * starts itself. The caller must have standing to do so and must name the group and sequence it
 * last saw. Checks and changes run inside one database.write.
 */
import type { FastifyInstance } from 'fastify';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { conflict, forbidden } from '../core/http-error';
import type { ChatAccess } from './chat-access';
import type { Groups } from './groups';
import type { Device } from './rosters';
import type { Welcomes } from './welcomes';

/**
 * When all members of a chat have lost their devices, the first member who comes back creates a new group. So does the first
 * one who notices that all others wait to be let in again, too.
 */
export function registerGroupRecovery(
  http: FastifyInstance,
  database: Database,
  access: ChatAccess,
  groups: Groups,
  welcomes: Welcomes,
): void {
  // Only a finished recovery or account reset counts, and only for the same user and device.
  const hasComeBack = (device: Device, operationId: string) =>
    database.get(
      `SELECT 1 FROM recoveryChallenges WHERE id = ?1 AND userId = ?2 AND completedAt IS NOT NULL
         AND challenge ->> 'deviceId' = ?3
       UNION SELECT 1 FROM accountResets WHERE operationId = ?1 AND userId = ?2 AND receipt IS NOT NULL
         AND deviceId = ?3`,
      operationId,
      device.userId,
      device.id,
    ) !== undefined;

  const isOutside = (chatId: string, device: Device) =>
    groups.member(chatId, device.id) !== undefined &&
    !groups.insiders(chatId).some(({ deviceId }) => deviceId === device.id);

  http.post('/crypto/chats/:chatId/recovery-reset', async (request) => {
    const { device, chat } = access.device(request);
    const body = new Fields(request.body);
    const groupId = body.uuid('groupId');
    const previousGroupId = body.uuid('previousGroupId');
    const sequence = body.integer('sequence');
    const operationId = body.uuid('operationId');
    database.write(() => {
      const group = groups.find(chat.id);
      // A repeated request ends here; its previousGroupId no longer matches and would otherwise
      // cause a conflict.
      if (group?.groupId === groupId && groups.member(chat.id, device.id)) return;
      if (!isOutside(chat.id, device) && !hasComeBack(device, operationId))
        throw forbidden('This device has not come back');
      // Without a group the first comparison fails, so the caller gets a conflict instead of a
      // first group.
      const isLost =
        group?.groupId === previousGroupId && group.sequence === sequence && !groups.hasActiveReader(chat.id);
      if (!isLost) throw conflict('Group state changed');
      // Both are looked up by chat, not by group, so leftovers must go before the new group
      // begins.
      welcomes.withdrawAll(chat.id);
      database.run('DELETE FROM deferredCopies WHERE groupKey = ?', chat.id);
      groups.begin(chat.id, groupId, device);
    });
    return {};
  });
}
