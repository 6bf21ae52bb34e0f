/*
 * Drives the upload code against a recording service and judges it by the requests that arrive
 * there, by the progress reported and by the error the caller gets. A fresh service is started
 * before each test and closed after it, so recorded requests do not carry over. Where answers
 * matter, a test sets `respond` before it calls the client. The last test leaves the client out
 * and steps `retryUpload` through fake time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createChatsClient } from './chats-client';
import { retryUpload } from './retry-upload';
import { type Answer, RecordingService } from './testing/recording-service';

const MIB = 1024 * 1024;

let service: RecordingService;

beforeEach(async () => {
  service = await RecordingService.start();
});
afterEach(() => service.close());

const calls = () => service.requests.map(({ method, path }) => `${method} ${path}`);

/** A service that takes parts of ten bytes under its own origin. */
function takeParts(
  count: number,
  part: (partNumber: number) => { status?: number; tag?: string } = () => ({}),
) {
  // The start request must match exactly. Completion and deletion fall through to the last answer,
  // so both succeed without a case of their own.
  service.respond = ({ path }): Answer => {
    if (path === '/chats/c/attachments/multipart') {
      // Addresses that begin with a slash make the client relay the parts through the service,
      // which is why they show up in `requests`.
      const uploadUrls = Array.from({ length: count }, (_, index) => ({
        partNumber: index + 1,
        url: `/parts/${index + 1}`,
      }));
      return { body: { attachmentId: 'a', partSize: 10, uploadUrls } };
    }
    if (path.startsWith('/parts/')) {
      const partNumber = Number(path.split('/')[2]);
      // The default tag applies only where `part` names none. A falsy tag leaves out the header
      // altogether.
      const { status, tag = `"${partNumber}"` } = part(partNumber);
      return { status, headers: tag ? { ETag: tag } : {} };
    }
    return { body: { attachment: { id: 'a' } } };
  };
}

test('a video goes up in parts and is put together in their order', async () => {
  takeParts(4);
  const chats = createChatsClient(service.origin);
  const percents: number[] = [];
  const answer = await chats.uploadAttachment(
    'c',
    new File(['x'.repeat(35)], 'clip.mp4', { type: 'video/mp4' }),
    {
      poster: new Blob(['p']),
      duration: 3,
      onProgress: (percent) => percents.push(percent),
    },
  );
  expect(answer).toEqual({ attachment: { id: 'a' } });
  expect(JSON.parse(service.requests[0]!.body)).toEqual({
    originalName: 'clip.mp4',
    mimeType: 'video/mp4',
    size: 35,
    duration: 3,
  });
  const lengths = service.requests.filter(({ method }) => method === 'PUT').map(({ body }) => body.length);
  // Parts travel in parallel, so their arrival order is not fixed. The default sort compares
  // numbers as text, which puts 10 before 5.
  expect(lengths.sort()).toEqual([10, 10, 10, 5]);
  expect(JSON.parse(service.requests.at(-1)!.body)).toEqual({
    parts: [1, 2, 3, 4].map((partNumber) => ({ partNumber, eTag: `"${partNumber}"` })),
  });
  expect(percents.at(-1)).toBe(100);
  expect(percents).toEqual(percents.toSorted((a, b) => a - b));
  // Sent bytes alone are capped at 99, so 100 can come only from the completed upload, and only
  // once.
  expect(percents.filter((percent) => percent === 100)).toHaveLength(1);
});

test('a part without a response is tried three times, then the upload fails', async () => {
  takeParts(2, (partNumber) => (partNumber === 2 ? { tag: '' } : {}));
  const chats = createChatsClient(service.origin);
  const upload = chats.uploadAttachment('c', new File(['x'.repeat(20)], 'v', { type: 'video/webm' }));
  await expect(upload).rejects.toThrow('Multipart proxy did not return an ETag');
  expect(calls().filter((call) => call === 'PUT /parts/2')).toHaveLength(3);
  // The clean-up has to come after the last attempt, as the final request.
  expect(calls().at(-1)).toBe('DELETE /attachments/a/multipart');
});

test('a cancelled upload is given up at the service', async () => {
  const cancellation = new AbortController();
  takeParts(5, (partNumber) => {
    // Cancels while the service is still answering part 3, so the upload is broken off with parts
    // under way.
    if (partNumber === 3) cancellation.abort();
    return {};
  });
  const chats = createChatsClient(service.origin);
  const file = new File(['x'.repeat(50)], 'v', { type: 'video/webm' });
  await expect(chats.uploadAttachment('c', file, { signal: cancellation.signal })).rejects.toMatchObject({
    name: 'AbortError',
  });
  expect(calls().at(-1)).toBe('DELETE /attachments/a/multipart');
  expect(calls().some((call) => call.includes('complete'))).toBe(false);
});

test('an empty video has a percentage, too', async () => {
  takeParts(1);
  const percents: number[] = [];
  const chats = createChatsClient(service.origin);
  await chats.uploadAttachment('c', new File([], 'v', { type: 'video/webm' }), {
    onProgress: (percent) => percents.push(percent),
  });
  // With no bytes to divide by, the one part counts as 100 percent, is capped to 99, and
  // completion adds the 100.
  expect(percents).toEqual([99, 100]);
});

test('a small file goes up as a form', async () => {
  service.respond = () => ({ body: { attachment: { id: 'a' } } });
  // The JSON default header must give way to the form's own type, or the boundary would be
  // missing.
  const chats = createChatsClient(service.origin, { 'Content-Type': 'application/json' });
  await chats.uploadAttachment('c', new File(['sound'], 'голос.ogg', { type: 'audio/ogg' }), {
    kind: 'voice',
    duration: 1.5,
    width: 0,
    waveform: [0, 1],
  });
  const [request] = service.requests;
  expect(request?.headers['content-type']).toMatch(/^multipart\/form-data; boundary=/);
  // The pattern would also hit `filename="..."`, but the dot in the file's name keeps it from
  // matching.
  const fields = [...request!.body.matchAll(/name="(\w+)"/g)].map(([, name]) => name);
  expect(fields).toEqual(['originalName', 'file', 'duration', 'kind', 'waveform']);
});

test('a file over its limit is refused without a request', async () => {
  const file = Object.assign(new Blob([]), { name: 'a.mp3' });
  // `size` and `type` are getters on the prototype, so own properties hide them and 120 MiB need
  // not be allocated.
  Object.defineProperties(file, { size: { value: 120 * MIB }, type: { value: 'audio/mpeg' } });
  await expect(createChatsClient(service.origin).uploadAttachment('c', file)).rejects.toThrow(
    'Видео должно быть не больше 1 ГБ, аудио — не больше 100 МБ, остальные вложения — не больше 25 МБ.',
  );
  expect(service.requests).toEqual([]);
});

test('a cancellation during the pause ends the attempts', async () => {
  vi.useFakeTimers();
  try {
    const cancellation = new AbortController();
    const step = vi.fn().mockRejectedValue(new Error('lost'));
    // The handler is attached at once, so the rejection is never unhandled while the clock is
    // moved on.
    const result = retryUpload(step, cancellation.signal).catch((error) => error);
    await vi.advanceTimersByTimeAsync(100);
    cancellation.abort(new Error('enough'));
    await vi.advanceTimersByTimeAsync(300);
    expect(await result).toEqual(new Error('enough'));
    expect(step).toHaveBeenCalledTimes(1);
  } finally {
    // Runs also after a failed expectation, so that later code does not inherit the fake clock.
    vi.useRealTimers();
  }
});
