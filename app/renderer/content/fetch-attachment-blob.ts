import { RequestTimeoutError } from '@nadri/api-client';
import { decryptAttachment } from '@nadri/shared/e2ee/attachment-encryption';
import { attachmentRegistry, isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import { serviceFetch } from '../core/service-fetch';

/** A connection can end unnoticed. */
const SILENCE_LIMIT_MS = 60_000;

/** Fetches from the service with the account's credentials. */
export type ServiceFetch = (url: string, init: RequestInit) => Promise<Response>;

/** However long a file takes, it fails only when nothing of it came for a minute. */
export const unlessSilent =
  (fetchFromService: ServiceFetch, limitMs = SILENCE_LIMIT_MS): ServiceFetch =>
  async (url, init) => {
    const silence = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const listen = () => {
      clearTimeout(timer);
      timer = setTimeout(() => silence.abort(new RequestTimeoutError()), limitMs);
    };
    const signal = init.signal ? AbortSignal.any([init.signal, silence.signal]) : silence.signal;
    listen();
    try {
      const { body, status, headers } = await fetchFromService(url, { ...init, signal });
      const watched = body?.pipeThrough(
        new TransformStream({
          transform(piece, controller) {
            listen();
            controller.enqueue(piece);
          },
          flush: () => clearTimeout(timer),
        }),
      );
      if (!watched) clearTimeout(timer);
      return new Response(watched ?? null, { status, headers });
    } catch (error) {
      clearTimeout(timer);
      throw error;
    }
  };

/** Downloads an attachment; one of a protected chat is decrypted with its registered key. */
export async function readAttachmentBlob(
  url: string,
  fetchFromService: ServiceFetch,
  signal?: AbortSignal,
  silenceLimitMs?: number,
): Promise<Blob> {
  const encrypted = isCryptoAttachmentUrl(url);
  const envelope = encrypted ? attachmentRegistry.get(url) : undefined;
  if (encrypted && !envelope) throw new Error('SECURITY_ATTACHMENT_KEY_UNAVAILABLE');

  const response = await unlessSilent(fetchFromService, silenceLimitMs)(url, {
    credentials: 'include',
    cache: 'no-store',
    signal,
  });
  if (!response.ok) {
    await response.body?.cancel().catch(() => {});
    throw new Error(`Attachment download ${response.status}`);
  }
  if (!envelope) return response.blob();

  const ciphertext = await readExpectedBody(response, envelope.ciphertextSize);
  if (signal?.aborted) throw new Error('Attachment download cancelled');
  return decryptAttachment(ciphertext, envelope);
}

export async function fetchAttachmentBlob(
  url: string,
  token: string | null | undefined,
  signal?: AbortSignal,
  serviceOrigin?: string,
): Promise<Blob> {
  if (isCryptoAttachmentUrl(url) && !token) throw new Error('SECURITY_ATTACHMENT_KEY_UNAVAILABLE');
  return readAttachmentBlob(
    url,
    (address, init) => serviceFetch(address, token, init, serviceOrigin),
    signal,
  );
}

/** Never holds more of the body than was announced. */
async function readExpectedBody(response: Response, size: number): Promise<Blob> {
  if (Number(response.headers.get('Content-Length')) !== size || !response.body) {
    await response.body?.cancel().catch(() => {});
    throw new Error('SECURITY_ATTACHMENT_SIZE');
  }
  const reader = response.body.getReader();
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let total = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return new Blob(pieces);
      total += value.byteLength;
      if (total > size) throw new Error('SECURITY_ATTACHMENT_SIZE');
      pieces.push(value);
    }
  } finally {
    await reader.cancel().catch(() => {});
  }
}
