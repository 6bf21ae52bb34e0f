import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import { flushFolder, unlessMissing, writeFlushed } from './durable-file';

/** The encrypted objects of an attachment message that waits to be sent; the record keeps only their envelopes. */
export class PendingUploadFiles {
  constructor(
    private readonly root: string,
    private readonly userId: string,
  ) {}

  uploadPath(objectId: string): string {
    return join(this.root, uploadFileName(this.userId, objectId));
  }

  /** Writes the objects and gives the upload as the record keeps it, which must be written only afterwards. */
  async write(upload: PendingAttachmentUpload): Promise<PendingAttachmentUpload> {
    await mkdir(this.root, { recursive: true });
    for (const { envelope, ciphertext } of upload.objects) {
      const bytes = Buffer.from(ciphertext, 'base64');
      if (bytes.length !== envelope.ciphertextSize) throw new Error('SECURITY_ATTACHMENT_PENDING_SIZE');
      await writeFlushed(this.uploadPath(envelope.objectId), bytes);
    }
    await flushFolder(this.root);
    return { ...upload, objects: upload.objects.map((object) => ({ ...object, ciphertext: '' })) };
  }

  /** The upload with its objects' bytes. One whose file is gone is empty, so that the message can still be cancelled. */
  async read(upload: PendingAttachmentUpload): Promise<PendingAttachmentUpload> {
    const objects: PendingAttachmentUpload['objects'] = [];
    for (const { envelope, ciphertext } of upload.objects) {
      const read = () => readFile(this.uploadPath(envelope.objectId), 'base64');
      objects.push({ envelope, ciphertext: ciphertext || ((await unlessMissing(read)) ?? '') });
    }
    return { ...upload, objects };
  }

  /** What can't be deleted now is left to the next sweep. */
  async remove(upload: PendingAttachmentUpload): Promise<void> {
    await Promise.allSettled(
      upload.objects.map(async ({ envelope }) => rm(this.uploadPath(envelope.objectId), { force: true })),
    );
  }
}

export function uploadFileName(userId: string, objectId: string): string {
  if (!isLooseId(objectId)) throw new Error('SECURITY_ATTACHMENT_OBJECT');
  return `upload-${userId}-${objectId}.cipher`;
}
