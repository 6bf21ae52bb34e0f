/*
 * Serves the reading side of a chat: message pages, calls, search, shared links and files, and
 * read marks. Each handler first resolves the caller and a chat they may read, then collects rows
 * from newest to oldest and turns them into views for that caller. For chats that are not plain,
 * the message, search and shared content routes answer with an empty page, while calls and read
 * marks still work.
 */
import {
  extractLinks,
  SHARED_CONTENT_CATEGORIES,
  type SharedContentCategory,
  searchFragment,
} from '@nadri/shared/chat/message-content';
import type { FastifyRequest } from 'fastify';
import { findCall } from '../calls/call-store';
import { foldCase } from '../core/database';
import { Fields } from '../core/fields';
import { notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { isoTime } from '../core/time';
import type { Service } from '../service';
import type { MessageRow, MessageStore } from './message-store';
import type { MessageViews } from './message-views';

/** Later than every message. */
const END_OF_TIME = Number.MAX_SAFE_INTEGER;
/**
 * Rows read per round while shared content is collected. A shorter batch tells the loop that no
 * older rows remain.
 */
const SHARED_CONTENT_BATCH = 200;

/**
 * A row of the timeline, which holds messages and calls in one order. It has just the id and kind;
 * the content is looked up when the page is presented.
 */
interface EntryRow {
  entryId: string;
  kind: 'message' | 'call';
  createdAt: number;
}

/**
 * Reading messages. Every page ends with the time of its oldest row, and the next page continues with strictly older
 * rows. Times are unique in a chat, so nothing is skipped or repeated, even while messages are added.
 */
export function registerHistoryRoutes(service: Service, messages: MessageStore, views: MessageViews): void {
  const { http, database, chats } = service;
  const EMPTY_PAGE = { nextCursor: null, hasMore: false };

  // Throws when the caller may not read the chat, so handlers call it before touching any rows.
  const reading = (request: FastifyRequest) => {
    const { userId } = callerOf(request);
    const chat = chats.requireReader(userId, pathPart(request, 'chatId'));
    return { userId, chat, isPlain: chat.cryptoMode === 'legacy_plain', query: new Fields(request.query) };
  };

  // `kinds` goes into the SQL text as it is, so it must remain a fixed list of quoted literals and
  // never come from a request. `before` is exclusive.
  const older = (chatId: string, kinds: string, before: number, limit: number) =>
    database.all<EntryRow>(
      `SELECT entryId, kind, createdAt FROM timeline
       WHERE chatId = ? AND createdAt < ? AND kind IN (${kinds}) ORDER BY createdAt DESC LIMIT ?`,
      chatId,
      before,
      limit,
    );
  // Entries whose message or call can't be found are left out of the page, yet the cursor is taken
  // from the entries. A page can therefore be shorter than its limit and still lead on correctly.
  const presentPage = (viewerId: string, entries: EntryRow[], hasMore: boolean) => ({
    messages: entries.flatMap<object>(({ entryId, kind }) => {
      if (kind === 'call') {
        const call = findCall(database, entryId);
        return call ? [views.presentCall(viewerId, call)] : [];
      }
      const message = messages.find(entryId);
      return message ? [views.present(viewerId, message)] : [];
    }),
    nextCursor: isoTime(entries.at(-1)?.createdAt ?? null),
    hasMore,
  });

  http.get('/chats/:chatId/messages', async (request) => {
    const { userId, chat, isPlain, query } = reading(request);
    if (!isPlain) return { messages: [], ...EMPTY_PAGE };
    const limit = query.pageSize(50, 100);
    const kinds = `'message', 'call'`;
    // With `around`, this value is replaced below by the time of the entry asked for.
    let before = query.optionalTime('before') ?? END_OF_TIME;
    let newer: EntryRow[] = [];
    const around = query.optionalText('around');
    if (around) {
      const middle = database.get<{ createdAt: number }>(
        'SELECT createdAt FROM timeline WHERE chatId = ? AND entryId = ?',
        chat.id,
        around,
      );
      // The lookup is bound to this chat, so the id of an entry in another chat is also reported
      // as not found.
      if (!middle) throw notFound('Message not found');
      // Read in ascending order to get the entries closest to the middle, not the latest of the
      // chat, then reversed to match the newest-first page.
      newer = database
        .all<EntryRow>(
          `SELECT entryId, kind, createdAt FROM timeline
           WHERE chatId = ? AND createdAt > ? AND kind IN (${kinds}) ORDER BY createdAt LIMIT ?`,
          chat.id,
          middle.createdAt,
          Math.floor(limit / 2),
        )
        .reverse();
      // The bound is exclusive, so one more lets the middle entry itself come first among the
      // older ones.
      before = middle.createdAt + 1;
    }
    // Places that newer entries don't fill go to older ones. With a limit of 50, at most 25 are
    // newer; if just 3 exist, 47 places remain for the middle entry and what precedes it.
    const size = limit - newer.length;
    // One row more than needed is requested; its presence shows that another page exists, and it
    // is cut off before presenting.
    const found = older(chat.id, kinds, before, size + 1);
    return presentPage(userId, [...newer, ...found.slice(0, size)], found.length > size);
  });

  http.get('/chats/:chatId/calls', async (request) => {
    const { userId, chat, query } = reading(request);
    const limit = query.pageSize(100, 100);
    const found = older(chat.id, `'call'`, query.optionalTime('cursor') ?? END_OF_TIME, limit + 1);
    return presentPage(userId, found.slice(0, limit), found.length > limit);
  });

  http.get('/chats/:chatId/messages/search', async (request) => {
    const { userId, chat, isPlain, query } = reading(request);
    // Folded in the same way as the SQL folds text and file names, so both sides compare alike. A
    // query of mere spaces becomes empty and gets an empty page.
    const needle = foldCase(query.text('q', { max: 500 }).trim());
    if (!isPlain || !needle) return { results: [], ...EMPTY_PAGE };
    const limit = query.pageSize(50, 100);
    // A message matches by its text or by the name of an attachment. The subquery yields the first
    // matching name in attachment order, or null, and the outer condition reuses that result.
    const found = database.all<MessageRow & { fileName: string | null }>(
      `SELECT messages.*, (
         SELECT originalName FROM attachments
         WHERE messageId = messages.id AND instr(fold(originalName), ?2) > 0 ORDER BY position LIMIT 1
       ) AS fileName
       FROM messages WHERE chatId = ?1 AND isDeleted = 0 AND createdAt < ?3
       AND (instr(fold(text), ?2) > 0 OR fileName IS NOT NULL) ORDER BY createdAt DESC LIMIT ?4`,
      chat.id,
      needle,
      query.optionalTime('cursor') ?? END_OF_TIME,
      limit + 1,
    );
    const shown = found.slice(0, limit);
    return {
      results: shown.map((message) => {
        // Text takes precedence when both match; the fragment is cut from the file name only if
        // the text doesn't contain the needle.
        const isInText = foldCase(message.text ?? '').includes(needle);
        return {
          messageId: message.id,
          fragment: searchFragment((isInText ? message.text : message.fileName) ?? '', needle),
          author: { id: message.senderId, displayName: views.nameOf(userId, message.senderId) },
          createdAt: isoTime(message.createdAt),
        };
      }),
      nextCursor: isoTime(shown.at(-1)?.createdAt ?? null),
      hasMore: found.length > limit,
    };
  });

  http.get('/chats/:chatId/shared-content', async (request) => {
    const { userId, chat, isPlain, query } = reading(request);
    const category = query.choice('category', SHARED_CONTENT_CATEGORIES);
    if (!isPlain) return { items: [], ...EMPTY_PAGE };
    const limit = query.pageSize(30, 100);
    const items: object[] = [];
    // Follows the last message whose items were taken, and serves both as the next batch's bound
    // and as the cursor.
    let before = query.optionalTime('cursor') ?? END_OF_TIME;
    // A message is never divided between pages: its time is the cursor.
    for (;;) {
      const batch = sharingMessages(chat.id, category, before);
      for (const message of batch) {
        // Checked before a message is added, so a page may exceed the limit. With a limit of 30
        // and 29 items, a message with three links makes 32, and the next message ends the page.
        if (items.length >= limit) return { items, nextCursor: isoTime(before), hasMore: true };
        items.push(...sharedItems(userId, message, category));
        before = message.createdAt;
      }
      if (batch.length < SHARED_CONTENT_BATCH) return { items, ...EMPTY_PAGE };
    }
  });

  // For links this is a coarse filter: text containing 'http' may still yield no link, and such a
  // message adds no items. Defining it after the handlers works because they run once registration
  // is over.
  const sharingMessages = (chatId: string, category: SharedContentCategory, before: number) =>
    database.all<MessageRow>(
      `SELECT * FROM messages WHERE chatId = ? AND isDeleted = 0 AND createdAt < ? AND ${
        category === 'links'
          ? `instr(fold(text), 'http') > 0`
          : 'EXISTS (SELECT 1 FROM attachments WHERE messageId = messages.id)'
      } ORDER BY createdAt DESC LIMIT ${SHARED_CONTENT_BATCH}`,
      chatId,
      before,
    );
  // One message can hold several links, so the index within the message makes each id distinct.
  const sharedItems = (viewerId: string, message: MessageRow, category: SharedContentCategory) =>
    category === 'links'
      ? extractLinks(message.text ?? '').map((link, index) => ({
          id: `${message.id}:${index}`,
          ...link,
          ...views.sharedOrigin(viewerId, message),
        }))
      : views.sharedFiles(viewerId, message, category);

  // Both routes below end here. The id may be absent in the first one, which takes it from the
  // body, and is part of the path in the second.
  const markRead = (request: FastifyRequest, entryId: string | undefined) => {
    const { userId, chat } = reading(request);
    const lastReadAt = isoTime(service.timeline.markRead(chat.id, userId, entryId));
    return { receipt: { userId, lastReadAt } };
  };
  http.patch('/chats/:chatId/read', async (request) =>
    markRead(request, new Fields(request.body).optionalText('messageId')),
  );
  http.patch('/chats/:chatId/messages/:messageId/read', async (request) =>
    markRead(request, pathPart(request, 'messageId')),
  );
}
