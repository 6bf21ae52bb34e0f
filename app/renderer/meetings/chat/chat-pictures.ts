import { API_ORIGIN } from '@nadri/shared/configuration';
import { AttachmentBlobCache } from '../../attachments/blobs/attachment-blob-cache';
import type { MediaServices } from '../../attachments/media-services';
import { VideoElementPool } from '../../attachments/video/video-element-pool';
import { unlessSilent } from '../../content/fetch-attachment-blob';
import { saveBlob } from '../../platform/browser/save-blob';
import { fetchFromMeetings, refusal } from '../meeting-request';

const MEETINGS = `${API_ORIGIN}/meetings`;

export const chatPictureUrl = (link: string, messageId: string): string =>
  `${MEETINGS}/${link}/chat/${encodeURIComponent(messageId)}/image`;

/** Loads the chat's pictures with the leave token, since guests have no account. */
export class ChatPictures implements MediaServices {
  readonly blobs = new AttachmentBlobCache({ load: (url, signal) => this.load(url, signal) });
  readonly videos = new VideoElementPool();
  readonly inBrowser = true;
  readonly openViewerWindow = null;

  constructor(private readonly leaveToken: string) {}

  readonly fetch: MediaServices['fetch'] = unlessSilent((url, { signal = null }) =>
    fetchFromMeetings(url.slice(MEETINGS.length), this.leaveToken, { signal }),
  );

  async save(url: string): Promise<boolean> {
    const picture = await this.load(url);
    saveBlob(picture, `nadri-meeting.${picture.type.split('/').at(-1)}`);
    return true;
  }

  private async load(url: string, signal?: AbortSignal): Promise<Blob> {
    const response = await this.fetch(url, signal ? { signal } : {});
    if (!response.ok) throw await refusal(response, 'Изображение недоступно');
    return response.blob();
  }
}
