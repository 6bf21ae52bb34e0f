/*
 * Brings together what an account's messages need for files, videos, uploads and link previews.
 * The constructor connects the caches and the queue to the account's services and the platform,
 * start ties them to realtime events, and the two forgetting methods empty them. The object itself
 * is the media service that the interface works with, so its functions have to work when passed
 * around alone.
 */
import type { PartUploader } from '@nadri/api-client';
import { unlessSilent } from '@nadri/api-client/unless-silent';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import { fetchLocalLinkPreview } from '@nadri/shared/e2ee/link-preview';
import { AttachmentBlobCache } from '../attachments/blobs/attachment-blob-cache';
import type { MediaServices } from '../attachments/media-services';
import { AttachmentUploadQueue } from '../attachments/uploads/attachment-upload-queue';
import { VideoElementPool } from '../attachments/video/video-element-pool';
import { readAttachmentBlob } from '../content/fetch-attachment-blob';
import type { AccountPart } from '../core/account-part';
import type { AccountServices } from '../core/account-services';
import type { RealtimeClient } from '../core/realtime-client';
import type { RealtimeEvents } from '../core/realtime-events';
import type { PlatformAdapter } from '../platform/platform';
import { retryAvatarPictures } from '../ui/avatar-picture';
import { clearLinkPreviewCache } from './link-preview/link-preview-cache';
import type { LinkPreviewServices } from './link-preview/link-preview-services';

interface Surroundings {
  readonly services: AccountServices;
  readonly platform: PlatformAdapter;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  readonly uploadPart: PartUploader;
  showError(text: string): void;
}

/** What the messages of one account show beside their words: files, also those on their way, and previews of links. */
export class AccountAttachments implements AccountPart, MediaServices {
  readonly blobs: AttachmentBlobCache;
  readonly videos = new VideoElementPool();
  readonly uploads: AttachmentUploadQueue;
  readonly fetch: MediaServices['fetch'];
  readonly inBrowser: boolean;
  readonly linkPreviews: LinkPreviewServices;
  /**
   * Null where the platform has no separate viewer window, so callers must check before calling
   * it.
   */
  readonly openViewerWindow: MediaServices['openViewerWindow'];

  constructor(private readonly surroundings: Surroundings) {
    const { services, platform } = surroundings;
    this.fetch = unlessSilent(services.fetch);
    this.inBrowser = platform.capabilities.kind === 'web';
    this.blobs = new AttachmentBlobCache({
      // Loading gets the account's plain fetch, not the wrapped one above, because the cache
      // passes a signal and a silence limit of its own for each load.
      load: (url, signal, silenceMs) => readAttachmentBlob(url, services.fetch, signal, silenceMs),
    });
    this.uploads = new AttachmentUploadQueue({
      chatsApi: services.chatsApi,
      uploadPart: surroundings.uploadPart,
    });
    this.linkPreviews = {
      getLinkPreview: (url) => services.chatsApi.getLinkPreview(url),
      // The platform's function is optional and would lose its this when handed over alone. It is
      // therefore bound where it exists and passed as undefined elsewhere.
      fetchLocalPreview: (url) =>
        fetchLocalLinkPreview(url, platform.fetchPreviewResource?.bind(platform), API_ORIGIN),
      openLink: (url) => platform.openExternal(url),
    };
    this.openViewerWindow = platform.capabilities.separateImageViewer
      ? (payload) => platform.openImageViewer(payload)
      : null;
  }

  /**
   * An arrow function, like showError, so that it keeps its this when taken off the object. It
   * resolves to whether the platform reports the file as saved, and a rejection goes on to the
   * caller.
   */
  readonly save = async (url: string, name: string): Promise<boolean> =>
    (await this.surroundings.platform.saveAttachment(url, name)).saved;

  readonly showError = (text: string): void => this.surroundings.showError(text);

  /**
   * Returns the function that undoes it. Both handlers are kept in constants because off needs the
   * same functions that on was given. A second start without that undo would handle events twice.
   */
  start(): () => void {
    const { realtime } = this.surroundings;
    // Downloads and avatars that failed get another try as soon as realtime reports that it is
    // ready.
    const connected = () => {
      this.blobs.retryFailed();
      retryAvatarPictures();
    };
    // Ties an upload to the message the server has made of it. Messages without a client id are
    // skipped, as there is nothing to match them by.
    const arrived = ({ clientMessageId, messageId }: RealtimeEvents['message:new']) => {
      if (clientMessageId) this.uploads.acknowledge(clientMessageId, messageId);
    };
    realtime.on('realtime:ready', connected);
    realtime.on('message:new', arrived);
    return () => {
      realtime.off('realtime:ready', connected);
      realtime.off('message:new', arrived);
    };
  }

  /** The plain chats have been deleted permanently. */
  forgetPlainHistory(): void {
    this.uploads.cancelAll();
    // Before the pictures, which are needed to know what is encrypted.
    this.videos.clear((source) => isCryptoAttachmentUrl(source) || this.blobs.isEncryptedSource(source));
    this.blobs.clearLegacy();
    clearLinkPreviewCache();
  }

  /**
   * Empties everything, encrypted or not, so no source has to be looked up and the order matters
   * less than above. The realtime handlers stay; removing them is up to the function that start
   * returned.
   */
  async forget(): Promise<void> {
    this.uploads.cancelAll();
    this.videos.clear();
    this.blobs.clear();
    clearLinkPreviewCache();
  }
}
