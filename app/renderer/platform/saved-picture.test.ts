/*
 * Encrypts a small WebP blob whose original name ends in ".JPG", saves it through the adapter and
 * checks the name that the bridge receives.
 */
import { API_ORIGIN } from '@nadri/shared/configuration';
import { encryptAttachment } from '@nadri/shared/e2ee/attachment-encryption';
import { attachmentRegistry } from '@nadri/shared/e2ee/attachment-registry';
import { expect, test, vi } from 'vitest';

// Has to precede the dynamic import: a static one would be hoisted and load the module before the
// global exists.
vi.stubGlobal('desktopApi', { platform: 'linux' });
const { createPlatformAdapter } = await import('./desktop-platform');

test('a re-encoded picture is saved under a name that other programs can open', async () => {
  const chatId = '11111111-1111-4111-8111-111111111111';
  const { envelope, ciphertext } = await encryptAttachment(new Blob(['RIFF…WEBP']), {
    chatId,
    originalName: 'Утро.JPG',
    mimeType: 'image/webp',
    type: 'image',
    displayMode: 'media',
  });
  const url = `${API_ORIGIN}/crypto/chats/${chatId}/attachments/${envelope.objectId}`;
  attachmentRegistry.set(url, envelope);
  const headers = { 'Content-Length': String(ciphertext.size) };
  // Builds a new Response for each call, since a body can be read only once.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response(ciphertext, { headers }));
  const saveDecryptedAttachment = vi.fn(async (_bytes: Uint8Array, _name: string) => ({ saved: true }));
  const bridge = { platform: 'linux', getToken: () => 'token', saveDecryptedAttachment };
  await createPlatformAdapter(bridge as never).saveAttachment(url, 'Утро.JPG');
  // Index 1 is the name; the bytes come first.
  expect(saveDecryptedAttachment.mock.calls[0]?.[1]).toBe('Утро.webp');
});
