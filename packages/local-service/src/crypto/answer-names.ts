import { namedText, nameTag } from '@nadri/shared/e2ee/answer-name';
import type { ChatRow } from '../chats/chat-directory';
import type { Database, SqlValue } from '../core/database';
import type { Clock } from '../core/time';
import type { Group, Groups, Participants } from './groups';
import { USABLE } from './key-packages';
import type { ResetAdmissions } from './reset-admissions';
import { sha256 } from './signatures';

const OF_USERS = 'userId IN (SELECT value FROM json_each(?))';

const MOST_NAMES = 10_000;

/**
 * Names the answers for which every member of a chat asks before and after each message. A name is the answer's digest, but to
 * make a whole answer for it each time would take ten times as long: it is remembered with a digest of all rows that the answer
 * is read from.
 */
export class AnswerNames {
  readonly #names = new Map<string, string>();

  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly groups: Groups,
    private readonly admissions: ResetAdmissions,
  ) {}

  /** Of what `Groups.chatRosters` returns. */
  rosters(chat: ChatRow, answer: () => object): string {
    return this.#name(answer, this.#rosterRows(chat, this.groups.participants(chat.id)));
  }

  /** Of what `ChatStates.describe` returns. */
  state(chat: ChatRow, group: Group, capabilities: ReadonlySet<string>, answer: () => object): string {
    const { sequence, ...place } = group;
    const participants = this.groups.participants(chat.id);
    const members = `SELECT json_group_array(
        json_array(deviceId, userId, publicKey, admissionSequence, leafExpiresAt)
      ) AS rows FROM groupMembers WHERE groupKey = ?`;
    const joinable = `SELECT json_group_array(id) AS rows FROM cryptoDevices WHERE ${OF_USERS} AND EXISTS (
        SELECT 1 FROM keyPackages WHERE deviceId = cryptoDevices.id AND ${USABLE}
      )`;
    return this.#name(answer, [
      ...this.#rosterRows(chat, participants),
      JSON.stringify([place, sequence === 0, this.admissions.list(chat.id), [...capabilities].sort()]),
      this.#rows(members, chat.id),
      this.groups.waitingDevices(chat.id).join(),
      this.#rows(joinable, JSON.stringify(participants.readers), this.clock(), chat.id),
    ]);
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

  /** No row has a line break in it. */
  #name(answer: () => object, rows: readonly string[]): string {
    const key = sha256(rows.join('\n'));
    const known = this.#names.get(key);
    if (known) return known;
    if (this.#names.size === MOST_NAMES) this.#names.clear();
    const name = nameTag(sha256(namedText(answer())));
    this.#names.set(key, name);
    return name;
  }
}
