/*
 * Turns chat operations into requests to the service. The methods build their path with `chatPath`
 * or `messagePath`, send it through the verbs inherited from `ApiClient`, and pass many answers
 * through the readers of the chat records, so that pages get checked values. Answers declared
 * `unknown`, and some typed ones such as drafts and sent messages, come back without a reader.
 * Files take another road: the client hands itself as the target to `sendForm` or
 * `uploadAttachment`. The class declares no state of its own.
 */
import type { SharedContentCategory } from '@nadri/shared/chat/message-content';
import { ApiClient } from './api-client';
import {
  type UploadAnswer,
  type UploadFile,
  type UploadOptions,
  uploadAttachment,
} from './attachment-upload';
import {
  type Chat,
  type ChatCryptoMode,
  type ChatDetails,
  type ChatRole,
  type ContentFormat,
  type ConversationRelationship,
  type ConversationRequest,
  changedEntry,
  chat,
  chatDetails,
  chatMode,
  conversationRequest,
  type DraftChange,
  type DraftState,
  type DraftVersion,
  type LinkPreview,
  type ListedRequest,
  linkPreview,
  listedRequest,
  type Mention,
  type MessageRecord,
  type MuteFields,
  reactions,
  relationship,
} from './chat-records';
import {
  anything,
  flag,
  id,
  listOf,
  optional,
  or,
  type Read,
  readAnswer,
  record,
  validTime,
} from './reading';
import { type Connection, fileForm, type HeaderMap, query, segment, sendForm } from './request';
import { parseResponse } from './response';

/**
 * Apart from `linkPreviewDisabled`, a falsy value or an empty list here counts as not given, see
 * `sendMessage`.
 */
export interface SendMessageOptions {
  draftVersion?: DraftVersion;
  contentFormat?: ContentFormat;
  linkPreviewDisabled?: boolean;
  /** The sender's own id of the message: a repeat with the same one is recognised. */
  clientMessageId?: string;
  replyToMessageId?: string;
  attachmentIds?: string[];
  mentions?: Mention[];
}

/**
 * Shared by the creation of groups and of plain direct chats, which both need only the new id.
 */
const created = record({ chatId: id });
/** The edit is done, whatever the service says of it. */
const edited = or(record({ editedAt: optional(validTime), mentions: anything }), {});
/**
 * Adding, removing and reading reactions all answer in this shape, so a page can treat the three
 * alike.
 */
const withReactions = record({ reactions });
type ReactionsAnswer = Read<typeof withReactions>;

export class ChatsClient extends ApiClient {
  createChat(
    title: string,
    participantIds: string[] | undefined,
    creationRequestId: string,
  ): Promise<{ chatId: string }> {
    // A new group is always requested in the enrolling mode. Missing participants go out as an
    // empty list, so the field is present in any case.
    const body = {
      title,
      participantIds: participantIds ?? [],
      creationRequestId,
      cryptoMode: 'e2ee_enrolling',
    };
    return readAnswer(created, this.post('/chats/group', body));
  }

  createDirectChat(participantUserId: string): Promise<{ chatId: string; cryptoMode?: ChatCryptoMode }> {
    // Unlike `created`, this also reads the mode, which may be absent. Callers have to cope with
    // an undefined `cryptoMode`.
    const enrolled = record({ chatId: id, cryptoMode: optional(chatMode) });
    return readAnswer(enrolled, this.post('/chats/direct/enroll', { participantUserId }));
  }

  createConversationRequest(recipientUserId: string, reason?: string): Promise<ConversationRequest> {
    return readAnswer(conversationRequest, this.post('/conversation-requests', { recipientUserId, reason }));
  }

  listConversationRequests(): Promise<{ requests: ListedRequest[] }> {
    // The entries carry only id, status and resolution time. Direction and the `can...` flags come
    // from `getConversationRelationshipState`.
    return readAnswer(record({ requests: listOf(listedRequest) }), this.get('/conversation-requests'));
  }

  getConversationRelationshipState(userId: string): Promise<ConversationRelationship> {
    // Takes the id of the other user, whereas accepting and rejecting take the id of a request.
    return readAnswer(relationship, this.get(`/conversation-requests/with/${segment(userId)}`));
  }

  acceptConversationRequest(requestId: string): Promise<ConversationRequest> {
    // Answers with the full request, including its `chatId` and flags, so no second request is
    // needed to learn them.
    return readAnswer(conversationRequest, this.post(`/conversation-requests/${segment(requestId)}/accept`));
  }

  rejectConversationRequest(requestId: string): Promise<ConversationRequest> {
    return readAnswer(conversationRequest, this.post(`/conversation-requests/${segment(requestId)}/reject`));
  }

  /** The first message of a plain direct chat. */
  startDirectChat(
    participantUserId: string,
    text: string,
    clientMessageId: string,
    contentFormat?: ContentFormat,
    linkPreviewDisabled?: boolean,
  ): Promise<{ chatId: string }> {
    // The text travels with the request for the chat itself, so there is no separate `sendMessage`
    // for the first message.
    const body = { participantUserId, text, clientMessageId, contentFormat, linkPreviewDisabled };
    return readAnswer(created, this.post('/chats/direct/messages', body));
  }

  async getChats(): Promise<{ chats: Chat[]; legacyHistoryPurged: boolean }> {
    const list = record({ chats: listOf(chat), legacyHistoryPurged: flag });
    return readAnswer(list, this.get('/chats'));
  }

  pinChat(chatId: string): Promise<Partial<Chat>> {
    // `changedEntry` yields only pin and mute fields, and falls back to an empty object. Merge the
    // result into the entry at hand; putting it in the entry's place would lose title, preview and
    // the rest.
    return readAnswer(changedEntry, this.post(`${chatPath(chatId)}/pin`));
  }

  unpinChat(chatId: string): Promise<Partial<Chat>> {
    return readAnswer(changedEntry, this.delete(`${chatPath(chatId)}/pin`));
  }

  enableChatScrollPin(chatId: string): Promise<Partial<Chat>> {
    // Separate from `pinChat`: the entry keeps the two states in `scrollPinnedAt` and `pinnedAt`.
    return readAnswer(changedEntry, this.post(`${chatPath(chatId)}/scroll-pin`));
  }

  disableChatScrollPin(chatId: string): Promise<Partial<Chat>> {
    return readAnswer(changedEntry, this.delete(`${chatPath(chatId)}/scroll-pin`));
  }

  updateChatNotificationSettings(
    chatId: string,
    settings: Omit<MuteFields, 'muted'>,
  ): Promise<Partial<Chat>> {
    // `muted` is left out of the type because it tells whether a mute is in force now, which is
    // read from the service and not set. The object is passed as it is, so the type alone keeps
    // other fields away.
    return readAnswer(changedEntry, this.patch(`${chatPath(chatId)}/notification-settings`, settings));
  }

  clearChatNotificationSettings(chatId: string): Promise<Partial<Chat>> {
    // Removes the settings as a whole instead of patching single fields. The answer brings the
    // mute fields to merge, as after an update.
    return readAnswer(changedEntry, this.delete(`${chatPath(chatId)}/notification-settings`));
  }

  deleteChat(chatId: string): Promise<unknown> {
    return this.delete(chatPath(chatId));
  }

  getLinkPreview(url: string): Promise<LinkPreview> {
    // The address has to be encoded whole, or its own query would mix with this one: `a?b=1&c=2`
    // becomes `a%3Fb%3D1%26c%3D2`.
    return readAnswer(linkPreview, this.get(`/chats/link-preview?url=${encodeURIComponent(url)}`));
  }

  getChat(chatId: string): Promise<{ chat: ChatDetails }> {
    // The details hold the fields of a list entry and add the participants, the user's own role
    // and the owner.
    return readAnswer(record({ chat: chatDetails }), this.get(chatPath(chatId)));
  }

  updateGroup(chatId: string, title: string): Promise<unknown> {
    return this.patch(chatPath(chatId), { title });
  }

  async uploadGroupAvatar(chatId: string, file: Blob): Promise<unknown> {
    // A form does not go through the inherited verbs, so its response has to be parsed here.
    return parseResponse(await sendForm(this, `${chatPath(chatId)}/avatar`, fileForm(file)));
  }

  removeGroupAvatar(chatId: string): Promise<unknown> {
    return this.delete(`${chatPath(chatId)}/avatar`);
  }

  leaveGroup(chatId: string): Promise<unknown> {
    return this.post(`${chatPath(chatId)}/leave`);
  }

  getDraft<Value = unknown>(chatId: string): Promise<DraftState<Value>> {
    // `Value` is only the caller's claim. Nothing checks the draft at run time, so whoever uses it
    // must be ready for another shape.
    return this.get(`${chatPath(chatId)}/draft`);
  }

  /** A draft that another device changed meanwhile is not accepted; the response then holds that state. */
  saveDraft<Value = unknown>(
    chatId: string,
    draft: DraftChange<Value>,
  ): Promise<{ accepted: boolean; state: DraftState<Value> }> {
    // Picks the three fields by name, so that whatever else the caller's object carries stays
    // here. A refused draft comes back as an ordinary answer, so callers must look at `accepted`
    // and not wait for an error.
    const { baseRevision, mutationId, value } = draft;
    return this.put(`${chatPath(chatId)}/draft`, { baseRevision, mutationId, value });
  }

  sendMessage(
    chatId: string,
    text: string | null | undefined,
    options: SendMessageOptions = {},
  ): Promise<{ messageId: string } & Partial<MessageRecord>> {
    // `??` turns only null into undefined, while `||` drops any falsy value. `linkPreviewDisabled`
    // is passed untouched, since an explicit false differs from no statement. `attachmentIds: []`
    // goes out like a missing list.
    return this.post(`${chatPath(chatId)}/messages`, {
      text: text ?? undefined,
      draftVersion: options.draftVersion || undefined,
      contentFormat: options.contentFormat || undefined,
      clientMessageId: options.clientMessageId || undefined,
      replyToMessageId: options.replyToMessageId || undefined,
      linkPreviewDisabled: options.linkPreviewDisabled,
      attachmentIds: nonEmpty(options.attachmentIds),
      mentions: nonEmpty(options.mentions),
    });
  }

  forwardMessage(
    chatId: string,
    messageId: string,
    targetChatId: string,
    clientMessageId: string,
  ): Promise<unknown> {
    // The path names the message to be forwarded and the chat it is in; the body names where it
    // goes.
    return this.post(`${messagePath(chatId, messageId)}/forward`, { targetChatId, clientMessageId });
  }

  editMessage(
    chatId: string,
    messageId: string,
    text: string,
    mentions?: Mention[],
    contentFormat?: ContentFormat,
    linkPreviewDisabled?: boolean,
  ): Promise<{ editedAt?: string; mentions?: unknown }> {
    // An empty list of mentions is sent the same way as none at all.
    const request = this.patch(messagePath(chatId, messageId), {
      text,
      mentions: nonEmpty(mentions),
      contentFormat,
      linkPreviewDisabled,
    });
    // Because `edited` falls back to an empty object, a successful edit may come back without
    // `editedAt` or `mentions`. Do not take their absence for a failure.
    return readAnswer(edited, request);
  }

  deleteMessage(chatId: string, messageId: string): Promise<unknown> {
    return this.delete(messagePath(chatId, messageId));
  }

  addReaction(chatId: string, messageId: string, emoji: string): Promise<ReactionsAnswer> {
    return readAnswer(withReactions, this.post(`${messagePath(chatId, messageId)}/reactions`, { emoji }));
  }

  getReactions(chatId: string, messageId: string): Promise<ReactionsAnswer> {
    return readAnswer(withReactions, this.get(`${messagePath(chatId, messageId)}/reactions`));
  }

  removeReaction(chatId: string, messageId: string, emoji: string): Promise<ReactionsAnswer> {
    // The emoji is passed beside the path and not as a part of it, so it needs no `segment`.
    return readAnswer(withReactions, this.delete(`${messagePath(chatId, messageId)}/reactions`, { emoji }));
  }

  getPinnedMessages(chatId: string): Promise<unknown> {
    return this.get(`${chatPath(chatId)}/pinned-messages`);
  }

  getSharedContent(
    chatId: string,
    category: SharedContentCategory,
    { cursor, limit }: { cursor?: string; limit?: number } = {},
  ): Promise<unknown> {
    // The first page needs no cursor; both cursor and limit may be left out by the caller.
    return this.get(`${chatPath(chatId)}/shared-content?${query({ category, cursor, limit })}`);
  }

  pinMessage(chatId: string, messageId: string): Promise<unknown> {
    return this.post(`${messagePath(chatId, messageId)}/pin`);
  }

  unpinMessage(chatId: string, messageId: string): Promise<unknown> {
    return this.delete(`${messagePath(chatId, messageId)}/pin`);
  }

  addParticipant(chatId: string, userId: string, role: ChatRole): Promise<unknown> {
    // Here the user's id travels in the body as `participantUserId`. Changing the role or removing
    // the participant puts it in the path.
    return this.post(`${chatPath(chatId)}/participants`, { participantUserId: userId, role });
  }

  updateParticipantRole(chatId: string, userId: string, role: ChatRole): Promise<unknown> {
    return this.patch(`${chatPath(chatId)}/participants/${segment(userId)}`, { role });
  }

  transferGroupOwnership(chatId: string, newOwnerUserId: string): Promise<unknown> {
    // `confirmed` is always true and nobody is asked here, so any question to the user has to come
    // before this call.
    return this.post(`${chatPath(chatId)}/transfer-ownership`, { newOwnerUserId, confirmed: true });
  }

  removeParticipant(chatId: string, userId: string): Promise<unknown> {
    return this.delete(`${chatPath(chatId)}/participants/${segment(userId)}`);
  }

  uploadAttachment(chatId: string, file: UploadFile, options?: UploadOptions): Promise<UploadAnswer> {
    // Calls the imported function, not this method again. Passing `this` ties the upload to the
    // client's connection, whose end also stops parts under way.
    return uploadAttachment(this, chatId, file, options);
  }

  deleteAttachment(attachmentId: string): Promise<unknown> {
    // Addressed by its own id alone, without the chat.
    return this.delete(`/attachments/${segment(attachmentId)}`);
  }

  markChatAsRead(
    chatId: string,
    messageId?: string,
  ): Promise<{ receipt: { userId: string; lastReadAt: string } }> {
    // Without a message id an empty object is sent, so that the request has a body in both cases.
    return this.patch(`${chatPath(chatId)}/read`, messageId ? { messageId } : {});
  }
}

/**
 * The methods above that address a chat by path get it here, so the id goes through `segment` in
 * one place. Add new paths by appending to this one.
 */
function chatPath(chatId: string): string {
  return `/chats/${segment(chatId)}`;
}

function messagePath(chatId: string, messageId: string): string {
  return `${chatPath(chatId)}/messages/${segment(messageId)}`;
}

/**
 * Lets callers pass an empty list freely: `[]` and undefined both give undefined, and a filled
 * list comes back as the same array.
 */
function nonEmpty<T>(list: T[] | undefined): T[] | undefined {
  return list?.length ? list : undefined;
}

export function createChatsClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): ChatsClient {
  return new ChatsClient(baseUrl, defaultHeaders, connection);
}
