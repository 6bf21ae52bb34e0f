/*
 * Gives the meeting chat its own media services, which fetch pictures from the meetings service.
 * Addresses are built by `chatPictureUrl` and cut back to a path before the request. The cache and
 * `save` both go through `load`, which turns a refusal into an error.
 */
import { unlessSilent } from '@nadri/api-client/unless-silent';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { AttachmentBlobCache } from '../../attachments/blobs/attachment-blob-cache';
import type { MediaServices } from '../../attachments/media-services';
import { VideoElementPool } from '../../attachments/video/video-element-pool';
import type { ServiceFetch } from '../../content/fetch-attachment-blob';
import { saveBlob } from '../../platform/browser/save-blob';
import { fetchFromMeetings, refusal } from '../meeting-request';

const MEETINGS = `${API_ORIGIN}/meetings`;

/**
 * The id is encoded so that it stays one path segment: `a/b` becomes `a%2Fb`.
 */
export const chatPictureUrl = (link: string, messageId: string): string =>
  `${MEETINGS}/${link}/chat/${encodeURIComponent(messageId)}/image`;

/** Loads the chat's pictures with the leave token, since guests have no account. */
export class ChatPictures implements MediaServices {
  readonly blobs = new AttachmentBlobCache({ load: (...request) => this.load(...request) });
  readonly videos = new VideoElementPool();
  readonly inBrowser = true;
  readonly openViewerWindow = null;

  constructor(private readonly leaveToken: string) {}

  /**
   * Expects an address that starts with `MEETINGS`, which is cut off by length without a check.
   * Must be declared before `fetch`, whose initializer reads it.
   */
  private readonly fetchPicture: ServiceFetch = (url, { signal = null }) =>
    fetchFromMeetings(url.slice(MEETINGS.length), this.leaveToken, { signal });

  readonly fetch: MediaServices['fetch'] = unlessSilent(this.fetchPicture);

  /**
   * Loads the picture anew rather than from `blobs`. The file's ending comes from the type:
   * `image/png` gives `nadri-meeting.png`.
   */
  async save(url: string): Promise<boolean> {
    const picture = await this.load(url);
    saveBlob(picture, `nadri-meeting.${picture.type.split('/').at(-1)}`);
    return true;
  }

  private async load(url: string, signal?: AbortSignal, silenceMs?: number): Promise<Blob> {
    const response = await unlessSilent(this.fetchPicture, silenceMs)(url, { signal });
    if (!response.ok) throw await refusal(response, 'Изображение недоступно');
    return response.blob();
  }
}
