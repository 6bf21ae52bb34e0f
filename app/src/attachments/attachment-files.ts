import { createReadStream } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import type { PageDownload } from '@nadri/desktop-platform/platform';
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

/** Of a part, the system still sends megabytes after it has taken the last byte from us. */
const SILENCE_MS = 10 * 60_000;

/** Moves the bytes of attachments between the service, the main page and the user's disk. */
export class AttachmentFiles implements AttachmentService {
  private readonly activeUploads = new Map<string, AbortController>();

  constructor(
    private readonly context: Pick<
      HostContext,
      'platform' | 'apiOrigin' | 'accessToken' | 'mainWindow' | 'quitReason'
    >,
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

  async saveDownload({ name, file }: PageDownload): Promise<void> {
    try {
      await this.saveWith(name, (path) => {
        const saved = file.then((source) => saveFile(path, contentOf(source)));
        // A long recording takes its time, and nothing on the screen tells of it.
        const unsubscribe = this.context.platform.app.onWillQuit(() => saved.catch(() => {}));
        return saved.finally(unsubscribe);
      });
    } catch (error) {
      // A quit closes the dialog.
      if (this.context.quitReason()) return;
      console.error('[Desktop] Failed to save a download', error);
      const parent = this.context.mainWindow();
      await this.context.platform.dialogs.message({
        title: 'Файл не сохранён',
        message: `Не удалось сохранить файл «${name}». Попробуйте ещё раз или выберите другую папку.`,
        buttons: ['OK'],
        defaultId: 0,
        cancelId: 0,
        ...(parent && { parent }),
      });
    }
  }

  async uploadPart({ requestId, url, body }: S3PartUploadRequest): Promise<string> {
    const address = new URL(url);
    if (!isAllowedPresignedUploadUrl(address)) throw new Error('Invalid presigned S3 URL');
    const cancellation = new AbortController();
    this.activeUploads.set(requestId, cancellation);
    try {
      const response = await putPart(address, body, cancellation.signal);
      response.resume();
      const status = response.statusCode ?? 0;
      // Also for a redirection: only this address was checked.
      if (status < 200 || status > 299) throw new Error(`S3 part upload failed with status ${status}`);
      const { etag } = response.headers;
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

/** Opened only when it is read: saving may fail before that. */
async function* contentOf(path: string): AsyncIterable<Uint8Array> {
  yield* createReadStream(path);
}

/** Not by `fetch`, which gives up after five minutes even while the part is on its way over a slow line. */
function putPart(address: URL, body: Uint8Array, signal: AbortSignal): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const headers = { 'Content-Length': body.length };
    const request = httpsRequest(address, { method: 'PUT', headers, signal, timeout: SILENCE_MS });
    request.on('timeout', () => request.destroy(new Error('S3 part upload timed out')));
    request.on('response', resolve).on('error', reject).end(body);
  });
}

export function isAllowedPresignedUploadUrl({ protocol, username, password }: URL): boolean {
  return protocol === 'https:' && !username && !password;
}
