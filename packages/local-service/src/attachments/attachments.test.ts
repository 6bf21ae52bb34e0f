/*
 * Tests uploads, downloads and avatars over HTTP against one running service that all the tests
 * share. Anna and Boris are in a group chat, while the third user stays outside to check refusals.
 * Several tests count the files in the objects folder, so they wait until it is empty at the end;
 * a leftover would spoil the next count.
 */
import { createHash, randomBytes } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';

let service: LocalService;
let anna: TestClient;
let boris: TestClient;
let stranger: TestClient;
let chatId: string;

beforeAll(async () => {
  service = await startTestService();
  [anna, boris, stranger] = (await Promise.all(
    ['Анна', 'Борис', 'Чужой'].map((name) => TestClient.register(service.origin, name)),
  )) as [TestClient, TestClient, TestClient];
  const group = { title: 'Файлы', participantIds: [boris.id] };
  chatId = (await anna.post('/chats/group', group)).body.chatId;
});
afterAll(() => service.close());

const storedObjects = () => readdirSync(join(service.dataFolder, 'objects')).length;

function form(bytes: Uint8Array<ArrayBuffer>, type: string, fields: Record<string, string>): FormData {
  const data = new FormData();
  // The name goes before the file and the other fields after it, so the service has to read fields
  // on both sides of the file.
  data.append('originalName', fields['originalName'] ?? 'файл');
  data.append('file', new Blob([bytes], { type }), 'blob');
  for (const [name, value] of Object.entries(fields)) if (name !== 'originalName') data.append(name, value);
  return data;
}

it('keeps a file for its uploader until a message shows it to the chat', async () => {
  const bytes = randomBytes(100_000);
  // The name contains a path and an invisible character that reverses the text direction; both
  // must be gone from the stored name.
  const upload = form(bytes, 'image/png', {
    originalName: '../../Летний\u202e снимок.png',
    displayMode: 'media',
    width: '640',
    height: '480',
  });
  // A second file in the same form must not disturb the upload.
  upload.append('other', new Blob(['лишнее']), 'лишнее');
  const { attachment } = (await anna.post(`/chats/${chatId}/attachments`, upload)).body;
  expect(attachment).toMatchObject({
    originalName: 'Летний снимок.png',
    type: 'image',
    size: 100_000,
    width: 640,
  });
  // Boris is in the chat, but no message shows him the file yet.
  expect((await boris.get(attachment.url)).status).toBe(404);

  const send = () => anna.post(`/chats/${chatId}/messages`, { attachmentIds: [attachment.id] });
  const sent = await send();
  expect(sent.body.attachments).toEqual([attachment]);
  // The first message has claimed the attachment, so a second one can't have it.
  expect((await send()).status).toBe(400);
  expect((await boris.get(attachment.url)).body.equals(bytes)).toBe(true);
  expect((await stranger.get(attachment.url)).status).toBe(404);

  // The last index is 99999, so this range covers the final 10 bytes.
  const part = await boris.get(attachment.url, { Range: 'bytes=99990-' });
  expect(part.status).toBe(206);
  expect(part.headers.get('content-range')).toBe('bytes 99990-99999/100000');
  expect(part.body.equals(bytes.subarray(-10))).toBe(true);

  // The first position after the end can't be satisfied, and the answer tells the full size.
  const beyond = await boris.get(attachment.url, { Range: 'bytes=100000-' });
  expect([beyond.status, beyond.headers.get('content-range')]).toEqual([416, 'bytes */100000']);
  const described = await boris.request('HEAD', attachment.url);
  expect([described.status, described.headers.get('content-length')]).toEqual([200, '100000']);

  // A player without a session can use this address. It fails with 403 once its last character is
  // changed, and the plain address still demands a sign-in.
  const { mediaUrl } = (await boris.get(`${attachment.url}/media-authorization`)).body;
  const player = new TestClient(service.origin);
  expect((await player.get(mediaUrl)).status).toBe(200);
  expect((await player.get(mediaUrl.replace(/.$/, '_'))).status).toBe(403);
  expect((await player.get(attachment.url)).status).toBe(401);

  await anna.delete(`/chats/${chatId}/messages/${sent.body.messageId}`);
  expect((await boris.get(attachment.url)).status).toBe(404);
  // The row is gone at once, but the stored file is deleted without anybody waiting for it.
  await vi.waitFor(() => expect(storedObjects()).toBe(0));
});

it('refuses what is too large after reading it, and keeps nothing of it', async () => {
  // One byte more than 25 MiB.
  const tooLarge = form(new Uint8Array(26_214_401), 'application/zip', {});
  const answer = await anna.post(`/chats/${chatId}/attachments`, tooLarge);
  expect(answer.status).toBe(413);
  await vi.waitFor(() => expect(storedObjects()).toBe(0));
});

it('joins a file out of parts that arrive in any order and more than once', async () => {
  // This size makes two parts, the second with only 1000 bytes.
  const bytes = randomBytes(8 * 1024 * 1024 + 1000);
  const start = await anna.post(`/chats/${chatId}/attachments/multipart`, {
    originalName: 'фильм.mp4',
    mimeType: 'video/mp4',
    size: bytes.length,
    displayMode: 'media',
  });
  const { attachmentId, partSize, uploadUrls } = start.body;
  const put = async ({ partNumber, url }: { partNumber: number; url: string }, content?: Buffer) => {
    // Part numbers start at 1. The last slice simply ends with the buffer.
    const part = content ?? bytes.subarray((partNumber - 1) * partSize, partNumber * partSize);
    const answer = await anna.request('PUT', url, part, { 'Content-Type': 'application/octet-stream' });
    return { status: answer.status, partNumber, eTag: answer.headers.get('etag') };
  };
  const [first, second] = uploadUrls;
  // One byte short of what the second part must have.
  expect((await put(second, randomBytes(999))).status).toBe(400);
  // The length is right and the content isn't, so the upload succeeds. The next one replaces it,
  // which leaves this ETag outdated for the check below.
  const wrong = await put(second, randomBytes(1000));
  // The second part is sent first; reversing the results puts them back in the order of their
  // numbers.
  const parts = [await put(second), await put(first)].reverse();
  const asBytes = { 'Content-Type': 'application/octet-stream' };
  // Even a member of the chat can't add to somebody else's upload.
  expect((await boris.request('PUT', first.url, bytes.subarray(0, 10), asBytes)).status).toBe(404);

  const complete = (list: object[]) =>
    anna.post(`/attachments/${attachmentId}/multipart/complete`, { parts: list });
  // A list without the second part is refused, and so is one with the outdated ETag.
  expect((await complete([parts[0] as object])).status).toBe(400);
  expect((await complete([parts[0] as object, wrong])).status).toBe(400);
  // The spy still calls the real method and only counts.
  const joining = vi.spyOn(service.service.objects, 'join');
  // Three requests at once must share a single join and get the same answer, as must a fourth that
  // comes after it.
  const [{ attachment }, ...repeated] = (
    await Promise.all([complete(parts), complete(parts), complete(parts)])
  ).map(({ body }) => body);
  expect([...repeated, (await complete(parts)).body]).toEqual(Array(3).fill({ attachment }));
  // The first one removes the parts, so another could not read them any more.
  expect(joining).toHaveBeenCalledOnce();

  const sha = (content: Buffer) => createHash('sha256').update(content).digest('hex');
  // Comparing hashes keeps megabytes of content out of a failure message.
  expect(sha((await anna.get(attachment.playbackUrl)).body)).toBe(sha(bytes));
  // Only the joined file is left; the parts are gone.
  expect(storedObjects()).toBe(1);
  // This also removes an upload that is already complete.
  expect((await anna.delete(`/attachments/${attachmentId}/multipart`)).status).toBe(200);
  await vi.waitFor(() => expect(storedObjects()).toBe(0));
});

it('shows avatars to everybody who has their address, and takes pictures only', async () => {
  const png = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex');
  const upload = (bytes: Uint8Array<ArrayBuffer>) => {
    // Both uploads claim to be PNG, so the refusal below can only come from the content.
    const data = new FormData();
    data.append('file', new Blob([bytes], { type: 'image/png' }), 'я.png');
    return anna.post('/users/me/avatar', data);
  };
  const { avatarUrl } = (await upload(png)).body;
  // This client never registered, and the picture is small enough for an invitation.
  const shown = await new TestClient(service.origin).get(`${avatarUrl}?preview=invite`);
  expect([shown.headers.get('content-type'), shown.body.equals(png)]).toEqual(['image/png', true]);
  expect((await upload(Buffer.from('<svg onload="alert(1)">'))).body.message).toBe(
    'Avatar must be a genuine JPEG, PNG, WebP or GIF image',
  );
  expect((await anna.delete('/users/me/avatar')).body.avatarUrl).toBeNull();
  expect((await anna.get(avatarUrl)).status).toBe(404);
});
