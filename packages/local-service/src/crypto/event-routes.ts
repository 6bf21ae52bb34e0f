/*
 * Connects the HTTP routes for group events with EventLog and GroupEvents. Reads go straight to
 * the log, while posts need a device proof, are parsed by readEvent and end in GroupEvents.post. A
 * chat's id is also the key of its group; the own devices' group gets its key from selfGroupKey.
 */
import type { FastifyInstance } from 'fastify';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { conflict } from '../core/http-error';
import { callerOf } from '../core/http-server';
import type { ChatAccess } from './chat-access';
import type { DeviceProofs } from './device-proofs';
import type { EncryptedObjects } from './encrypted-objects';
import { EVENT_BODY_LIMIT, readEvent, readObjectIds } from './event-input';
import { acceptance, type EventLog, presentEvent } from './event-log';
import type { GroupEvents } from './group-events';
import { type Groups, policyOf, selfGroupKey } from './groups';
import { readSequence, requireCapability } from './requests';

/** Reading and posting the events of chats and of the own devices' group, and cancelling what was not accepted. */
export function registerEventRoutes(
  http: FastifyInstance,
  database: Database,
  access: ChatAccess,
  proofs: DeviceProofs,
  groups: Groups,
  log: EventLog,
  events: GroupEvents,
  objects: EncryptedObjects,
): void {
  const path = '/crypto/chats/:chatId';

  http.get(`${path}/events`, async (request) => {
    const { chat, isFormer } = access.participant(request);
    // Somebody who has left gets an empty page here, not an error.
    return isFormer ? [] : log.page(chat.id, readSequence(request)).map(presentEvent);
  });

  http.post(`${path}/events`, { bodyLimit: EVENT_BODY_LIMIT }, async (request) => {
    const device = proofs.require(request);
    const { chat, isFormer } = access.participant(request);
    // The client only drops what it prepared for the chat when it gets a conflict, and does nothing else until then.
    if (isFormer) throw conflict('You have left this chat');
    // Stands before the event is read and checked, so an event that is then refused has renewed
    // the claim, too.
    groups.renewClaim(chat.id, device.id);
    const group = groups.find(chat.id);
    const policy = group && policyOf(group);
    // As long as there is no group or no policy, no capability is demanded.
    if (policy) {
      requireCapability(request, policy === 'deferred_history_v1' ? 'deferred-history' : 'ready-devices');
    }
    return events.post(chat.id, device, readEvent(request.body, device.userId, false));
  });

  http.post(`${path}/cancel`, { bodyLimit: EVENT_BODY_LIMIT }, async (request) => {
    const { device, chat } = access.device(request);
    const body = new Fields(request.body);
    const clientEventId = body.uuid('clientEventId');
    const objectIds = readObjectIds(body, 'objectIds');
    // Lookup and cancellation share one write: a post is either found here as accepted, or finds
    // itself cancelled when it arrives. Only an event from this very device counts as accepted.
    return database.write(() => {
      const event = log.byClientEventId(chat.id, clientEventId);
      if (event?.senderDeviceId === device.id) {
        const { sequence, createdAt } = acceptance(event);
        return { status: 'accepted', bytes: event.bytes, sequence, createdAt };
      }
      // A cancellation refers to a row in cryptoGroups, so the group has to be opened before it
      // can be stored.
      groups.open(chat.id);
      log.cancel(chat.id, device.id, clientEventId);
      objects.discard(chat.id, device, objectIds);
      return { status: 'cancelled' };
    });
  });

  http.get('/crypto/self/events', async (request) =>
    log.page(selfGroupKey(callerOf(request).userId), readSequence(request)).map(presentEvent),
  );

  // No chat access is checked, because the group key follows from the device's own user.
  http.post('/crypto/self/events', { bodyLimit: EVENT_BODY_LIMIT }, async (request) => {
    const device = proofs.require(request);
    const event = readEvent(request.body, device.userId, true);
    return events.post(selfGroupKey(device.userId), device, event);
  });
}
