/*
 * Takes a chat from e2ee_enrolling to e2ee_required. A device claims the chat, begins a group
 * under an id it chooses, may post a signed membership policy for that group and finally completes
 * the enrollment; members are admitted in between by commits. The steps share their state through
 * Groups, so each one checks inside database.write what the earlier ones left there. A step that
 * has already succeeded for the same device can be repeated and answers with an empty object
 * again. The two GET routes give readers the rosters and the present group state.
 */
import {
  DEFERRED_HISTORY_POLICY,
  type MembershipPolicyProof,
  READY_DEVICES_POLICY,
  verifyMembershipPolicy,
} from '@nadri/shared/e2ee/group-membership-policy';
import { isPlainRecord } from '@nadri/shared/values';
import type { FastifyInstance } from 'fastify';
import type { ChatDirectory, ChatRow } from '../chats/chat-directory';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, forbidden, HttpError } from '../core/http-error';
import { unlessKnown } from '../core/http-server';
import type { AnswerNames } from './answer-names';
import type { ChatAccess } from './chat-access';
import type { ChatStates } from './chat-state';
import { type Group, type Groups, policyOf } from './groups';
import { capabilitiesOf, requireCapability } from './requests';

const claimedElsewhere = () => conflict('Another trusted device is preparing this chat');
const groupExists = () => conflict('Group exists');

/** How a chat gets its group and becomes protected, and what its members need to know of it. */
export function registerEnrollmentRoutes(
  http: FastifyInstance,
  database: Database,
  chats: ChatDirectory,
  access: ChatAccess,
  groups: Groups,
  states: ChatStates,
  names: AnswerNames,
): void {
  const path = '/crypto/chats/:chatId';

  // A client learns here that its chat is lost, and then drops what it had prepared for it.
  http.get(`${path}/rosters`, async (request, reply) => {
    const { chat } = access.reader(request);
    const answer = () => groups.chatRosters(chat);
    return unlessKnown(request, reply, names.rosters(chat, answer), answer);
  });

  http.get(`${path}/state`, async (request, reply) => {
    const { chat } = access.reader(request);
    const group = groups.find(chat.id);
    // Clients would take an empty object for a state.
    if (!group) return reply.code(204).send();
    // The description depends on the caller's capabilities, so names.state gets them as well.
    const capabilities = capabilitiesOf(request);
    const answer = () => states.describe(chat, group, capabilities);
    reply.header('X-Nadri-Sequence', group.sequence);
    return unlessKnown(request, reply, names.state(chat, group, capabilities, answer), answer);
  });

  http.post(`${path}/enrollment/claim`, async (request) => {
    const { device, chat } = access.device(request);
    database.write(() => {
      const insiders = groups.insiders(chat.id);
      // Without a group this is undefined, and a first claim passes the next check.
      const isOutside = groups.find(chat.id) && !insiders.some(({ deviceId }) => deviceId === device.id);
      // Its founder may be gone before anybody else was inside: nobody could ever write in the chat.
      const isOpen = chat.cryptoMode === 'e2ee_enrolling' && insiders.length < 2;
      // Stands before the test for e2ee_required, so a device outside a finished chat's group gets
      // a conflict and not the empty success. While the chat is enrolling, an outside device may
      // go on if there is one insider, but not if there are two.
      if (isOutside && !isOpen) throw claimedElsewhere();
      if (chat.cryptoMode === 'e2ee_required') return;
      if (chat.cryptoMode !== 'e2ee_enrolling') throw conflict('This chat is not encrypted');
      if (!chats.mayStartEncryption(device.userId, chat)) throw forbidden('You may not prepare this chat');
      const claimant = groups.claimant(chat.id);
      // The claimant itself may claim again.
      if (claimant && claimant !== device.id) throw claimedElsewhere();
      // The old group has to go before this device can begin its own, since POST state refuses as
      // long as a group is found.
      if (isOutside) groups.abandon(chat.id);
      groups.claim(chat.id, device.id);
    });
    return {};
  });

  http.post(`${path}/state`, async (request) => {
    const { device, chat } = access.device(request);
    const groupId = new Fields(request.body).uuid('groupId');
    database.write(() => {
      const group = groups.find(chat.id);
      if (group) {
        // A repeated request from a member with the same groupId succeeds without beginning the
        // group again.
        if (group.groupId === groupId && groups.member(chat.id, device.id)) return;
        throw groupExists();
      }
      // This also refuses a device when nobody has claimed the chat, so a group can't begin before
      // its claim.
      if (groups.claimant(chat.id) !== device.id) throw claimedElsewhere();
      groups.begin(chat.id, groupId, device);
    });
    return {};
  });

  http.post(`${path}/membership-policy`, async (request) => {
    const { device, chat } = access.device(request);
    const proof = readProof(request.body);
    requireCapability(
      request,
      proof.policy === DEFERRED_HISTORY_POLICY ? 'deferred-history' : 'ready-devices',
    );
    // The proof must name the calling device, its user and its present key; a device can't hand in
    // the proof of another one.
    const isOwnWord =
      proof.userId === device.userId &&
      proof.deviceId === device.id &&
      proof.credentialPublicKey === device.publicKey;
    if (!isOwnWord) throw badRequest('Invalid membership policy');

    // Checked here and again in the write below, because other requests can run while the
    // verification is awaited.
    const group = requireUndecided(groups.find(chat.id), proof);
    if (!group) return {};
    try {
      const { groupId, generation, epoch, sequence } = group;
      // The position comes from the stored group, not from the epoch and sequence in the posted
      // proof.
      const state = { groupId, generation, epoch, sequence, membershipPolicyProof: proof };
      await verifyMembershipPolicy(chat.id, state, groups.chatRosters(chat));
    } catch {
      throw conflict('Invalid membership policy');
    }
    database.write(() => {
      const current = requireUndecided(groups.find(chat.id), proof);
      if (!current) return;
      if (!groups.member(chat.id, device.id)) throw conflict('Device is not a member');
      // Deferred history can only be chosen before the first event: once one is accepted, sequence
      // is at least 1 and the proof gets a conflict. The other policy may still be set later.
      const isUnused = current.epoch === 0 && current.sequence === 0;
      if (proof.policy === DEFERRED_HISTORY_POLICY && !isUnused) throw conflict('Group state changed');
      groups.setPolicy(chat.id, proof);
    });
    return {};
  });

  http.post(`${path}/enrollment/complete`, async (request) => {
    const { device, chat } = access.device(request);
    database.write(() => {
      if (chats.find(chat.id)?.cryptoMode === 'e2ee_required') return;
      const group = groups.find(chat.id);
      if (!group || !groups.member(chat.id, device.id)) throw conflict('Device is not a member');
      // The claim and the mode stay as they are while admission is pending, so the client can ask
      // again later.
      if (groups.needsRekey(chat.id) || !isEverybodyReached(chat, group)) {
        throw new HttpError(409, 'DirectEnrollmentPending: Recipient group admission pending', {
          code: 'RECIPIENT_ADMISSION_PENDING',
        });
      }
      groups.endClaim(chat.id);
      chats.setCryptoMode(chat.id, 'e2ee_required');
    });
    return {};
  });

  // Requires that each user in the group's roster versions has a member device or, under deferred
  // history, is one of the deferred users. A left-out user is excused only if at least two users
  // are reached: with A and B reached, a left-out C doesn't hold up the chat, but with A alone a
  // left-out B does. The handlers above may use this constant because they run only after
  // registration has finished.
  const isEverybodyReached = (chat: ChatRow, group: Group) => {
    const reached = new Set(groups.members(group.key).map(({ userId }) => userId));
    if (policyOf(group) === DEFERRED_HISTORY_POLICY) {
      for (const userId of states.deferredUsers(group.key)) reached.add(userId);
    }
    return Object.keys(groups.rosterVersions(group.key)).every(
      (userId) => reached.has(userId) || (reached.size > 1 && states.isLeftOut(chat, userId)),
    );
  };
}

/** Returns the group if it has no policy yet; null when it already has exactly this one. */
function requireUndecided(group: Group | undefined, proof: MembershipPolicyProof): Group | undefined {
  // Compared first, so a repeated proof isn't refused because of the policy it has set itself.
  // Without a group the left side is undefined, and the check below throws.
  if (group?.policyProof?.signature === proof.signature) return undefined;
  const isCurrent = group?.groupId === proof.groupId && group.generation === proof.generation;
  if (!group || !isCurrent || group.policyProof) throw conflict('Group state changed');
  return group;
}

/**
 * Reads only the shape of the proof; whether it holds for the group is decided by
 * verifyMembershipPolicy.
 */
function readProof(source: unknown): MembershipPolicyProof {
  const body = new Fields(source);
  const rosterVersions = body.value('rosterVersions');
  if (!isPlainRecord(rosterVersions)) throw badRequest('rosterVersions must be an object');
  return {
    policy: body.choice('policy', [READY_DEVICES_POLICY, DEFERRED_HISTORY_POLICY]),
    chatId: body.uuid('chatId'),
    groupId: body.uuid('groupId'),
    generation: body.integer('generation'),
    epoch: body.integer('epoch'),
    sequence: body.integer('sequence'),
    userId: body.uuid('userId'),
    deviceId: body.uuid('deviceId'),
    credentialPublicKey: body.text('credentialPublicKey'),
    rosterVersions: rosterVersions as Record<string, number>,
    signature: body.text('signature'),
  };
}
