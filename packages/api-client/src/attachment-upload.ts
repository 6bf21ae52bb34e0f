/*
 * Uploads a chat attachment, either as one form or in parts. `uploadAttachment` refuses a file
 * over its limit and then chooses the way. For parts, it asks the service for addresses, lets a
 * few workers send the slices, and posts the collected ETags to complete the upload. Once the
 * upload has been started, a failure or cancellation deletes it at the service before the error
 * reaches the caller. One abort signal joins the caller's wish, the end of the connection and the
 * failure of a part.
 */
import {
  ATTACHMENT_SIZE_LIMIT_TEXT,
  exceedsAttachmentSizeLimit,
  usesMultipartUpload,
} from '@nadri/shared/attachments/upload-limits';
import { ApiError } from './errors';
import { putPresignedPart } from './presigned-part';
import {
  FILE_LIMIT_MS,
  JSON_CONTENT_TYPE,
  type RequestTarget,
  segment,
  sendForm,
  sendRequest,
} from './request';
import { parseResponse } from './response';
import { retryUpload } from './retry-upload';

/**
 * Limits the parts of one upload that are under way together, and so also the workers in
 * `sendParts`.
 */
const PARALLEL_PARTS = 3;

/** A browser's File fits as it is. */
export type UploadFile = Blob & { readonly name: string };

/** Sends one part to its presigned address and returns the part's ETag. */
export type PartUploader = (url: string, part: Blob, signal?: AbortSignal) => Promise<string>;

/**
 * The two ways use different options: `poster`, `kind` and `waveform` go only into the form, while
 * `onProgress` and `partUploader` count only for parts.
 */
export interface UploadOptions {
  displayMode?: 'media' | 'file';
  duration?: number;
  width?: number;
  height?: number;
  poster?: Blob;
  kind?: string;
  waveform?: number[];
  signal?: AbortSignal;
  /** Receives whole percent; 100 only when the service has the whole attachment. */
  onProgress?: (percent: number) => void;
  /**
   * Used only for addresses that do not start with a slash. It reports no bytes on the way, so
   * progress moves by whole parts.
   */
  partUploader?: PartUploader;
  /** Runs each request that brings bytes of the file to the service, when it is their turn. */
  inTurn?: <Result>(send: () => Promise<Result>) => Promise<Result>;
}

const atOnce: NonNullable<UploadOptions['inTurn']> = (send) => send();

export interface Attachment {
  id: string;
  fileName: string;
  originalName: string;
  mimeType: string;
  size: number;
  type: 'image' | 'video' | 'audio' | 'voice' | 'file';
  displayMode: 'media' | 'file';
  url: string;
  width?: number;
  height?: number;
  duration?: number;
  title?: string;
  artist?: string;
  album?: string;
  waveform?: number[];
  coverUrl?: string;
  playbackUrl?: string;
  posterUrl?: string;
  processingStatus?: 'pending' | 'processing' | 'ready' | 'failed';
  processingFailureKind?: string;
  /** Since when the stored file is gone. */
  missingAt?: string | null;
}

export interface UploadAnswer {
  attachment: Attachment;
}

/**
 * `partNumber` counts from 1, and the slice of the file is worked out from it.
 */
interface PartAddress {
  partNumber: number;
  url: string;
}

interface MultipartStart {
  attachmentId: string;
  partSize: number;
  uploadUrls: PartAddress[];
}

interface StoredPart {
  partNumber: number;
  eTag: string;
}

export async function uploadAttachment(
  target: RequestTarget,
  chatId: string,
  file: UploadFile,
  options: UploadOptions = {},
): Promise<UploadAnswer> {
  // Comes before any request. As the function is async, the caller sees a rejected promise, not a
  // synchronous throw.
  if (exceedsAttachmentSizeLimit(file)) throw new Error(ATTACHMENT_SIZE_LIMIT_TEXT);
  const path = `/chats/${segment(chatId)}/attachments`;
  return usesMultipartUpload(file)
    ? uploadInParts(target, path, file, { ...options, signal: untilClosed(target, options.signal) })
    : uploadAsForm(target, path, file, options);
}

/** Parts go to object storage past the connection, so they have to hear of its end themselves. */
function untilClosed({ connection }: RequestTarget, signal?: AbortSignal): AbortSignal | undefined {
  const { closed } = connection;
  // `AbortSignal.any` is needed only when both exist; otherwise the one present is used, or none.
  return closed && signal ? AbortSignal.any([closed, signal]) : (signal ?? closed);
}

async function uploadAsForm(
  target: RequestTarget,
  path: string,
  file: UploadFile,
  options: UploadOptions,
): Promise<UploadAnswer> {
  const form = new FormData();
  form.append('originalName', file.name);
  form.append('file', file, file.name);
  if (options.displayMode) form.append('displayMode', options.displayMode);
  for (const field of ['duration', 'width', 'height'] as const) {
    // Zero is left out just like a missing value: a width of 0 sends no field.
    if (options[field]) form.append(field, String(options[field]));
  }
  if (options.poster) form.append('poster', options.poster, 'poster.jpg');
  if (options.kind) form.append('kind', options.kind);
  if (options.waveform?.length) form.append('waveform', JSON.stringify(options.waveform));

  const { signal, inTurn = atOnce } = options;
  // The answer is read within the turn, so the turn lasts until the service has replied in full.
  return inTurn(async () => parseResponse(await sendForm(target, path, form, signal)));
}

async function uploadInParts(
  target: RequestTarget,
  path: string,
  file: UploadFile,
  options: UploadOptions,
): Promise<UploadAnswer> {
  const { displayMode, duration, width, height, signal } = options;
  // Stands outside the `try`, because without an `attachmentId` there is nothing to delete.
  const start = await postJson<MultipartStart>(
    target,
    `${path}/multipart`,
    { originalName: file.name, mimeType: file.type, size: file.size, displayMode, duration, width, height },
    signal,
  );
  const upload = `/attachments/${segment(start.attachmentId)}/multipart`;
  try {
    // Inside the `try` on purpose: a cancellation noticed only after the start must still lead to
    // the deletion.
    signal?.throwIfAborted();
    const parts = await sendParts(target, file, start, options);
    // Putting a large video together takes the storage a while.
    const complete = `${upload}/complete`;
    const answer = await postJson<UploadAnswer>(target, complete, { parts }, signal, FILE_LIMIT_MS);
    options.onProgress?.(100);
    return answer;
  } catch (error) {
    // Without the caller's signal: after a cancellation this request has to go out all the same.
    await sendRequest(target, { method: 'DELETE', path: upload }).catch(() => {});
    // The caller gets the error that ended the upload. A failed deletion is swallowed, but its end
    // is awaited first.
    throw error;
  }
}

async function postJson<T>(
  target: RequestTarget,
  path: string,
  body: unknown,
  signal?: AbortSignal,
  limitMs?: number,
): Promise<T> {
  return parseResponse(
    await sendRequest(target, {
      method: 'POST',
      path,
      headers: JSON_CONTENT_TYPE,
      body: JSON.stringify(body),
      signal,
      limitMs,
    }),
  );
}

/** Returns the stored parts in their order in the file. */
async function sendParts(
  target: RequestTarget,
  file: UploadFile,
  { partSize, uploadUrls }: MultipartStart,
  { signal, onProgress, partUploader, inTurn = atOnce }: UploadOptions,
): Promise<StoredPart[]> {
  // Ends the parts under way as soon as one of them has failed permanently.
  const failure = new AbortController();
  const partSignal = signal ? AbortSignal.any([signal, failure.signal]) : failure.signal;

  // Keyed by part, so that a repeated attempt replaces its earlier count and does not add to it.
  const sentBytes = new Map<number, number>();
  const report = (partNumber: number, bytes: number) => {
    // Bytes reported late by a part that is being broken off must not move the progress any more.
    if (partSignal.aborted) return;
    sentBytes.set(partNumber, bytes);
    const sum = [...sentBytes.values()].reduce((total, part) => total + part, 0);
    // With 35 bytes and three parts of ten stored, 30 / 35 gives 86. An empty file would divide by
    // zero, hence the fixed 100.
    const percent = file.size > 0 ? Math.round((sum / file.size) * 100) : 100;
    onProgress?.(Math.min(99, percent));
  };

  const sendPart = async ({ partNumber, url }: PartAddress, part: Blob): Promise<string> => {
    let eTag: string;
    // An address on the service itself shares the target's connection and waits for its turn.
    // Other addresses bypass `inTurn`.
    if (url.startsWith('/')) eTag = await inTurn(() => relayPart(target, url, part, partSignal));
    else if (partUploader) eTag = await partUploader(url, part, partSignal);
    else return putPresignedPart(url, part, partSignal, (bytes) => report(partNumber, bytes));
    // Reached by the relay and the `partUploader`, which count a part only when it is done.
    // `putPresignedPart` has returned already and reports its bytes itself.
    report(partNumber, part.size);
    return eTag;
  };

  const stored: StoredPart[] = [];
  // One iterator for all workers: whoever is free takes the next address, and none is taken twice.
  const remaining = uploadUrls.values();
  const work = async () => {
    for (const address of remaining) {
      const { partNumber } = address;
      // `slice` stops at the end of the file: with 35 bytes and a part size of 10, part 4 asks for
      // 30 to 40 and gets 5 bytes.
      const part = file.slice((partNumber - 1) * partSize, partNumber * partSize, file.type);
      const eTag = await retryUpload(() => sendPart(address, part), partSignal);
      stored.push({ partNumber, eTag });
    }
  };
  try {
    // Two parts start two workers, not three. The first worker to fail rejects the whole, while
    // the others are still running.
    await Promise.all(Array.from({ length: Math.min(PARALLEL_PARTS, uploadUrls.length) }, work));
  } catch (error) {
    failure.abort();
    throw error;
  }
  // Parts were stored as they finished, but completion needs them by number.
  return stored.sort((left, right) => left.partNumber - right.partNumber);
}

async function relayPart(
  target: RequestTarget,
  path: string,
  part: Blob,
  signal: AbortSignal,
): Promise<string> {
  const response = await sendRequest(target, {
    method: 'PUT',
    path,
    headers: { 'Content-Type': 'application/octet-stream' },
    body: part,
    signal,
  });
  if (!response.ok) {
    throw new ApiError(`Multipart proxy upload failed with status ${response.status}`, response.status);
  }
  const eTag = response.headers.get('ETag');
  // Completion cannot name a part without its ETag, so a missing one counts as a failed attempt
  // and is retried.
  if (!eTag) throw new Error('Multipart proxy did not return an ETag');
  return eTag;
}
