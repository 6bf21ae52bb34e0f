import { randomUUID } from 'node:crypto';
import { directPair, type People } from '../accounts/people';
import type { Database } from '../core/database';
import { badRequest, conflict, forbidden, notFound } from '../core/http-error';
import type { Realtime } from '../core/realtime';
import type { Clock } from '../core/time';

export type ChatType = 'direct' | 'group' | 'channel';
export type CryptoMode = 'legacy_plain' | 'e2ee_enrolling' | 'e2ee_required';
export type ChatRole = 'owner' | 'admin' | 'member';

export interface ChatRow {
  id: string;
  type: ChatType;
  title: string;
  avatarName: string | null;
  cryptoMode: CryptoMode;
  createdAt: number;
}

export const chatDirectorySchema = [
  `CREATE TABLE chats (
    id TEXT PRIMARY KEY, type TEXT NOT NULL, title TEXT NOT NULL DEFAULT '', avatarName TEXT,
    cryptoMode TEXT NOT NULL, createdAt INTEGER NOT NULL,
    directPair TEXT UNIQUE,
    lastTime INTEGER NOT NULL, lastActivityAt INTEGER NOT NULL,
    lastEntryId TEXT, lastEntryKind TEXT, lastEntryAt INTEGER
  ) WITHOUT ROWID;
  CREATE TABLE chatMembers (
    chatId TEXT NOT NULL REFERENCES chats (id) ON DELETE CASCADE, userId TEXT NOT NULL REFERENCES users (id),
    role TEXT NOT NULL, joinedAt INTEGER NOT NULL, PRIMARY KEY (chatId, userId)
  ) WITHOUT ROWID;
  CREATE INDEX chatsOfMember ON chatMembers (userId, chatId)`,
];

/** What a community says about the chat of one of its text channels. */
export interface ChannelRules {
  /** The holders of VIEW_CHANNEL. */
  readers(chatId: string): string[];
  can(userId: string, chatId: string, permission: string): boolean;
  describe(chatId: string): ChannelDescription | null;
  /** Those readers of the channel who hold the role. */
  roleHolders(chatId: string, roleId: string): string[];
  /** Whether the user may call a role or everybody, or point to another channel. */
  mayMention(userId: string, chatId: string, mention: ChannelMention): boolean;
  /** Everybody who shares a community with the user. */
  coMembers(userId: string): string[];
  /** Whether the user's notification settings let a mention through. */
  announcesMention(userId: string, chatId: string, type: string): boolean;
  /** Which messages the user wants notifications for; null in a chat that is not a channel. */
  notificationPolicy(userId: string, chatId: string): ChannelNotificationPolicy | null;
}

/** A mention of something that only communities have, or of everybody. */
export interface ChannelMention {
  type: 'role' | 'channel' | 'everyone' | 'here' | 'all';
  roleId?: string;
  channelId?: string;
}

export interface ChannelNotificationPolicy {
  enabled: boolean;
  mentionsOnly: boolean;
  suppressMassMentions: boolean;
  suppressRoleMentions: boolean;
  roleIds: string[];
}

export interface ChannelDescription {
  communityId: string;
  channelId: string;
  communityName: string;
  channelName: string;
}

const NO_CHANNELS: ChannelRules = {
  readers: () => [],
  can: () => false,
  describe: () => null,
  roleHolders: () => [],
  mayMention: () => false,
  coMembers: () => [],
  announcesMention: () => false,
  notificationPolicy: () => null,
};

/**
 * The chats, their participants and what each may do: every route and socket event checks rights here. For a user
 * without access a chat looks as if it did not exist.
 */
export class ChatDirectory {
  /** Set by the communities family; chats outside communities don't need it. */
  channels = NO_CHANNELS;

  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly people: People,
    private readonly realtime: Realtime,
  ) {}

  find(chatId: string): ChatRow | undefined {
    return this.database.get(
      'SELECT id, type, title, avatarName, cryptoMode, createdAt FROM chats WHERE id = ?',
      chatId,
    );
  }

  /** Returns the chat if the user may read it. */
  requireReader(userId: string, chatId: string): ChatRow {
    const chat = this.find(chatId);
    if (!chat || !this.#mayRead(userId, chat)) throw notFound('Chat not found');
    return chat;
  }

  mayRead(userId: string, chatId: string): boolean {
    const chat = this.find(chatId);
    return chat !== undefined && this.#mayRead(userId, chat);
  }

  /** Returns the chat if the user may write in it now. */
  requireWriter(userId: string, chatId: string): ChatRow {
    const chat = this.requireReader(userId, chatId);
    if (chat.type === 'channel') {
      this.requireChannelPermission(userId, chat, 'SEND_MESSAGES');
    } else if (chat.type === 'direct') {
      const partner = this.people.require(this.partnerOf(userId, chatId));
      if (!this.people.canMessage(userId, partner) || this.people.hasPendingRequest(userId, partner.id)) {
        throw forbidden('This user accepts messages from contacts only');
      }
    }
    return chat;
  }

  requireChannelPermission(userId: string, chat: ChatRow, permission: string): void {
    if (!this.channels.can(userId, chat.id, permission)) throw forbidden(`Missing permission: ${permission}`);
  }

  /** Who may prepare a chat for protected messages. */
  mayStartEncryption(userId: string, chat: Pick<ChatRow, 'id' | 'type'>): boolean {
    if (chat.type === 'direct') return true;
    if (chat.type === 'channel') return this.channels.can(userId, chat.id, 'MANAGE_CHANNELS');
    return this.roleOf(userId, chat.id) !== 'member';
  }

  roleOf(userId: string, chatId: string): ChatRole | null {
    const member = this.database.get<{ role: ChatRole }>(
      'SELECT role FROM chatMembers WHERE chatId = ? AND userId = ?',
      chatId,
      userId,
    );
    return member?.role ?? null;
  }

  /** Everyone who may read the chat; those of a group in the order in which they came. */
  readers(chatId: string): string[] {
    const members = this.database.all<{ userId: string }>(
      'SELECT userId FROM chatMembers WHERE chatId = ? ORDER BY joinedAt, userId',
      chatId,
    );
    return members.length > 0 ? members.map(({ userId }) => userId) : this.channels.readers(chatId);
  }

  /** Who may delete others' messages, and pin in a channel. */
  requireModerator(userId: string, chat: ChatRow): void {
    if (chat.type === 'channel') this.requireChannelPermission(userId, chat, 'MANAGE_MESSAGES');
    else if (chat.type === 'group') this.requireAdmin(userId, chat);
  }

  /** Owners and admins of a group; nobody manages a direct chat. */
  requireAdmin(userId: string, chat: ChatRow): ChatRole {
    if (chat.type !== 'group') throw badRequest('This chat is not a group');
    const role = this.roleOf(userId, chat.id);
    if (role !== 'owner' && role !== 'admin') throw forbidden('Only owners and admins may do this');
    return role;
  }

  /** The other side of a direct chat. */
  partnerOf(userId: string, chatId: string): string {
    const partner = this.readers(chatId).find((id) => id !== userId);
    if (!partner) throw notFound('User not found');
    return partner;
  }

  findDirect(userId: string, otherId: string): ChatRow | undefined {
    const pair = this.database.get<{ id: string }>(
      'SELECT id FROM chats WHERE directPair = ?',
      directPair(userId, otherId),
    );
    return pair && this.find(pair.id);
  }

  create(
    type: ChatType,
    cryptoMode: CryptoMode,
    members: readonly { userId: string; role: ChatRole }[],
    title = '',
  ): ChatRow {
    return this.database.write(() => {
      const id = randomUUID();
      const now = this.clock();
      const [first, second] = members;
      const pair = type === 'direct' && first && second ? directPair(first.userId, second.userId) : null;
      this.database.run(
        `INSERT INTO chats (id, type, title, cryptoMode, createdAt, directPair, lastTime, lastActivityAt)
         VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?5, ?5)`,
        id,
        type,
        title,
        cryptoMode,
        now,
        pair,
      );
      for (const { userId, role } of members) this.addMember(id, userId, role);
      this.announce(id, 'chat:updated', { chatId: id });
      return { id, type, title, avatarName: null, cryptoMode, createdAt: now };
    });
  }

  addMember(chatId: string, userId: string, role: ChatRole): void {
    this.database.run(
      'INSERT OR IGNORE INTO chatMembers (chatId, userId, role, joinedAt) VALUES (?, ?, ?, ?)',
      chatId,
      userId,
      role,
      this.clock(),
    );
  }

  setCryptoMode(chatId: string, mode: CryptoMode): void {
    this.database.write(() => {
      this.database.run('UPDATE chats SET cryptoMode = ? WHERE id = ?', mode, chatId);
      this.announce(chatId, 'chat:updated', { chatId });
    });
  }

  /** Notifies everyone in the chat on all their devices, whether or not the chat is open. */
  announce(chatId: string, event: string, payload: unknown, exceptUserId?: string): void {
    const readers = this.readers(chatId).filter((userId) => userId !== exceptUserId);
    this.realtime.toUsers(readers, event, payload);
  }

  #mayRead(userId: string, chat: ChatRow): boolean {
    return chat.type === 'channel'
      ? this.channels.can(userId, chat.id, 'VIEW_CHANNEL')
      : this.roleOf(userId, chat.id) !== null;
  }
}

/** Only plain chats hold plain messages. */
export function requirePlain(chat: ChatRow): void {
  if (chat.cryptoMode !== 'legacy_plain') throw conflict('This chat is encrypted');
}
