/*
 * Uploads one part with XMLHttpRequest and wraps its events in a promise. Load, error and abort
 * all end through one function, which first detaches the caller's signal.
 */
import { ApiError } from './errors';

/** The little of the page's XMLHttpRequest used here: fetch reports no upload progress. */
interface UploadRequest {
  readonly status: number;
  readonly upload: { onprogress: ((event: { readonly loaded: number }) => void) | null };
  onload: (() => void) | null;
  onerror: (() => void) | null;
  onabort: (() => void) | null;
  open(method: string, url: string): void;
  send(body: Blob): void;
  abort(): void;
  getResponseHeader(name: string): string | null;
}

function createUploadRequest(): UploadRequest {
  const { XMLHttpRequest } = globalThis as { XMLHttpRequest?: new () => UploadRequest };
  // Thrown inside the promise's executor, so callers get a rejection.
  if (!XMLHttpRequest) throw new Error('S3 part upload needs a page');
  return new XMLHttpRequest();
}

function cancelled(): Error {
  return Object.assign(new Error('Upload cancelled'), { name: 'AbortError' });
}

/** Puts one part straight into object storage, which must never see the API's headers; returns its ETag. */
export function putPresignedPart(
  url: string,
  part: Blob,
  signal: AbortSignal | undefined,
  onProgress: (sentBytes: number) => void,
): Promise<string> {
  return new Promise<string>((resolve, reject) => {
    // A signal that is already aborted fires no further event, so a listener alone would miss it.
    if (signal?.aborted) {
      reject(cancelled());
      return;
    }
    const request = createUploadRequest();
    const abort = () => request.abort();
    // Detaching matters when one signal serves many parts: it would otherwise hold on to each
    // finished request.
    const settle = (finish: () => void) => {
      signal?.removeEventListener('abort', abort);
      finish();
    };

    request.upload.onprogress = (event) => onProgress(event.loaded);
    request.onerror = () => settle(() => reject(new Error('S3 part upload failed')));
    request.onabort = () => settle(() => reject(cancelled()));
    // Load fires for every status, so a 403 arrives here and not at `onerror`.
    request.onload = () =>
      settle(() => {
        const { status } = request;
        if (status < 200 || status > 299) {
          reject(new ApiError(`S3 part upload failed with status ${status}`, status));
          return;
        }
        // Also null when a store on another origin does not list ETag in
        // Access-Control-Expose-Headers.
        const eTag = request.getResponseHeader('ETag');
        if (!eTag) {
          reject(new Error('S3 did not expose the ETag header'));
          return;
        }
        onProgress(part.size);
        resolve(eTag);
      });
    // `request.abort()` does not reject by itself; it fires `onabort`, which does.
    signal?.addEventListener('abort', abort, { once: true });
    request.open('PUT', url);
    request.send(part);
  });
}
