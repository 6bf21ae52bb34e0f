/*
 * Keeps encrypted copies of earlier messages for devices that joined a group later, and serves
 * them in pages until the device confirms them. `keep` stores a copy per recipient, generation and
 * sequence. `page` joins the waiting copies with their events from the log, and `acknowledge`
 * deletes what the device has stored. Reading removes nothing, so a device that loses an answer
 * can ask again from the same sequence.
 */
import type { DeferredContext, DeferredEnvelope } from '@nadri/shared/e2ee/deferred-history';
import type { FastifyInstance } from 'fastify';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import type { ChatAccess } from './chat-access';
import { type EventLog, presentEvent } from './event-log';
import type { Groups } from './groups';
import { readSequence } from './requests';
import type { Device } from './rosters';

/**
 * The key allows one copy per recipient and event within a generation. Copies vanish together with
 * their group through the cascade.
 */
export const deferredHistorySchema = [
  `CREATE TABLE deferredCopies (
    groupKey TEXT NOT NULL REFERENCES cryptoGroups (id) ON DELETE CASCADE, recipientDeviceId TEXT NOT NULL,
    generation INTEGER NOT NULL, sequence INTEGER NOT NULL, context TEXT NOT NULL, envelope TEXT NOT NULL,
    PRIMARY KEY (groupKey, recipientDeviceId, generation, sequence)
  ) WITHOUT ROWID`,
];

const PAGE_SIZE = 50;
/**
 * Limits a page by the summed lengths of envelopes and event bytes, here 4,194,304, in addition to
 * the row limit.
 */
const PAGE_CHARACTERS = 4 * 1024 * 1024;

/** Messages for devices that were not in the group when they were written. */
export class DeferredHistory {
  constructor(
    private readonly database: Database,
    private readonly groups: Groups,
    private readonly log: EventLog,
  ) {}

  /**
   * A plain insert: a second copy with the same chat, recipient, generation and sequence violates
   * the primary key and throws, as does a chat without a group if foreign keys are enforced.
   */
  keep(context: DeferredContext, envelope: DeferredEnvelope): void {
    this.database.run(
      `INSERT INTO deferredCopies (groupKey, recipientDeviceId, generation, sequence, context, envelope)
       VALUES (?, ?, ?, ?, ?, ?)`,
      context.chatId,
      envelope.recipientDeviceId,
      context.generation,
      context.sequence,
      JSON.stringify(context),
      JSON.stringify(envelope),
    );
  }

  /** A member reads everything after its admission from the group itself. */
  page(chatId: string, device: Device, afterSequence: number) {
    const group = this.groups.find(chatId);
    if (!group) return [];
    // A device that isn't a member yet has no upper bound. For a member admitted at sequence 40, a
    // request after 10 yields copies 11 to 39.
    const admission = this.groups.member(chatId, device.id)?.admissionSequence ?? Number.MAX_SAFE_INTEGER;
    const copies = this.database.all<{ sequence: number; context: string; envelope: string }>(
      `SELECT sequence, context, envelope FROM deferredCopies
       WHERE groupKey = ? AND recipientDeviceId = ? AND generation = ? AND sequence > ? AND sequence < ?
       ORDER BY sequence LIMIT ?`,
      chatId,
      device.id,
      group.generation,
      afterSequence,
      admission,
      PAGE_SIZE,
    );
    const items = [];
    let size = 0;
    for (const { sequence, context, envelope } of copies) {
      const event = this.log.at(chatId, sequence);
      // A copy whose event is no longer in the log is left out.
      if (!event) continue;
      size += envelope.length + event.bytes.length;
      // The first item is taken whatever its size, otherwise one oversized copy would block the
      // device for good. With items of 3 and 2 million characters, the second exceeds the limit
      // and waits for the next page.
      if (items.length > 0 && size > PAGE_CHARACTERS) break;
      items.push({
        context: JSON.parse(context) as DeferredContext,
        envelope: JSON.parse(envelope) as DeferredEnvelope,
        event: presentEvent(event),
      });
    }
    return items;
  }

  /** The device has stored everything up to this event. */
  acknowledge(chatId: string, device: Device, generation: number, sequence: number): void {
    // Includes the given sequence itself. The generation comes from the device, so a late
    // confirmation for an older generation leaves the copies of the current one alone.
    this.database.run(
      `DELETE FROM deferredCopies
       WHERE groupKey = ? AND recipientDeviceId = ? AND generation = ? AND sequence <= ?`,
      chatId,
      device.id,
      generation,
      sequence,
    );
  }
}

export function registerDeferredHistoryRoutes(
  http: FastifyInstance,
  access: ChatAccess,
  deferred: DeferredHistory,
): void {
  const path = '/crypto/chats/:chatId/deferred-history';

  http.get(path, async (request) => {
    const { device, chat } = access.device(request);
    return deferred.page(chat.id, device, readSequence(request));
  });

  http.post(`${path}/ack`, async (request) => {
    const { device, chat } = access.device(request);
    const body = new Fields(request.body);
    deferred.acknowledge(chat.id, device, body.integer('generation'), body.integer('sequence'));
    return {};
  });
}
