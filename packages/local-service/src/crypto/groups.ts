import type { MembershipPolicy, MembershipPolicyProof } from '@nadri/shared/e2ee/group-membership-policy';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import type { ChatDirectory, ChatRow, ChatType } from '../chats/chat-directory';
import type { Database } from '../core/database';
import { type Clock, MINUTE } from '../core/time';
import type { Device, Rosters } from './rosters';

/** How long one device has the exclusive right to prepare a chat, counted from its last activity there. */
const CLAIM_LEASE = 2 * MINUTE;

export const groupSchema = [
  `CREATE TABLE cryptoGroups (
    id TEXT PRIMARY KEY, chatId TEXT REFERENCES chats (id) ON DELETE CASCADE, groupId TEXT,
    generation INTEGER NOT NULL DEFAULT 0, epoch INTEGER NOT NULL DEFAULT 0, sequence INTEGER NOT NULL DEFAULT 0,
    policyProof TEXT, claimDeviceId TEXT, claimedUntil INTEGER NOT NULL DEFAULT 0
  ) WITHOUT ROWID;
  CREATE INDEX cryptoGroupsOfChat ON cryptoGroups (chatId);
  CREATE TABLE groupMembers (
    groupKey TEXT NOT NULL REFERENCES cryptoGroups (id) ON DELETE CASCADE, deviceId TEXT NOT NULL,
    userId TEXT NOT NULL, publicKey TEXT NOT NULL, admissionSequence INTEGER NOT NULL, leafExpiresAt INTEGER,
    PRIMARY KEY (groupKey, deviceId)
  ) WITHOUT ROWID;
  CREATE TABLE groupAccounts (
    groupKey TEXT NOT NULL REFERENCES cryptoGroups (id) ON DELETE CASCADE, userId TEXT NOT NULL,
    PRIMARY KEY (groupKey, userId)
  ) WITHOUT ROWID`,
];

export interface Group {
  /** The chat's id, or "self:" and the account's id for the group of its own devices. */
  key: string;
  chatId: string | null;
  groupId: string;
  generation: number;
  epoch: number;
  sequence: number;
  policyProof: MembershipPolicyProof | null;
}

export interface GroupMember {
  deviceId: string;
  userId: string;
  /** The credential that the device's leaf carries. */
  publicKey: string;
  admissionSequence: number;
  leafExpiresAt: number | null;
}

export interface Participants {
  readers: string[];
  /** Who may read the chat no more. */
  former: string[];
}

export type ChatRoster = DeviceRoster & { canRead: boolean };

const SELF = 'self:';
export const selfGroupKey = (userId: string) => SELF + userId;

/** Also for those without any device. Other chats are set up without them, and let them in once they have one. */
const waitsForAll = ({ type, cryptoMode }: Pick<ChatRow, 'type' | 'cryptoMode'>) =>
  type === 'direct' && cryptoMode !== 'e2ee_required';

export const policyOf = ({ policyProof }: Group): MembershipPolicy | undefined => policyProof?.policy;

/** The current group of each chat and of each account's own devices, and its members. */
export class Groups {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly chats: ChatDirectory,
    private readonly rosters: Rosters,
  ) {}

  find(key: string): Group | undefined {
    const row = this.database.get<Omit<Group, 'policyProof'> & { policyProof: string | null }>(
      `SELECT id AS key, chatId, groupId, generation, epoch, sequence, policyProof FROM cryptoGroups
       WHERE id = ? AND groupId IS NOT NULL`,
      key,
    );
    return row && { ...row, policyProof: row.policyProof === null ? null : JSON.parse(row.policyProof) };
  }

  /** Of all chats that the user may read. */
  ofReader(userId: string): Group[] {
    return this.database
      .all<{ id: string; type: ChatType }>(
        `SELECT chats.id, type FROM cryptoGroups JOIN chats ON chats.id = chatId WHERE groupId IS NOT NULL
         AND (type = 'channel' OR chatId IN (SELECT chatId FROM chatMembers WHERE userId = ?))`,
        userId,
      )
      .filter(({ id, type }) => type !== 'channel' || this.chats.mayRead(userId, id))
      .map(({ id }) => this.find(id)!);
  }

  members(key: string): GroupMember[] {
    return this.database.all(
      `SELECT deviceId, userId, publicKey, admissionSequence, leafExpiresAt FROM groupMembers
       WHERE groupKey = ? ORDER BY admissionSequence, deviceId`,
      key,
    );
  }

  member(key: string, deviceId: string): GroupMember | undefined {
    return this.members(key).find((member) => member.deviceId === deviceId);
  }

  /** The accounts whose devices belong in the group. */
  readers(key: string): string[] {
    return key.startsWith(SELF) ? [key.slice(SELF.length)] : this.chats.readers(key);
  }

  /** A user who has left and whose devices were once in the group. */
  isFormerParticipant(userId: string, chatId: string): boolean {
    return (
      this.database.get('SELECT 1 FROM groupAccounts WHERE groupKey = ? AND userId = ?', chatId, userId) !==
      undefined
    );
  }

  /**
   * All users whose devices matter in the chat. Former participants stay in the list permanently: without them nobody
   * could remove their devices or read what they wrote.
   */
  participants(chatId: string): Participants {
    const readers = this.chats.readers(chatId);
    const present = new Set(readers);
    const accounts = this.database.all<{ userId: string }>(
      'SELECT userId FROM groupAccounts WHERE groupKey = ?',
      chatId,
    );
    return { readers, former: accounts.map(({ userId }) => userId).filter((userId) => !present.has(userId)) };
  }

  chatRosters(chat: ChatRow): ChatRoster[] {
    const { readers, former } = this.participants(chat.id);
    const rosters = [
      ...readers.map((userId) => ({ ...this.rosters.read(userId), canRead: true })),
      ...former.map((userId) => ({ ...this.rosters.read(userId), canRead: false })),
    ];
    return waitsForAll(chat) ? rosters : rosters.filter(({ version }) => version > 0);
  }

  /** Of the accounts whose devices belong in the group, without those for which it doesn't wait. */
  rosterVersions(key: string): Record<string, number> {
    const chat = key.startsWith(SELF) ? undefined : this.chats.find(key);
    const versions = this.readers(key).map((userId) => [userId, this.rosters.version(userId)] as const);
    const isComplete = chat && waitsForAll(chat);
    return Object.fromEntries(versions.filter(([, version]) => isComplete || version > 0));
  }

  /** Members who no longer belong in the group. */
  membersToRemove(key: string): GroupMember[] {
    const readers = new Set(this.readers(key));
    return this.members(key).filter(
      ({ deviceId, userId }) => !readers.has(userId) || this.rosters.device(deviceId)?.status !== 'active',
    );
  }

  needsRekey(key: string): boolean {
    return this.membersToRemove(key).length > 0;
  }

  /** Unlike whoever has left, such a member can let others in. */
  hasActiveReader(key: string): boolean {
    const readers = new Set(this.readers(key));
    return this.insiders(key).some(({ userId }) => readers.has(userId));
  }

  /** The active members with keys of the group: whoever asks to be let in again has none, and can let nobody in. */
  insiders(key: string): GroupMember[] {
    const waiting = new Set(this.waitingDevices(key));
    return this.members(key).filter(
      ({ deviceId }) => !waiting.has(deviceId) && this.rosters.device(deviceId)?.status === 'active',
    );
  }

  /** Members that ask to be let in again. */
  waitingDevices(key: string): string[] {
    const requests = this.database.all<{ deviceId: string }>(
      'SELECT recipientDeviceId AS deviceId FROM refreshRequests WHERE groupKey = ? ORDER BY deviceId',
      key,
    );
    return requests.map(({ deviceId }) => deviceId);
  }

  /** A new group of one device. Event numbers continue across groups. */
  begin(key: string, groupId: string, creator: Device): void {
    this.database.write(() => {
      this.open(key);
      this.database.run('DELETE FROM groupMembers WHERE groupKey = ?', key);
      this.database.run(
        `UPDATE cryptoGroups SET groupId = ?, generation = generation + 1, epoch = 0, policyProof = NULL
         WHERE id = ?`,
        groupId,
        key,
      );
      const { sequence } = this.find(key)!;
      this.putMember(key, {
        deviceId: creator.id,
        userId: creator.userId,
        publicKey: creator.publicKey,
        admissionSequence: sequence,
        leafExpiresAt: null,
      });
    });
  }

  /** Removes a group that never became a conversation; the next one gets a higher generation. */
  abandon(key: string): void {
    this.database.write(() => {
      for (const table of ['groupMembers', 'welcomes', 'refreshRequests', 'deferredCopies', 'groupEvents']) {
        this.database.run(`DELETE FROM ${table} WHERE groupKey = ?`, key);
      }
      this.database.run(
        `UPDATE keyPackages SET claimedBy = NULL, claimedFor = NULL
         WHERE claimedFor = ? AND usedAtSequence IS NULL`,
        key,
      );
      this.database.run(
        `UPDATE cryptoGroups SET groupId = NULL, epoch = 0, sequence = 0, policyProof = NULL WHERE id = ?`,
        key,
      );
    });
  }

  /** When nobody is left in the own devices' group to add the others, they create a new one. */
  endIfLost(ownGroup: string): void {
    if (!this.insiders(ownGroup).length) this.remove(ownGroup);
  }

  remove(key: string): void {
    this.database.run('DELETE FROM cryptoGroups WHERE id = ?', key);
  }

  advance(key: string, sequence: number, epoch: number): void {
    this.database.run('UPDATE cryptoGroups SET sequence = ?, epoch = ? WHERE id = ?', sequence, epoch, key);
  }

  putMember(key: string, member: GroupMember): void {
    const { deviceId, userId, publicKey, admissionSequence, leafExpiresAt } = member;
    this.database.run(
      `INSERT OR REPLACE INTO groupMembers
         (groupKey, deviceId, userId, publicKey, admissionSequence, leafExpiresAt)
       VALUES (?, ?, ?, ?, ?, ?)`,
      key,
      deviceId,
      userId,
      publicKey,
      admissionSequence,
      leafExpiresAt,
    );
    this.database.run('INSERT OR IGNORE INTO groupAccounts (groupKey, userId) VALUES (?, ?)', key, userId);
  }

  removeMember(key: string, deviceId: string): void {
    this.database.run('DELETE FROM groupMembers WHERE groupKey = ? AND deviceId = ?', key, deviceId);
  }

  setPolicy(key: string, proof: MembershipPolicyProof): void {
    this.database.run('UPDATE cryptoGroups SET policyProof = ? WHERE id = ?', JSON.stringify(proof), key);
  }

  /** The device that is preparing the chat. */
  claimant(chatId: string): string | null {
    const row = this.database.get<{ claimDeviceId: string | null }>(
      'SELECT claimDeviceId FROM cryptoGroups WHERE id = ? AND claimedUntil > ?',
      chatId,
      this.clock(),
    );
    return row?.claimDeviceId ?? null;
  }

  claim(chatId: string, deviceId: string): void {
    this.open(chatId);
    this.database.run(
      'UPDATE cryptoGroups SET claimDeviceId = ?, claimedUntil = ? WHERE id = ?',
      deviceId,
      this.clock() + CLAIM_LEASE,
      chatId,
    );
  }

  /** Every action of the preparing device in the chat extends its exclusive right. */
  renewClaim(chatId: string, deviceId: string): void {
    const now = this.clock();
    this.database.run(
      'UPDATE cryptoGroups SET claimedUntil = ?1 WHERE id = ?2 AND claimDeviceId = ?3 AND claimedUntil BETWEEN ?4 AND ?5',
      now + CLAIM_LEASE,
      chatId,
      deviceId,
      now,
      now + CLAIM_LEASE / 2,
    );
  }

  endClaim(chatId: string): void {
    this.database.run('UPDATE cryptoGroups SET claimDeviceId = NULL, claimedUntil = 0 WHERE id = ?', chatId);
  }

  /** Other tables refer to this row, so it must exist even before there is a group. */
  open(key: string): void {
    this.database.run(
      'INSERT OR IGNORE INTO cryptoGroups (id, chatId) VALUES (?, ?)',
      key,
      key.startsWith(SELF) ? null : key,
    );
  }
}
