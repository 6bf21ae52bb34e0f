import { randomUUID } from 'node:crypto';
import { isPlainRecord } from '@nadri/shared/values';
import type { FastifyRequest } from 'fastify';
import type { Database } from '../core/database';
import type { Realtime } from '../core/realtime';
import type { ChatRow } from './chat-directory';

export const draftsSchema = [
  `CREATE TABLE drafts (
    userId TEXT NOT NULL, chatId TEXT NOT NULL REFERENCES chats (id) ON DELETE CASCADE,
    revision INTEGER NOT NULL, mutationId TEXT NOT NULL, value TEXT, PRIMARY KEY (userId, chatId)
  ) WITHOUT ROWID`,
  'CREATE INDEX draftsOfChat ON drafts (chatId)',
];

export interface DraftState {
  chatId: string;
  revision: number;
  mutationId: string;
  value: Record<string, unknown> | null;
}

export interface DraftVersion {
  revision: number;
  mutationId: string;
}

export interface DraftChange {
  baseRevision: number;
  mutationId: string;
  value: Record<string, unknown> | null;
}

export interface DraftResult {
  accepted: boolean;
  state: DraftState;
}

/** Stores the encrypted draft of a protected chat; the encryption family does the checking. */
export type ProtectedDraftWriter = (
  request: FastifyRequest,
  chat: ChatRow,
  change: DraftChange,
) => DraftResult;

/** One draft for each user and chat, shared by all their devices; the later writer must know the earlier draft. */
export class Drafts {
  /** Set by the family that knows encrypted drafts. */
  protectedWriter: ProtectedDraftWriter | null = null;

  constructor(
    private readonly database: Database,
    private readonly realtime: Realtime,
  ) {}

  read(userId: string, chatId: string): DraftState {
    const row = this.database.get<{ revision: number; mutationId: string; value: string | null }>(
      'SELECT revision, mutationId, value FROM drafts WHERE userId = ? AND chatId = ?',
      userId,
      chatId,
    );
    if (!row) return { chatId, revision: 0, mutationId: '', value: null };
    return { chatId, ...row, value: row.value === null ? null : JSON.parse(row.value) };
  }

  /** `alongside` runs in the same transaction, only when the draft is really stored. */
  save(userId: string, chatId: string, change: DraftChange, alongside?: () => void): DraftResult {
    return this.database.write(() => {
      const state = this.read(userId, chatId);
      const isRepeat = state.revision > 0 && state.mutationId === change.mutationId;
      // Sending clears the draft here, so the client's own request to clear it has nothing left to do.
      const isClearedAlready = change.value === null && state.value === null;
      if (isRepeat || isClearedAlready) return { accepted: true, state };
      if (change.baseRevision !== state.revision) return { accepted: false, state };
      alongside?.();
      return { accepted: true, state: this.#store(userId, { ...state, ...change }) };
    });
  }

  /** After sending: clears the draft unless another device has changed it since. */
  clearSent(userId: string, chatId: string, sent: DraftVersion | undefined): void {
    if (!sent) return;
    const state = this.read(userId, chatId);
    if (state.revision !== sent.revision || state.mutationId !== sent.mutationId || !state.value) return;
    this.#store(userId, { ...state, mutationId: randomUUID(), value: null });
  }

  #store(userId: string, { chatId, revision, mutationId, value }: DraftState): DraftState {
    const state = { chatId, revision: revision + 1, mutationId, value };
    this.database.run(
      'INSERT OR REPLACE INTO drafts (userId, chatId, revision, mutationId, value) VALUES (?, ?, ?, ?, ?)',
      userId,
      chatId,
      state.revision,
      mutationId,
      value && JSON.stringify(value),
    );
    this.realtime.toUser(userId, 'draft:changed', { chatId });
    return state;
  }
}

const LONGEST_DRAFT = 100_000;

export function isPlainDraft(value: unknown): value is Record<string, unknown> {
  return (
    isPlainRecord(value) &&
    typeof value['text'] === 'string' &&
    value['text'].length <= LONGEST_DRAFT &&
    (value['contentFormat'] === 'plain' || value['contentFormat'] === 'markdown') &&
    Array.isArray(value['mentions']) &&
    Array.isArray(value['dismissedPreviewUrls'])
  );
}
