/*
 * Hands the upload queue's state and actions to components through React context; the hook throws
 * at once where no provider is above the caller.
 */
import { createContext, useContext } from 'react';
import type { AttachmentUploadQueue } from './attachment-upload-queue';

/** What a conversation needs of the account's uploads. */
export type Uploads = Pick<AttachmentUploadQueue, 'state' | 'cancel' | 'retryFile' | 'removeFile'>;

export const UploadsContext = createContext<Uploads | null>(null);

export function useUploads(): Uploads {
  const uploads = useContext(UploadsContext);
  if (!uploads) throw new Error('This element belongs inside the workspace');
  return uploads;
}
