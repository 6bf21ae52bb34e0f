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
  type DisplayNameMode,
  type LegalDocument,
  type LegalDocumentStatus,
  type LegalStatus,
  type RefreshOptions,
  type RegistrationAnswer,
  type User,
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
export * from './community-records';
export { type CatalogEmoji, createEmojisClient, type EmojiCatalog, type EmojisClient } from './emojis-client';
export { ApiError, RequestTimeoutError } from './errors';
export { createMessagesClient, type MessagesClient } from './messages-client';
export type { Connection } from './request';
export {
  type ContactStatus,
  createUsersClient,
  type PrivacySettings,
  type ProfileChanges,
  type PublicProfile,
  type UsersClient,
  type Visibility,
} from './users-client';
export {
  type BrowserSubscription,
  createWebPushClient,
  type WebPushClient,
  type WebPushPreferences,
  type WebPushSubscription,
} from './web-push-client';
