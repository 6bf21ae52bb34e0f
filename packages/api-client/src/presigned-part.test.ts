// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test } from 'vitest';
import { putPresignedPart } from './presigned-part';
import { RecordingService } from './testing/recording-service';

/**
 * Started anew before each test, so recorded requests and the `respond` handler do not carry over.
 */
let service: RecordingService;

beforeEach(async () => {
  service = await RecordingService.start();
});
afterEach(() => service.close());

/** An object store on another origin, which lets pages put parts and shows them the given headers. */
function answerPage(status: number, eTag?: string) {
  // A PUT to another origin is preceded by an OPTIONS preflight, which must succeed even when the
  // PUT itself is to be refused. Without a tag the spread adds no header.
  service.respond = ({ method }) => ({
    status: method === 'OPTIONS' ? 204 : status,
    headers: {
      'Access-Control-Allow-Origin': '*',
      'Access-Control-Allow-Methods': 'PUT',
      'Access-Control-Expose-Headers': 'ETag',
      ...(eTag && { ETag: eTag }),
    },
  });
}

const put = (signal?: AbortSignal, onProgress: (bytes: number) => void = () => {}) =>
  putPresignedPart(`${service.origin}/part?signature=1`, new Blob(['12345']), signal, onProgress);

test('a part goes up without the API headers, and its ETag comes back as it is', async () => {
  answerPage(200, '"tag"');
  const sent: number[] = [];
  expect(await put(undefined, (bytes) => sent.push(bytes))).toBe('"tag"');
  // Success reports the whole size last, here 5 for '12345', whatever progress events came before.
  expect(sent.at(-1)).toBe(5);
  const request = service.requests.find(({ method }) => method === 'PUT');
  expect(request?.body).toBe('12345');
  expect(request?.headers.authorization).toBeUndefined();
});

// The refusal carries a tag too, which shows that the status decides before the ETag is looked at.
test.each([
  ['a refusal', 403, '"tag"', 'S3 part upload failed with status 403'],
  ['no ETag', 200, undefined, 'S3 did not expose the ETag header'],
])('%s', async (_name, status, eTag, message) => {
  answerPage(status, eTag);
  await expect(put()).rejects.toThrow(message);
});

test('cancelled under way, and before', async () => {
  const cancellation = new AbortController();
  answerPage(200, '"tag"');
  // Kept before the handler is replaced: the new one calls it, and looking up `service.respond`
  // there would call itself without end.
  const answer = service.respond;
  service.respond = async (request) => {
    // Waiting for the PUT lets the preflight pass, so the cancellation meets the part's own
    // request.
    if (request.method === 'PUT') cancellation.abort();
    return answer(request);
  };
  const expected = { name: 'AbortError', message: 'Upload cancelled' };
  await expect(put(cancellation.signal)).rejects.toMatchObject(expected);
  const count = service.requests.length;
  await expect(put(cancellation.signal)).rejects.toMatchObject(expected);
  // The signal is still aborted, so the second call must reject without sending anything.
  expect(service.requests).toHaveLength(count);
});
