const STUCK_MS = 60_000;
/**
 * What the computer has taken over counts as sent, and may still have to go out over a slow line. Where a VPN or a virus scanner
 * passes everything on, that is several megabytes, and then they take more only in large pieces.
 */
const BUFFERED_BYTES = 8_000_000;
const PIECE_BYTES = 2_000_000;
/** In bytes per millisecond. */
const SLOWEST_SENDING = 8;

/**
 * For `fetch`, which doesn't tell whether anything still goes out: this fails once nothing has for a minute. The response has
 * no headers.
 */
export function sendUpload(url: string, init: RequestInit): Promise<Response> {
  const { method = 'POST', headers, body, credentials, signal } = init;
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const request = new XMLHttpRequest();
    const abort = () => request.abort();
    let timer = setTimeout(abort, STUCK_MS);
    request.upload.onprogress = ({ loaded, total }) => {
      clearTimeout(timer);
      const ahead = Math.min(loaded, loaded < total ? PIECE_BYTES : BUFFERED_BYTES);
      timer = setTimeout(abort, STUCK_MS + ahead / SLOWEST_SENDING);
    };
    request.onload = () => resolve(new Response(request.responseText || null, { status: request.status }));
    request.onerror = () => reject(new TypeError('Upload failed'));
    request.onabort = () => reject(signal?.aborted ? signal.reason : new TypeError('Upload is stuck'));
    request.onloadend = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
    };
    signal?.addEventListener('abort', abort);
    request.open(method, url);
    request.withCredentials = credentials === 'include';
    new Headers(headers).forEach((value, name) => {
      request.setRequestHeader(name, value);
    });
    request.send(body as XMLHttpRequestBodyInit);
  });
}
