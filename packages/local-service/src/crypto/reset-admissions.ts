/*
 * Stores and checks signed statements by which a group member lets a participant back in after
 * that person's account reset. The POST route ties a statement to the calling device, the current
 * group and the latest reset before storing it; the GET route returns the stored ones and whether
 * the caller may give one. Both rely on isPending, which compares the user's roster events with
 * the devices in the group, so a user whose own reset awaits approval can't approve others.
 */
import { chatResetAdmissionText, type ResetAdmission } from '@nadri/shared/e2ee/device-trust-texts';
import type { FastifyInstance } from 'fastify';
import type { ChatDirectory, ChatRow } from '../chats/chat-directory';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict } from '../core/http-error';
import type { ChatAccess } from './chat-access';
import type { Groups } from './groups';
import type { Rosters } from './rosters';
import { isSignedWith, readKey, readSignature } from './signatures';

/**
 * The key allows one admission for a user's reset in a group, whoever signed it, and the rows
 * disappear together with their group.
 */
export const resetAdmissionSchema = [
  `CREATE TABLE resetAdmissions (
    groupKey TEXT NOT NULL REFERENCES cryptoGroups (id) ON DELETE CASCADE, groupId TEXT NOT NULL,
    targetUserId TEXT NOT NULL, resetEventHash TEXT NOT NULL, admission TEXT NOT NULL,
    PRIMARY KEY (groupKey, groupId, targetUserId, resetEventHash)
  ) WITHOUT ROWID`,
];

/** After an account reset a group admits the participant again only when a member approves. */
export class ResetAdmissions {
  constructor(
    private readonly database: Database,
    private readonly rosters: Rosters,
    private readonly groups: Groups,
  ) {}

  /** In a direct chat the partner simply accepts the changed code. */
  isScoped(chat: ChatRow): boolean {
    return chat.type !== 'direct';
  }

  list(chatId: string): ResetAdmission[] {
    // The group id is part of the search, so an admission given for an earlier group of the same
    // chat doesn't count for the present one.
    const groupId = this.groups.find(chatId)?.groupId ?? '';
    return this.database
      .all<{ admission: string }>(
        'SELECT admission FROM resetAdmissions WHERE groupKey = ? AND groupId = ?',
        chatId,
        groupId,
      )
      .map(({ admission }) => JSON.parse(admission));
  }

  /** Whether the user's reset still needs a member's approval. */
  isPending(chat: ChatRow, userId: string): boolean {
    if (!this.isScoped(chat)) return false;
    const reset = this.rosters.lastReset(userId);
    if (!reset) return false;
    // The hash must be that of the latest reset. After a second reset the earlier approval no
    // longer helps.
    const isAdmitted = this.list(chat.id).some(
      ({ targetUserId, resetEventHash }) => targetUserId === userId && resetEventHash === reset.eventHash,
    );
    if (isAdmitted) return false;
    // Without an approval, the user still counts as admitted when a device named in the roster at
    // or after the reset is in the group. With the reset at version 5, a device added by event 7
    // is enough; one that appears just in event 3 is not.
    const present = new Set(this.groups.members(chat.id).map(({ deviceId }) => deviceId));
    return !this.rosters
      .events(userId)
      .some(({ version, targetDeviceId }) => version >= reset.version && present.has(targetDeviceId));
  }

  /**
   * The columns serve the key and the search, while the JSON keeps the whole signed statement for
   * clients. A second admission for the same reset replaces the first.
   */
  store(admission: ResetAdmission): void {
    this.database.run(
      `INSERT OR REPLACE INTO resetAdmissions (groupKey, groupId, targetUserId, resetEventHash, admission)
       VALUES (?, ?, ?, ?, ?)`,
      admission.chatId,
      admission.groupId,
      admission.targetUserId,
      admission.resetEventHash,
      JSON.stringify(admission),
    );
  }
}

export function registerResetAdmissionRoutes(
  http: FastifyInstance,
  database: Database,
  chats: ChatDirectory,
  access: ChatAccess,
  rosters: Rosters,
  groups: Groups,
  admissions: ResetAdmissions,
): void {
  const path = '/crypto/chats/:chatId/reset-admissions';

  http.get(path, async (request) => {
    const { userId, chat } = access.reader(request);
    // Read access alone doesn't make someone a sponsor: the user needs a device in the group.
    const isMember = groups.members(chat.id).some((member) => member.userId === userId);
    return {
      scoped: admissions.isScoped(chat),
      canSponsor: isMember && !admissions.isPending(chat, userId),
      admissions: admissions.list(chat.id),
    };
  });

  http.post(path, async (request) => {
    const { device, chat } = access.device(request);
    const body = new Fields(request.body);
    const admission: ResetAdmission = {
      formatVersion: 1,
      chatId: body.uuid('chatId'),
      groupId: body.text('groupId'),
      targetUserId: body.uuid('targetUserId'),
      resetEventHash: body.text('resetEventHash'),
      sponsorUserId: body.uuid('sponsorUserId'),
      sponsorDeviceId: body.uuid('sponsorDeviceId'),
      sponsorPublicKey: readKey(body, 'sponsorPublicKey'),
      signature: readSignature(body, 'signature'),
    };
    // A valid signature shows just who signed. These comparisons make sure that the statement is
    // about this chat, names the calling device with its registered key, and doesn't approve the
    // sponsor's own account.
    const isOwnWord =
      body.value('formatVersion') === 1 &&
      admission.chatId === chat.id &&
      admission.sponsorUserId === device.userId &&
      admission.sponsorDeviceId === device.id &&
      admission.sponsorPublicKey === device.publicKey &&
      admission.targetUserId !== device.userId;
    const text = chatResetAdmissionText(admission);
    if (!isOwnWord || !isSignedWith(device.publicKey, admission.signature, text)) {
      throw badRequest('Invalid reset admission');
    }
    // Group and roster are checked in the same write that stores the admission, so neither can
    // change in between. A target without a reset fails here, too, as there is no hash to match.
    database.write(() => {
      const isCurrent =
        groups.find(chat.id)?.groupId === admission.groupId &&
        rosters.lastReset(admission.targetUserId)?.eventHash === admission.resetEventHash;
      const maySponsor = groups.member(chat.id, device.id) && !admissions.isPending(chat, device.userId);
      if (!isCurrent || !maySponsor) throw conflict('Group state changed');
      admissions.store(admission);
      chats.announce(chat.id, 'chat:updated', { chatId: chat.id });
    });
    return {};
  });
}
