import type { ChatRow } from '../chats/chat-directory';
import type { Database, SqlValue } from '../core/database';
import type { Clock } from '../core/time';
import type { Group, Groups, Participants } from './groups';
import type { ResetAdmissions } from './reset-admissions';
import { sha256 } from './signatures';

const OF_USERS = 'userId IN (SELECT value FROM json_each(?))';

/**
 * Names the answers for which every member of a chat asks before and after each message: another answer has another name.
 * To make the whole answer for that would take ten times as long, so a name is made of all rows that the answer depends on.
 */
export class AnswerNames {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly groups: Groups,
    private readonly admissions: ResetAdmissions,
  ) {}

  /** Of what `Groups.chatRosters` returns. */
  rosters(chat: ChatRow): string {
    return nameOf(...this.#rosterRows(chat, this.groups.participants(chat.id)));
  }

  /** Of what `ChatStates.describe` returns, but for the sequence, which each message changes. */
  state(chat: ChatRow, { sequence, ...group }: Group, capabilities: ReadonlySet<string>): string {
    const participants = this.groups.participants(chat.id);
    const members = `SELECT json_group_array(
        json_array(deviceId, userId, publicKey, admissionSequence, leafExpiresAt)
      ) AS rows FROM groupMembers WHERE groupKey = ?`;
    const joinable = `SELECT json_group_array(id) AS rows FROM cryptoDevices WHERE ${OF_USERS} AND EXISTS (
        SELECT 1 FROM keyPackages WHERE deviceId = cryptoDevices.id AND expiresAt > ? AND usedAtSequence IS NULL
      )`;
    return nameOf(
      ...this.#rosterRows(chat, participants),
      JSON.stringify([group, sequence === 0, this.admissions.list(chat.id), [...capabilities].sort()]),
      this.#rows(members, chat.id),
      this.#rows(joinable, JSON.stringify(participants.readers), this.clock()),
    );
  }

  #rosterRows({ cryptoMode }: ChatRow, participants: Participants): string[] {
    const userIds = JSON.stringify([...participants.readers, ...participants.former]);
    const events = `SELECT group_concat(event) AS rows FROM rosterEvents WHERE ${OF_USERS}`;
    const devices = `SELECT json_group_array(json_array(id, status, publicKey, historyKey, historyKeySignature)) AS rows
      FROM cryptoDevices WHERE ${OF_USERS}`;
    const people = JSON.stringify([cryptoMode, participants]);
    return [people, this.#rows(events, userIds), this.#rows(devices, userIds)];
  }

  #rows(sql: string, ...values: SqlValue[]): string {
    return this.database.get<{ rows: string | null }>(sql, ...values)!.rows ?? '';
  }
}

/** No part has a line break in it. */
const nameOf = (...parts: string[]): string => `W/"${sha256(parts.join('\n'))}"`;
