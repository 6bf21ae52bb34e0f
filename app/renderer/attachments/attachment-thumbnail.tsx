import { API_ORIGIN } from '@nadri/shared/configuration';
import { attachmentRegistry, isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import { File as FileIcon, Image as ImageIcon } from 'lucide-react';
import { useState } from 'react';
import { absoluteApiUrl } from '../core/service-url';
import styles from './attachment-thumbnail.module.css';
import { useAuthorizedBlobUrl } from './blobs/use-authorized-blob-url';

/** Quotes are written by peers: loading another address would reveal to its owner who reads the message. */
function isKnownAddress(url: string): boolean {
  if (isCryptoAttachmentUrl(url)) return attachmentRegistry.get(url) !== undefined;
  if (!URL.canParse(url)) return false;
  const { origin, pathname } = new URL(url);
  return origin === new URL(API_ORIGIN).origin && pathname.startsWith('/attachments/');
}

interface AttachmentThumbnailProps {
  /** The picture to show; without one there is an icon. */
  url: string | null | undefined;
  isPicture: boolean;
  className?: string;
}

/** A small square picture beside the attachment's description. */
export function AttachmentThumbnail({ url, isPicture, className }: AttachmentThumbnailProps) {
  const address = absoluteApiUrl(url);
  const { blobUrl } = useAuthorizedBlobUrl(address && isKnownAddress(address) ? address : null);
  const [brokenUrl, setBrokenUrl] = useState<string | null>(null);
  const Icon = isPicture ? ImageIcon : FileIcon;
  return (
    <span className={[styles.thumbnail, className].filter(Boolean).join(' ')} aria-hidden="true">
      {blobUrl && blobUrl !== brokenUrl ? (
        <img src={blobUrl} alt="" draggable={false} onError={() => setBrokenUrl(blobUrl)} />
      ) : (
        <Icon size={18} />
      )}
    </span>
  );
}
