import type { PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import { b64, unb64 } from '@nadri/shared/e2ee/encoding';
import type { EntryChanges } from './browser-records';
import { readEntry } from './identity-database';

const keyOf = (userId: string, objectId: string) => `attachment:${userId}:${objectId}`;

/** The upload as the record keeps it, with its objects' bytes as entries of their own. */
export function separateObjects(
  userId: string,
  upload: PendingAttachmentUpload,
): { upload: PendingAttachmentUpload; added: NonNullable<EntryChanges['added']> } {
  const added = upload.objects.map(({ envelope, ciphertext }) => {
    const bytes = unb64(ciphertext);
    if (bytes.length !== envelope.ciphertextSize) throw new Error('SECURITY_ATTACHMENT_PENDING_SIZE');
    return [keyOf(userId, envelope.objectId), bytes] as const;
  });
  const objects = upload.objects.map((object) => ({ ...object, ciphertext: '' }));
  return { upload: { ...upload, objects }, added };
}

/** The upload with its objects' bytes. One that is gone is empty, so that the message can still be cancelled. */
export async function readObjects(
  userId: string,
  upload: PendingAttachmentUpload,
): Promise<PendingAttachmentUpload> {
  const objects = await Promise.all(
    upload.objects.map(async ({ envelope, ciphertext }) => {
      if (ciphertext) return { envelope, ciphertext };
      const bytes = await readEntry(keyOf(userId, envelope.objectId));
      return { envelope, ciphertext: bytes instanceof Uint8Array ? b64(bytes) : '' };
    }),
  );
  return { ...upload, objects };
}

export const objectKeys = (userId: string, upload: PendingAttachmentUpload): string[] =>
  upload.objects.map(({ envelope }) => keyOf(userId, envelope.objectId));
