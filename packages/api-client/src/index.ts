export { COMMUNITY_PERMISSIONS, type CommunityPermission } from '@nadri/shared/communities/permissions';
export type { LegalDocument } from '@nadri/shared/legal/legal-documents';
export { publicProfileUrl } from '@nadri/shared/links/public-profile';
export type { ApiClient, UnauthorizedHandler } from './api-client';
export type {
  Attachment,
  PartUploader,
  UploadAnswer,
  UploadFile,
  UploadOptions,
} from './attachment-upload';
export {
  type AuthClient,
  type AuthTokens,
  createAuthClient,
  type RefreshOptions,
  type RegistrationAnswer,
} from './auth-client';
export { type CallsClient, createCallsClient, type IceServer } from './calls-client';
export type * from './chat-records';
export { type ChatsClient, createChatsClient, type SendMessageOptions } from './chats-client';
export {
  type ChannelCreation,
  type CommunitiesClient,
  type CommunityLayout,
  createCommunitiesClient,
  type RoleFields,
} from './communities-client';
export type * from './community-records';
export { type CatalogEmoji, createEmojisClient, type EmojiCatalog, type EmojisClient } from './emojis-client';
export { ApiError, RequestTimeoutError } from './errors';
export { createMessagesClient, type MessagesClient } from './messages-client';
export type { Connection } from './request';
export type * from './user-records';
export { createUsersClient, type ProfileChanges, type UsersClient } from './users-client';
export {
  type BrowserSubscription,
  createWebPushClient,
  type WebPushClient,
  type WebPushPreferences,
  type WebPushSubscription,
} from './web-push-client';
