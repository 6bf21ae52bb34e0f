import type {
  AttachmentSaveRequest,
  AttachmentSaveResult,
  DecryptedAttachmentSaveRequest,
  S3PartUploadRequest,
} from '../bridge/types';
import type { AttachmentService, HostContext } from '../host-services';
import { attachmentUrl, downloadAttachment } from './attachment-download';
import { askWhereToSave } from './save-dialog';
import { saveFile } from './save-file';

/** Moves the bytes of attachments between the service, the main page and the user's disk. */
export class AttachmentFiles implements AttachmentService {
  private readonly activeUploads = new Map<string, AbortController>();

  constructor(
    private readonly context: Pick<HostContext, 'platform' | 'apiOrigin' | 'accessToken' | 'mainWindow'>,
  ) {}

  async save({ url, suggestedName }: AttachmentSaveRequest): Promise<AttachmentSaveResult> {
    const { apiOrigin, accessToken } = this.context;
    const address = attachmentUrl(url, apiOrigin);
    if (!address) throw new Error('Недопустимый адрес вложения');
    return this.saveWith(suggestedName, (path) => downloadAttachment(address, path, accessToken));
  }

  saveDecrypted({ bytes, suggestedName }: DecryptedAttachmentSaveRequest): Promise<AttachmentSaveResult> {
    return this.saveWith(suggestedName, (path) => saveFile(path, bytes));
  }

  async uploadPart({ requestId, url, body }: S3PartUploadRequest): Promise<string> {
    const address = new URL(url);
    if (!isAllowedPresignedUploadUrl(address)) throw new Error('Invalid presigned S3 URL');
    const cancellation = new AbortController();
    this.activeUploads.set(requestId, cancellation);
    try {
      // Bytes, not a stream: the storage wants to know their number.
      const response = await fetch(address, {
        method: 'PUT',
        body: body as Uint8Array<ArrayBuffer>,
        signal: cancellation.signal,
        // Only this address was checked.
        redirect: 'manual',
      });
      await response.body?.cancel();
      if (!response.ok) throw new Error(`S3 part upload failed with status ${response.status}`);
      const etag = response.headers.get('ETag');
      if (!etag) throw new Error('S3 did not return ETag');
      return etag;
    } finally {
      if (this.activeUploads.get(requestId) === cancellation) this.activeUploads.delete(requestId);
    }
  }

  cancelPart(requestId: string): void {
    this.activeUploads.get(requestId)?.abort();
  }

  private async saveWith(
    suggestedName: string,
    write: (path: string) => Promise<void>,
  ): Promise<AttachmentSaveResult> {
    const { platform, mainWindow } = this.context;
    const filePath = await askWhereToSave(platform.dialogs, suggestedName, mainWindow());
    if (!filePath) return { saved: false };
    await write(filePath);
    return { saved: true, filePath };
  }
}

export function isAllowedPresignedUploadUrl({ protocol, username, password }: URL): boolean {
  return protocol === 'https:' && !username && !password;
}
