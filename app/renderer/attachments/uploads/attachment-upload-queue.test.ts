/*
 * Drives `AttachmentUploadQueue` through uploading, sending, failure, retry and cancelling, and
 * reads the outcome from its published state and from the calls that reached the service. In most
 * tests `world` supplies a service whose promises stay open until the test settles them, so each
 * stage can be held still and looked at. `finish` settles uploads and then lets the queue catch
 * up; sends are settled through `sends`, in the order in which they were made. The test of
 * connections uses the real client over a fake `fetch` instead, because the mocked service never
 * asks for a turn.
 */
import { ApiError, createChatsClient } from '@nadri/api-client';
import { ATTACHMENT_SIZE_LIMIT_TEXT } from '@nadri/shared/attachments/upload-limits';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fileChangedText } from '../../core/user-error-message';
import { AttachmentUploadQueue, type AttachmentUploadRequest } from './attachment-upload-queue';

const fileOf = (name: string, type = 'image/png') => new File([name], name, { type });
const version = { revision: 3, mutationId: 'm' };

const message: Omit<AttachmentUploadRequest, 'files'> = {
  chatId: 'chat',
  senderId: 'me',
  caption: 'Подпись',
  contentFormat: 'markdown',
  linkPreviewDisabled: false,
  mentions: [],
  prepareDraft: async () => undefined,
  onDraftSent: () => {},
  onSent: () => {},
  onCancelled: () => {},
};

interface Sent {
  resolve(): void;
  reject(error: Error): void;
  options: { attachmentIds: string[] };
}

/** A service whose uploads the test finishes by hand, by the files' names. */
function world() {
  // Keyed by file name, so a repeated upload replaces the entry of the earlier one, and `finish`
  // then settles the new one.
  const uploads = new Map<string, { resolve(): void; reject(error: Error): void; signal: AbortSignal }>();
  const sends: Sent[] = [];
  const progress = new Map<string, (percent: number) => void>();
  const chatsApi = {
    uploadAttachment: vi.fn((_chatId, file: File, { signal, onProgress }) => {
      progress.set(file.name, onProgress);
      return new Promise((resolve, reject) => {
        const finish = () => resolve({ attachment: { id: `id-${file.name}` } });
        uploads.set(file.name, { resolve: finish, reject, signal });
      });
    }),
    sendMessage: vi.fn(
      (_chatId, _text, options) =>
        new Promise((resolve, reject) => {
          sends.push({ resolve: () => resolve({ messageId: 'message' }), reject, options });
        }),
    ),
    deleteAttachment: vi.fn(async () => {}),
  };
  const queue = new AttachmentUploadQueue({ chatsApi: chatsApi as never, uploadPart: vi.fn() });
  // True lets the queue drop the job at once; with false it keeps the job and asks again later.
  const completed = vi.fn(async () => true);
  queue.onCompleted(completed);
  const enqueue = (names: string[], changes: Partial<AttachmentUploadRequest> = {}) =>
    queue.enqueue({
      ...message,
      files: names.map((name) => ({ file: fileOf(name), displayMode: 'media' })),
      ...changes,
    });
  const finish = async (...names: string[]) => {
    for (const name of names) {
      await vi.waitFor(() => expect(uploads.has(name)).toBe(true));
      uploads.get(name)!.resolve();
    }
    // A timer runs after the pending promise callbacks, so the queue has reacted before the test
    // goes on. Without names, `finish` does only this. It needs real timers.
    await new Promise((resolve) => setTimeout(resolve));
  };
  // Looks at the oldest job only.
  const statuses = () => queue.state.getState().jobs[0]?.files.map(({ status }) => status);
  return { queue, enqueue, finish, uploads, sends, progress, chatsApi, completed, statuses };
}

test('whoever signs out waits for what is on its way, but not for what has failed', async () => {
  const { queue, enqueue, finish, uploads, sends } = world();
  enqueue(['ticket']);
  enqueue(['map']);
  const allSent = vi.fn();
  void queue.allSent().then(allSent);
  await finish('ticket');
  uploads.get('map')!.reject(new ApiError('x', 500));
  await new Promise((resolve) => setTimeout(resolve));
  // The failed job no longer counts, but the first message is uploaded and not yet answered, and
  // its job is still `uploading`.
  expect(allSent).not.toHaveBeenCalled();
  sends[0]!.resolve();
  await vi.waitFor(() => expect(allSent).toHaveBeenCalled());
});

test('a failed file holds the message back until it is removed; the others keep their order', async () => {
  const { queue, enqueue, finish, uploads, sends, chatsApi, statuses, completed } = world();
  const id = enqueue(['a', 'b', 'c', 'd']);
  await finish();
  // Three workers serve a message, so `d` starts only when one of them is free; here that is the
  // one whose `b` fails.
  expect([...uploads.keys()]).toEqual(['a', 'b', 'c']);
  uploads.get('b')?.reject(new TypeError('fetch failed'));
  await finish('c', 'd', 'a');
  expect(statuses()).toEqual(['uploaded', 'error', 'uploaded', 'uploaded']);
  expect(sends).toHaveLength(0);
  // File ids end in the index at enqueueing, so `-1` is `b`. Removing it leaves only uploaded
  // files, and the job runs again and sends.
  queue.removeFile(id, `${id}-1`);
  await finish();
  expect(sends[0]?.options.attachmentIds).toEqual(['id-a', 'id-c', 'id-d']);
  // Ignored, since the message may already be at the service. Otherwise the files would be deleted
  // from under it.
  queue.cancel(id);
  expect(queue.state.getState().jobs).toHaveLength(1);
  sends[0]?.resolve();
  await finish();
  expect(completed).toHaveBeenCalledOnce();
  expect([queue.state.getState().jobs, chatsApi.deleteAttachment.mock.calls]).toEqual([[], []]);
});

test('a message that failed is sent again under the same id, without uploading and preparing again', async () => {
  const { queue, enqueue, finish, sends, chatsApi, statuses } = world();
  const prepareDraft = vi.fn(async () => version);
  const onDraftSent = vi.fn();
  const id = enqueue(['a', 'b'], { prepareDraft, onDraftSent });
  await finish('a', 'b');
  sends[0]?.reject(new TypeError('fetch failed'));
  await finish();
  // A failed send is shown on the first file, which keeps its attachment. That is why the retry
  // turns it straight back to `uploaded` and only the sending is repeated.
  expect(statuses()).toEqual(['error', 'uploaded']);
  queue.retryFile(id, `${id}-0`);
  await finish();
  expect(sends[1]?.options).toEqual(sends[0]?.options);
  const { clientMessageId } = queue.state.getState().jobs[0]!;
  // The event comes before the response. It reports the draft and clears the version, so the
  // response that follows can't report it a second time.
  queue.acknowledge(clientMessageId, 'message');
  sends[1]?.resolve();
  await finish();
  expect(onDraftSent.mock.calls).toEqual([[version]]);
  expect([prepareDraft.mock.calls.length, chatsApi.uploadAttachment.mock.calls.length]).toEqual([1, 2]);
});

test.each([
  ['arrives', (sent: Sent) => sent.resolve()],
  ['is lost', (sent: Sent) => sent.reject(new TypeError('fetch failed'))],
])('a sent message whose response %s stays until its chat can be read', async (_, respond) => {
  const { queue, enqueue, finish, sends, completed } = world();
  enqueue(['a']);
  await finish('a');
  // Only now, because `finish` waits for a real timer.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  completed.mockResolvedValue(false);
  queue.acknowledge(queue.state.getState().jobs[0]!.clientMessageId, 'message');
  respond(sends[0]!);
  // The listeners are asked at 0, 2, 6, 14 and 30 seconds, as the pause doubles from 2 seconds.
  // The next time is at 62, which falls into the second minute below, when they agree.
  await vi.advanceTimersByTimeAsync(60_000);
  queue.cancel(queue.state.getState().jobs[0]!.id);
  expect(queue.state.getState().jobs).toMatchObject([{ status: 'uploading' }]);
  completed.mockResolvedValue(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(queue.state.getState().jobs).toEqual([]);
});

test('a cancelled message leaves nothing at the service', async () => {
  const { queue, enqueue, finish, uploads, sends, chatsApi } = world();
  const id = enqueue(['a', 'b']);
  await finish('a');
  queue.cancel(id);
  expect(uploads.get('b')?.signal.aborted).toBe(true);
  // The mock ignores the abort, so `b` still arrives after the cancelling. The queue no longer
  // wants it and deletes it at the service, as it did with `a`.
  await finish('b');
  expect(chatsApi.deleteAttachment.mock.calls).toEqual([['id-a'], ['id-b']]);
  expect(sends).toHaveLength(0);
});

test.each([
  ['a sign-out', undefined],
  ['the loss of their chat', 'chat'],
])('after %s messages are neither sent, completed nor shown, at any stage', async (_, lostChatId) => {
  const { queue, enqueue, finish, sends, completed } = world();
  let prepared = (_: typeof version) => {};
  // Holds the first message before its sending, while the second one already waits for its
  // response.
  enqueue(['a'], { prepareDraft: () => new Promise((resolve) => (prepared = resolve)) });
  enqueue(['b']);
  await finish('a', 'b');
  expect(sends).toHaveLength(1);
  queue.cancelAll('other');
  expect(queue.state.getState().jobs).toHaveLength(2);
  // Unlike `cancel`, this also takes messages that are being sent. The late draft and the late
  // rejection then find that their job is gone, and stop.
  queue.cancelAll(lostChatId);
  prepared(version);
  sends[0]?.reject(new Error('closed'));
  await finish();
  expect([sends.length, completed.mock.calls, queue.state.getState().jobs]).toEqual([1, [], []]);
});

test('a file that is too large is never uploaded, and what did not change stays the same', async () => {
  const { queue, enqueue, finish, progress, chatsApi } = world();
  // One byte over 25 MiB, without allocating that much.
  const large = Object.defineProperty(fileOf('large'), 'size', { value: 25 * 1024 * 1024 + 1 });
  const id = enqueue([], { files: [{ file: large, displayMode: 'file' }] });
  queue.retryFile(id, `${id}-0`);
  await finish();
  expect(chatsApi.uploadAttachment).not.toHaveBeenCalled();
  expect(queue.state.getState().jobs[0]?.files[0]?.error).toBe(ATTACHMENT_SIZE_LIMIT_TEXT);

  enqueue(['a', 'b']);
  await finish();
  const [before] = queue.state.getState().jobs;
  progress.get('a')?.(51);
  // The mean of 51 and 0 is 25.5, rounded to 26. Progress is published after a short pause, hence
  // the waiting.
  await vi.waitFor(() => expect(queue.state.getState().jobs[1]?.progress).toBe(26));
  // The same object, not an equal one: a job's view is built anew only when that job changes.
  expect(queue.state.getState().jobs[0]).toBe(before);
});

test('files that the service has forgotten go up again with the rest of their message', async () => {
  const { queue, enqueue, finish, uploads, sends, chatsApi, statuses } = world();
  const id = enqueue(['a', 'b']);
  await finish('a');
  uploads.get('b')?.reject(new TypeError('fetch failed'));
  await finish();
  // A day later.
  queue.retryFile(id, `${id}-1`);
  await finish('b');
  // `a` was uploaded in an earlier run than `b`, so a refusal with 400 may mean that it has
  // expired. All files are queued again: two uploads, one retry and two more make five.
  const refusal = new ApiError('An attachment is not available for this message', 400);
  sends[0]?.reject(refusal);
  await finish();
  await finish('a', 'b');
  expect([sends.length, chatsApi.uploadAttachment.mock.calls.length]).toEqual([2, 5]);
  // Now it must be something else.
  sends[1]?.reject(refusal);
  await finish();
  // Both files came from the run that sent them, so age can't explain the refusal. It is shown as
  // an error instead of starting an endless round.
  expect([statuses(), chatsApi.uploadAttachment.mock.calls.length]).toEqual([['error', 'uploaded'], 5]);
});

test('photos and videos of all messages together use three connections to the service', async () => {
  let running = 0;
  let most = 0;
  const fetch = async (url: string, { body }: RequestInit) => {
    // JSON bodies are strings, so only requests that carry a file are counted.
    const isFile = typeof body === 'object';
    if (isFile) most = Math.max(most, ++running);
    // Answers come a timer later, so requests made together overlap and `most` can see them.
    await new Promise((resolve) => setTimeout(resolve));
    if (isFile) running -= 1;
    const uploadUrls = [1, 2, 3, 4].map((partNumber) => ({ partNumber, url: '/part' }));
    const answer = url.endsWith('/multipart')
      ? { attachmentId: 'video', partSize: 1, uploadUrls }
      : { attachment: { id: 'file' }, messageId: 'message' };
    return new Response(JSON.stringify(answer), { headers: { ETag: 'tag' } });
  };
  const queue = new AttachmentUploadQueue({
    chatsApi: createChatsClient('', {}, { fetch }),
    uploadPart: vi.fn(),
  });
  for (const type of ['image/png', 'video/mp4', 'video/mp4', 'image/png']) {
    const files = ['a', 'b', 'c'].map((name) => ({
      file: fileOf(name, type),
      displayMode: 'media' as const,
    }));
    queue.enqueue({ ...message, files });
  }
  await vi.waitFor(() => expect(queue.state.getState().jobs).toEqual([]));
  // Four messages with three workers each could have twelve files under way; the limit shared by
  // the queue brings that to three.
  expect(most).toBe(3);
});

test('who saves a document again before it is sent is told to choose it anew', async () => {
  const { queue, enqueue, finish, uploads } = world();
  const file = fileOf('Отчёт.docx');
  const unreadable = new DOMException('The requested file could not be read', 'NotReadableError');
  // The queue reads the first byte after a failed upload. The reading error replaces the network
  // error, which says nothing about the file.
  file.slice = () => Object.assign(new Blob(), { arrayBuffer: () => Promise.reject(unreadable) });
  enqueue([], { files: [{ file, displayMode: 'file' }] });
  await finish();
  uploads.get(file.name)?.reject(new TypeError('Failed to fetch'));
  await finish();
  expect(queue.state.getState().jobs[0]?.files[0]?.error).toBe(fileChangedText);
});
