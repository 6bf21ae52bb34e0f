/*
 * Builds the desktop application's adapter by copying the host's bridge and adding the
 * capabilities. Only `saveAttachment` gets a path of its own, on which encrypted files are opened
 * in the page before the host writes them.
 */
import { isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import type { DesktopApi } from '../../src/bridge/desktop-api';
import { fetchAttachmentBlob } from '../content/fetch-attachment-blob';
import { savedFileName } from '../content/media-files';
import type { PlatformAdapter } from './platform';

/** The bridge to the host does nearly everything under the same names. */
export function createPlatformAdapter(bridge: DesktopApi | undefined): PlatformAdapter {
  // The adapter at the end of the module is built at import, so in an ordinary browser the import
  // itself fails here.
  if (!bridge) throw new Error('The page was opened outside the application');
  // Capturing system audio and controlling the output are offered on Windows alone.
  const windows = bridge.platform === 'win32';
  // The spread stands first, so that the members after it replace those of the bridge.
  return {
    ...bridge,
    capabilities: {
      kind: 'electron',
      secureSessionStorage: true,
      browserCookieSession: false,
      notifications: true,
      clipboard: true,
      attachmentDownloads: true,
      directUploads: true,
      externalLinks: true,
      screenSharing: true,
      displaySourcePicker: true,
      systemAudioCapture: windows,
      separateStreamViewer: true,
      separateImageViewer: true,
      systemSounds: true,
      audioOutputControl: windows,
      globalKeybindings: true,
      windowLifecycle: true,
      updater: true,
      autostart: true,
      tray: true,
    },
    /** The host downloads plain attachments itself; the keys of encrypted ones never leave the page. */
    async saveAttachment(url, suggestedName) {
      if (!isCryptoAttachmentUrl(url)) return bridge.saveAttachment(url, suggestedName);
      const file = await fetchAttachmentBlob(url, bridge.getToken());
      const name = savedFileName(file, suggestedName);
      // The host gets decrypted bytes and a name that fits their type, but neither address nor
      // key.
      return bridge.saveDecryptedAttachment(new Uint8Array(await file.arrayBuffer()), name);
    },
  };
}

export const platformAdapter = createPlatformAdapter((globalThis as { desktopApi?: DesktopApi }).desktopApi);
