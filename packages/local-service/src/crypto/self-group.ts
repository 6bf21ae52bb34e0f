/*
 * Shows and starts the group that an account's own devices share, and stores drafts of protected
 * chats as messages of that group. The routes find the group by a key made from the user id.
 * Drafts arrive through `drafts.protectedWriter`, which is set here: it checks the request, then
 * lets `drafts.save` run a callback that posts the message to the group's log. Reading drafts
 * needs only a session, while starting the group and writing a draft need a device's proof.
 */
import type { FastifyInstance, FastifyRequest } from 'fastify';
import type { ChatRow } from '../chats/chat-directory';
import type { DraftChange, DraftResult, Drafts } from '../chats/drafts';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, HttpError } from '../core/http-error';
import { callerOf } from '../core/http-server';
import { credentialBindings, membersByLeaf } from './chat-state';
import type { DeviceProofs } from './device-proofs';
import { EVENT_BODY_LIMIT } from './event-input';
import type { GroupEvents } from './group-events';
import { type Groups, selfGroupKey } from './groups';
import { readBytes } from './signatures';

const DRAFT_FORMAT = 'nadri.e2ee.draft.mls.v1';

/** The group of an account's own devices and the drafts of protected chats, which are messages of that group. */
export function registerSelfGroup(
  http: FastifyInstance,
  database: Database,
  drafts: Drafts,
  proofs: DeviceProofs,
  groups: Groups,
  events: GroupEvents,
): void {
  const describe = (userId: string) => {
    const key = selfGroupKey(userId);
    const group = groups.find(key);
    if (!group) return undefined;
    const { groupId, generation, sequence, epoch } = group;
    const members = groups.members(key);
    return {
      groupId,
      generation,
      sequence,
      epoch,
      members: membersByLeaf(members),
      credentialBindings: credentialBindings(members),
      rekeyRequired: groups.needsRekey(key),
    };
  };

  http.get('/crypto/self/state', async (request, reply) => {
    const state = describe(callerOf(request).userId);
    // An account without a group is a normal case, answered with 204 and no body.
    return state ?? reply.code(204).send();
  });

  http.post('/crypto/self/state', async (request) => {
    const device = proofs.require(request);
    const groupId = new Fields(request.body).uuid('groupId');
    const key = selfGroupKey(device.userId);
    return database.write(() => {
      // Looking up and beginning happen in one write, so two devices that start at once can't both
      // begin a group. Repeating the request with the same id gives the present state; another id
      // is a conflict.
      const group = groups.find(key);
      if (group && group.groupId !== groupId) throw conflict('Group exists');
      if (!group) groups.begin(key, groupId, device);
      return describe(device.userId);
    });
  });

  // Chats in plain mode are left out. A null value is passed on as it is, the others are stored as
  // JSON text.
  http.get('/crypto/self/drafts', async (request) =>
    database
      .all<{ chatId: string; revision: number; value: string | null }>(
        `SELECT chatId, revision, value FROM drafts JOIN chats ON chats.id = chatId
         WHERE userId = ? AND cryptoMode <> 'legacy_plain'`,
        callerOf(request).userId,
      )
      .map(({ value, ...row }) => ({ ...row, value: value === null ? null : JSON.parse(value) })),
  );

  /** The draft and its event in the log of the own devices are stored together or not at all. */
  drafts.protectedWriter = (request: FastifyRequest, chat: ChatRow, change: DraftChange): DraftResult => {
    const body = new Fields(request.body);
    const value = new Fields(change.value);
    // Checked before the proof: clients that write plain drafts don't send one, and would treat its refusal as the end
    // of the session.
    if (value.value('format') !== DRAFT_FORMAT) throw badRequest('This chat is encrypted');
    const device = proofs.require(request);
    const clientEventId = value.uuid('clientEventId');
    const expectedEpoch = body.integer('expectedEpoch');
    const expectedSequence = body.integer('expectedSequence');
    const bytes = readBytes(value, 'mlsBytes', EVENT_BODY_LIMIT);
    const selfGroupId = value.uuid('selfGroupId');
    const key = selfGroupKey(device.userId);
    // Put together from the checked fields, so anything else the client sent in the value isn't
    // stored.
    const stored = {
      format: DRAFT_FORMAT,
      selfGroupId,
      epoch: expectedEpoch,
      senderDeviceId: device.id,
      clientEventId,
      mlsBytes: bytes,
    };
    // The epoch and sender are named twice, in the draft and in the request around it, and both
    // must agree.
    if (value.integer('epoch') !== expectedEpoch || value.uuid('senderDeviceId') !== device.id) {
      throw badRequest('The draft does not fit its message');
    }
    try {
      return drafts.save(device.userId, chat.id, { ...change, value: stored }, () => {
        // Checked inside the save, so the group can't be replaced between this check and the post.
        if (groups.find(key)?.groupId !== selfGroupId) throw conflict('Group state changed');
        events.post(key, device, {
          kind: 'application',
          bytes,
          clientEventId,
          expectedSequence,
          expectedEpoch,
        });
      });
    } catch (error) {
      // A conflict, such as a replaced group, isn't an error for the client: it gets the stored
      // draft back and can try again from there. Other failures pass through.
      if (!(error instanceof HttpError) || error.status !== 409) throw error;
      return { accepted: false, state: drafts.read(device.userId, chat.id) };
    }
  };
}
