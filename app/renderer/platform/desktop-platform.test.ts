import { API_ORIGIN } from '@nadri/shared/configuration';
import { encryptAttachment } from '@nadri/shared/e2ee/attachment-encryption';
import { attachmentRegistry, clearAttachmentRegistry } from '@nadri/shared/e2ee/attachment-registry';
import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopApi } from '../../src/bridge/desktop-api';

// Has to come before the import below, since the module builds its adapter while loading and
// throws without a bridge. A static import would be hoisted above this line.
vi.stubGlobal('desktopApi', { platform: 'linux' });
const { createPlatformAdapter, platformAdapter } = await import('./desktop-platform');

const CHAT = '11111111-1111-4111-8111-111111111111';

/**
 * Only the members a test needs, which also override the defaults; the cast hides the rest.
 */
function bridge(members: Record<string, unknown>) {
  return { platform: 'linux', getToken: () => 'token', ...members } as unknown as DesktopApi;
}

// The registry is shared by the whole module, so an envelope left behind would let a later test
// decrypt without registering its own.
afterEach(() => {
  clearAttachmentRegistry();
  vi.restoreAllMocks();
});

test('the page works through the bridge that it was given', () => {
  expect(platformAdapter.capabilities).toMatchObject({ kind: 'electron', systemAudioCapture: false });
  expect(createPlatformAdapter(bridge({ platform: 'win32' })).capabilities).toMatchObject({
    systemAudioCapture: true,
    audioOutputControl: true,
  });
  expect(() => createPlatformAdapter(undefined)).toThrow();
});

/**
 * Encrypts a text for real and builds the address under which the page recognises an encrypted
 * attachment. The envelope is not registered here, so a test can try the address without its key
 * first.
 */
async function encrypt(text: string, originalName: string, mimeType: string) {
  const type = mimeType.startsWith('image/') ? 'image' : 'file';
  const { envelope, ciphertext } = await encryptAttachment(new Blob([text]), {
    chatId: CHAT,
    originalName,
    mimeType,
    type,
    displayMode: type === 'image' ? 'media' : 'file',
  });
  const url = `${API_ORIGIN}/crypto/chats/${CHAT}/attachments/${envelope.objectId}`;
  // A new response for each call, because a body can be read only once. The size can be given
  // falsely: `answer(1)` announces one byte for a longer ciphertext.
  const answer = (size = ciphertext.size) =>
    new Response(ciphertext, { headers: { 'Content-Length': String(size) } });
  return { url, envelope, answer };
}

test('an encrypted attachment is opened in the page, a plain one is left to the host', async () => {
  const saveAttachment = vi.fn(async () => ({ saved: true }));
  const saveDecryptedAttachment = vi.fn(async (_bytes: Uint8Array, _name: string) => ({ saved: true }));
  const adapter = createPlatformAdapter(bridge({ saveAttachment, saveDecryptedAttachment }));
  await adapter.saveAttachment('https://api.test/attachments/1', 'a.txt');
  expect(saveAttachment).toHaveBeenCalledWith('https://api.test/attachments/1', 'a.txt');

  const { url, envelope, answer } = await encrypt('тайна', 'b.txt', 'text/plain');
  // The address is recognised as encrypted, but no envelope is registered: the page refuses
  // instead of leaving ciphertext to the host.
  await expect(adapter.saveAttachment(url, 'b.txt')).rejects.toThrow('SECURITY_ATTACHMENT_KEY_UNAVAILABLE');

  attachmentRegistry.set(url, envelope);
  const download = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => answer());
  await adapter.saveAttachment(url, 'b.txt');
  const [bytes, name] = saveDecryptedAttachment.mock.calls[0]!;
  expect([new TextDecoder().decode(bytes), name]).toEqual(['тайна', 'b.txt']);
  const headers = new Headers(download.mock.calls[0]?.[1]?.headers);
  // The token comes from the bridge's `getToken`.
  expect(headers.get('Authorization')).toBe('Bearer token');

  // The announced length no longer fits the envelope, and the download is refused.
  download.mockImplementation(async () => answer(1));
  await expect(adapter.saveAttachment(url, 'b.txt')).rejects.toThrow('SECURITY_ATTACHMENT_SIZE');
});

// The name says JPG but the content is declared as image/webp, so the ending follows the type and
// 'Утро' stays.
test('a re-encoded picture is saved under a name that other programs can open', async () => {
  const saveDecryptedAttachment = vi.fn(async (_bytes: Uint8Array, _name: string) => ({ saved: true }));
  const { url, envelope, answer } = await encrypt('RIFF…WEBP', 'Утро.JPG', 'image/webp');
  attachmentRegistry.set(url, envelope);
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => answer());
  await createPlatformAdapter(bridge({ saveDecryptedAttachment })).saveAttachment(url, 'Утро.JPG');
  expect(saveDecryptedAttachment.mock.calls[0]?.[1]).toBe('Утро.webp');
});
