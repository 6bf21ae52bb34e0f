import {
  createAuthClient,
  createCallsClient,
  createChatsClient,
  createCommunitiesClient,
  createEmojisClient,
  createMessagesClient,
  createUsersClient,
  createWebPushClient,
} from '@nadri/api-client';
import { API_ORIGIN, APP_VERSION } from '@nadri/shared/configuration';
import { platformAdapter } from '../platform/platform-adapter';
import { ConnectionTelemetry } from './connection-telemetry';
import { cryptoCapabilityHeaders } from './crypto-capabilities';
import { RealtimeClient } from './realtime-client';

/**
 * The page's long-lived services, one of each for the life of the page. They are made in this order, start without
 * a token, and send nothing until they are asked.
 */
export { platformAdapter };

export const API_BASE_URL = API_ORIGIN;
export const REALTIME_URL = `${API_ORIGIN}/ws`;

export const connectionTelemetry = new ConnectionTelemetry(API_BASE_URL);
export const realtimeClient = new RealtimeClient(REALTIME_URL, connectionTelemetry);

export const authApi = createAuthClient(API_BASE_URL, {
  'X-Nadri-Client-Version': APP_VERSION,
  'X-Nadri-Platform': platformAdapter.capabilities.kind,
  'X-Nadri-Legal-Consent': '1',
});
export const chatsApi = createChatsClient(API_BASE_URL, cryptoCapabilityHeaders);
/** The emoji catalogue is public: this client never gets the access token. */
export const emojiApi = createEmojisClient(API_BASE_URL);
export const messagesApi = createMessagesClient(API_BASE_URL);
export const usersApi = createUsersClient(API_BASE_URL);
export const callsApi = createCallsClient(API_BASE_URL);
export const communitiesApi = createCommunitiesClient(API_BASE_URL, cryptoCapabilityHeaders);
export const webPushApi = createWebPushClient(API_BASE_URL);

/** The clients that act for the signed-in account. */
export const accountClients = [
  authApi,
  chatsApi,
  messagesApi,
  usersApi,
  callsApi,
  communitiesApi,
  webPushApi,
];

export function authorizeClients(accessToken: string): void {
  for (const client of accountClients) client.setAuthorization(accessToken);
  connectionTelemetry.authorize(accessToken);
}

export function clearClientAuthorization(): void {
  for (const client of accountClients) client.setAuthorization(null);
  connectionTelemetry.authorize(null);
}

/** Sends one part of a multipart upload through the platform; answers the part's ETag. */
export async function uploadPartThroughPlatform(
  url: string,
  part: Blob,
  signal?: AbortSignal,
): Promise<string> {
  const requestId = crypto.randomUUID();
  const cancel = () => platformAdapter.cancelS3Part(requestId);
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    const body = new Uint8Array(await part.arrayBuffer());
    signal?.throwIfAborted();
    return await platformAdapter.uploadS3Part(requestId, url, body);
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
}
