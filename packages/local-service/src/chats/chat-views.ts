/*
 * Turns chat rows into what one viewer gets to see: the chat list, a chat's details, its people
 * and its mute settings. A shared SELECT joins each chat with that viewer's state row and the
 * message behind its last entry, and `list` and `details` differ only in the condition they add to
 * it. Both hand their rows to `#present`, which puts the partner's name and picture in place of a
 * direct chat's own and asks `People` what the viewer may know. Nothing is written here, so
 * results are worked out afresh on each call.
 */
import { callHistoryLabel } from '@nadri/shared/calls/call-record';
import { messagePreviewText } from '@nadri/shared/chat/message-content';
import { avatarUrlOf, displayNameOf, type People, USER_COLUMNS, type UserRow } from '../accounts/people';
import type { AttachmentStore } from '../attachments/attachment-store';
import { findCall, presentCall } from '../calls/call-store';
import type { Database } from '../core/database';
import type { Realtime } from '../core/realtime';
import { type Clock, isoTime } from '../core/time';
import type { ChatDirectory, ChatRole, ChatRow } from './chat-directory';
import { type MessageStore, PREVIEW_SOURCE_LENGTH } from './message-store';

/**
 * The fields from `chatStates` come through a LEFT JOIN and are null as long as the viewer has no
 * state row for the chat.
 */
interface ListedChat extends ChatRow {
  lastActivityAt: number;
  /** Null where nothing has happened yet. */
  unread: number | null;
  pinnedAt: number | null;
  scrollPinnedAt: number | null;
  mutedUntil: number | null;
  muteIndefinitely: number | null;
  /**
   * Null in a chat that is not direct, and in a direct one where nobody but the viewer is a
   * member.
   */
  partnerId: string | null;
  lastEntryId: string | null;
  lastEntryKind: 'message' | 'call' | 'event' | null;
  lastEntryAt: number | null;
  /** The beginning of the last entry's text, when that is a message that still stands. */
  lastText: string | null;
}

/** `state` is one user's row of the chat; `partner` the other side of a direct one. */
const LISTED_CHATS = `
  SELECT chats.id, type, title, chats.avatarName, cryptoMode, chats.createdAt, lastActivityAt,
    unread, pinnedAt, scrollPinnedAt, mutedUntil, muteIndefinitely,
    CASE type WHEN 'direct' THEN (
      SELECT userId FROM chatMembers WHERE chatId = chats.id AND userId <> ?1
    ) END AS partnerId, lastEntryId, lastEntryKind, lastEntryAt,
    substr(last.text, 1, ${PREVIEW_SOURCE_LENGTH}) AS lastText
  FROM chats
  LEFT JOIN chatStates AS state ON state.chatId = chats.id AND state.userId = ?1
  LEFT JOIN messages AS last ON last.id = lastEntryId`;

/**
 * `ListedChat` has both fields too, so `#present` can pass its row as it is.
 */
export interface NotificationState {
  mutedUntil: number | null;
  muteIndefinitely: number | null;
}

/** Chats as one particular user sees them. */
export class ChatViews {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly people: People,
    private readonly realtime: Realtime,
    private readonly chats: ChatDirectory,
    private readonly messages: MessageStore,
    private readonly attachments: AttachmentStore,
  ) {}

  /** Newest activity first. */
  list(viewerId: string) {
    // The viewer's id is bound once as ?1 and serves the partner lookup, the state join and the
    // membership condition alike.
    const rows = this.database.all<ListedChat>(
      `${LISTED_CHATS} WHERE chats.id IN (SELECT chatId FROM chatMembers WHERE userId = ?1)
       ORDER BY lastActivityAt DESC`,
      viewerId,
    );
    return rows.map((row) => this.#present(viewerId, row));
  }

  details(viewerId: string, chatId: string) {
    // The chat is matched by id alone, so a viewer without a member row gets a result too; their
    // role then falls back to 'member'.
    const row = this.database.get<ListedChat>(`${LISTED_CHATS} WHERE chats.id = ?2`, viewerId, chatId);
    if (!row) throw new Error('The chat does not exist');
    const participants = this.participants(viewerId, chatId);
    const channel = this.chats.channels.describe(chatId);
    const currentUserRole = this.chats.roleOf(viewerId, chatId) ?? 'member';
    return {
      ...this.#present(viewerId, row),
      participants,
      currentUserRole,
      ownerId: participants.find(({ role }) => role === 'owner')?.userId ?? null,
      canInitiateEnrollment: this.chats.mayStartEncryption(viewerId, row),
      ...(channel ? { communityChannel: { communityId: channel.communityId, id: channel.channelId } } : {}),
    };
  }

  participants(viewerId: string, chatId: string) {
    const members = this.database.all<UserRow & { role: ChatRole }>(
      `SELECT ${USER_COLUMNS}, role FROM chatMembers JOIN users ON users.id = userId
       WHERE chatId = ? ORDER BY joinedAt, users.id`,
      chatId,
    );
    // A chat without member rows takes its people from `readers`, and all of them count as plain
    // members. `ownerId` in `details` is then null.
    const others = members.length
      ? members
      : this.chats.readers(chatId).map((id) => ({ ...this.people.require(id), role: 'member' as const }));
    return others.map((user) => ({
      userId: user.id,
      username: user.username,
      displayName: this.people.nameFor(viewerId, user),
      avatarUrl: avatarUrlOf(user),
      role: user.role,
    }));
  }

  /**
   * A timed mute ends at its very moment: with `mutedUntil` 5000 the chat is muted at 4999 and no
   * longer at 5000. Null counts as 0, which is past.
   */
  notificationSettings({ mutedUntil, muteIndefinitely }: NotificationState) {
    return {
      mutedUntil: isoTime(mutedUntil),
      muteIndefinitely: muteIndefinitely === 1,
      muted: muteIndefinitely === 1 || (mutedUntil ?? 0) > this.clock(),
    };
  }

  #present(viewerId: string, row: ListedChat) {
    // Without a partner, either because the chat is not direct or because the user is not found,
    // the chat's own title and picture are used.
    const partner = row.partnerId ? this.people.find(row.partnerId) : undefined;
    return {
      id: row.id,
      type: row.type,
      title: partner ? this.people.nameFor(viewerId, partner) : row.title,
      avatarUrl: partner ? avatarUrlOf(partner) : row.avatarName && `/group-avatars/${row.avatarName}`,
      searchAliases: partner ? this.#aliases(viewerId, partner) : [],
      ...(partner ? { directUserId: partner.id } : {}),
      directUserLastSeen: partner ? this.#lastSeen(viewerId, partner) : null,
      canAddToGroup: partner ? this.people.allows(partner, 'groupInvitePermission', viewerId) : false,
      cryptoMode: row.cryptoMode,
      lastMessagePreview: this.#preview(viewerId, row),
      lastMessageAt: isoTime(row.lastEntryAt),
      unreadCount: row.unread ?? 0,
      pinnedAt: isoTime(row.pinnedAt),
      scrollPinnedAt: isoTime(row.scrollPinnedAt),
      ...this.notificationSettings(row),
    };
  }

  #preview(viewerId: string, row: ListedChat): string | null {
    const { id, cryptoMode, lastEntryId, lastEntryKind, lastText } = row;
    // Only plain chats get a preview; in any other mode the result is null before a text is looked
    // at.
    if (cryptoMode !== 'legacy_plain' || !lastEntryId) return null;
    if (lastEntryKind === 'call') {
      const call = findCall(this.database, lastEntryId);
      return call ? callHistoryLabel(presentCall(call), viewerId) : null;
    }
    // The text that came with the row usually saves a second query. A call, an event or a blank
    // text such as "  " does not get past this line.
    if (lastText?.trim()) return messagePreviewText(lastText);
    // The last entry had no text to show, so the newest message of the chat speaks for it, by its
    // text or else by its attachments.
    const message = this.messages.findNewest(id);
    if (!message) return null;
    if (message.text.trim()) return messagePreviewText(message.text);
    return messagePreviewText(
      null,
      this.attachments.ofMessage(message.id).map((one) => this.attachments.present(one)),
    );
  }

  /**
   * The username is offered regardless of `nameVisibility`, the other names only where it allows.
   * Username "ann", display name "Ann Lee", first name "Ann" and no last name give ["ann", "Ann
   * Lee", "Ann"]: equal names merge by exact case, and empty ones drop out.
   */
  #aliases(viewerId: string, partner: UserRow): string[] {
    const names = this.people.allows(partner, 'nameVisibility', viewerId)
      ? [displayNameOf(partner), partner.firstName, partner.lastName]
      : [];
    return [...new Set([partner.username, ...names])].filter((name): name is string => Boolean(name));
  }

  #lastSeen(viewerId: string, partner: UserRow) {
    const isOnline = this.realtime.isUserConnected(partner.id);
    return this.people.lastSeenFor(viewerId, partner, isOnline, this.clock());
  }
}
