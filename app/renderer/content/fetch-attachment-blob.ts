/*
 * Turns the address of an attachment into a Blob. An encrypted address must have its envelope in
 * the registry before a request is made; its response is then read up to the announced size and
 * decrypted, while others are returned as they come. One entry point takes a fetch function, the
 * other builds one from the account's token.
 */
import { unlessSilent } from '@nadri/api-client/unless-silent';
import { decryptAttachment } from '@nadri/shared/e2ee/attachment-encryption';
import { attachmentRegistry, isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import { serviceFetch } from '../core/service-fetch';

/** Fetches from the service with the account's credentials. */
export type ServiceFetch = (url: string, init: RequestInit) => Promise<Response>;

/** Downloads an attachment; one of a protected chat is decrypted with its registered key. */
export async function readAttachmentBlob(
  url: string,
  fetchFromService: ServiceFetch,
  signal?: AbortSignal,
  silenceMs?: number,
): Promise<Blob> {
  const encrypted = isCryptoAttachmentUrl(url);
  const envelope = encrypted ? attachmentRegistry.get(url) : undefined;
  if (encrypted && !envelope) throw new Error('SECURITY_ATTACHMENT_KEY_UNAVAILABLE');

  const response = await unlessSilent(fetchFromService, silenceMs)(url, {
    credentials: 'include',
    cache: 'no-store',
    signal,
  });
  if (!response.ok) {
    // Nobody reads this body, so it is cancelled; if that fails, the status error below must still
    // be the one thrown.
    await response.body?.cancel().catch(() => {});
    throw new Error(`Attachment download ${response.status}`);
  }
  if (!envelope) return response.blob();

  const ciphertext = await readExpectedBody(response, envelope.ciphertextSize);
  // The signal may fire once the last piece is in, and decryption shouldn't begin then.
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
  // A missing header counts as 0, because Number(null) is 0.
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
      // Checked before the piece is kept: with a size of 10, pieces of 6 and 5 make 11, and the
      // second is not stored.
      if (total > size) throw new Error('SECURITY_ATTACHMENT_SIZE');
      pieces.push(value);
    }
  } finally {
    // Stops the rest of the download after an error; on a stream read to its end it does nothing.
    await reader.cancel().catch(() => {});
  }
}
