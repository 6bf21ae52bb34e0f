/*
 * Runs History.sharedLocal over three stored messages, two of whose photos use the same object id
 * with different keys. The stored messages pass through the real validation and grouping, and only
 * the later of the two conflicting photos may come out as missing.
 */
import { clearAttachmentRegistry } from '@nadri/shared/e2ee/attachment-registry';
import { expect, test, vi } from 'vitest';
import { History } from './history';

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;

test("a file that claims another one's place costs a chat none of its other materials", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  clearAttachmentRegistry();
  const photo = (object: number, key: string) => ({
    ...{ chatId: id(1), objectId: id(object), algorithm: 'secretstream-xchacha20poly1305' },
    ...{ formatVersion: 1, chunkFormatVersion: 1, fileKey: `${key.repeat(43)}=`, header: 'A'.repeat(32) },
    ...{ plaintextSize: 1, plaintextSha256: 'a'.repeat(64), ciphertextSize: 18 },
    ...{ ciphertextSha256: 'b'.repeat(64), originalName: 'a.png', mimeType: 'image/png' },
    ...{ type: 'image', displayMode: 'media' },
  });
  // m0 takes object 2 with key A, m1 takes object 2 again with key B, and m2 has object 3.
  const messages = [photo(2, 'A'), photo(2, 'B'), photo(3, 'A')].map((one, minute) => ({
    ...{ messageId: `m${minute}`, senderUserId: id(9), textSource: '', attachments: [one] },
    createdAt: `2026-01-01T00:0${minute}:00.000Z`,
  }));
  const link = { baseUrl: '', store: { get_history: async () => ({ messages }) } };
  const shared = await new History(link as never, {} as never, {} as never).sharedLocal(id(1), 'photos');
  // Newest first: m1 came second to object 2, so it alone is marked, while m0 keeps its file.
  expect(shared.map((item) => [item.messageId, 'missingAt' in item && !!item.missingAt])).toEqual([
    ['m2', false],
    ['m1', true],
    ['m0', false],
  ]);
});
