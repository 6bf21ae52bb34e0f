import { createAuthClient } from '@nadri/api-client';
import { API_ORIGIN, APP_VERSION } from '@nadri/shared/configuration';
import { platformAdapter } from '#platform';
import { AccountServices } from './account-services';
import { ConnectionTelemetry } from './connection-telemetry';
import { RealtimeClient } from './realtime-client';

/**
 * The page's long-lived services, one of each for the life of the page. They are made in this order and send nothing
 * until they are asked. What acts for an account is in `AccountServices`.
 */
export { platformAdapter };

export const API_BASE_URL = API_ORIGIN;
export const REALTIME_URL = `${API_ORIGIN}/ws`;

export const connectionTelemetry = new ConnectionTelemetry(API_BASE_URL);
export const realtimeClient = new RealtimeClient(REALTIME_URL, connectionTelemetry);

const authHeaders = {
  'X-Nadri-Client-Version': APP_VERSION,
  'X-Nadri-Platform': platformAdapter.capabilities.kind,
  'X-Nadri-Legal-Consent': '1',
};

/** Signs in and refreshes. This client never gets the access token. */
export const authApi = createAuthClient(API_BASE_URL, authHeaders);

export function createAccountServices(
  userId: string | null,
  refresh: () => Promise<boolean>,
): AccountServices {
  return new AccountServices(userId, { baseUrl: API_BASE_URL, authHeaders, refresh });
}

/** Sends one part of a multipart upload through the platform; returns the part's ETag. */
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
