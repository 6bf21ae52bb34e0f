// Prints the cost of archives of growing size. Run with: npx tsx packages/shared/benchmarks/chunked-archive.ts
import { type ArchiveBinding, openArchive, sealArchive } from '../src/e2ee/chunked-archive';
import { b64, randomBytes } from '../src/e2ee/encoding';

const MEGABYTE = 1024 * 1024;
const SIZES = [25, 50, 100, 200];
const MESSAGES_PER_CHAT = 5000;

const binding: ArchiveBinding = {
  formatVersion: 3,
  purpose: 'recovery',
  userId: crypto.randomUUID(),
  version: 1,
  archiveId: crypto.randomUUID(),
};
const key = b64(randomBytes(32));

/** Chats as in an account's record, until their texts reach the size. */
function makeContent(bytes: number) {
  const historyByChat: Record<string, unknown[]> = {};
  const text = 'Обычное сообщение обычной длины, каких в истории большинство. '.repeat(4);
  // Counted in UTF-8, where each Cyrillic letter takes two bytes: the repeated text has 456 bytes.
  const textBytes = new TextEncoder().encode(text).length;
  for (let written = 0; written < bytes; ) {
    const messages: unknown[] = [];
    // For 25 MB this makes 57,488 messages: eleven full chats and a twelfth with 2,488.
    for (let sequence = 1; sequence <= MESSAGES_PER_CHAT && written < bytes; sequence++) {
      messages.push({
        messageId: crypto.randomUUID(),
        textSource: `${sequence} ${text}`,
        contentFormat: 'plain',
        senderUserId: binding.userId,
        sequence,
        createdAt: '2026-01-01T00:00:00.000Z',
      });
      // Only the repeated text counts, not ids or other fields. The archive is therefore larger
      // than the size asked for, and the output prints its measured size.
      written += textBytes;
    }
    historyByChat[crypto.randomUUID()] = messages;
  }
  return { historyByChat };
}

const seconds = (since: number) => ((performance.now() - since) / 1000).toFixed(2);

for (const size of SIZES) {
  const content = makeContent(size * MEGABYTE);
  const stored: Uint8Array[] = [];
  let start = performance.now();
  const { manifest, plaintextBytes } = await sealArchive(key, binding, content, async ({ index }, bytes) => {
    // Stored by index, so opening finds each chunk whatever order they were written in. Keeping
    // them in memory leaves the disk out of the times.
    stored[index] = bytes;
  });
  // Has to be computed before start is set again for the opening.
  const sealing = seconds(start);
  start = performance.now();
  await openArchive(key, binding, manifest, async ({ index }) => stored[index]!);
  const megabytes = Math.round(plaintextBytes / MEGABYTE);
  console.log(`${megabytes} MB: sealed in ${sealing} s, opened in ${seconds(start)} s`);
}
