/*
 * Turns the attachments of a message into tiles and opens the viewer from them. A picture whose
 * attachment states no valid size reports its natural one after loading; that is kept by id,
 * merged into the items, and so changes the layout. Each tile passes the viewer the list of all
 * the attachments with its own id, so the order there is that of the message.
 */
import { ImageOff } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { isImageMimeType } from '../../content/media-files';
import type { MessageAttachment } from '../../content/register-encrypted-attachment';
import type { AttachmentViewProps } from '../attachment-view';
import { useAuthorizedBlobUrl } from '../blobs/use-authorized-blob-url';
import { useNearScreen } from '../blobs/use-near-screen';
import { fitPreviewSize, type Size, validMediaSize } from '../media-sizes';
import { VideoAttachment } from '../video/video-attachment';
import { useOpenMedia } from '../viewer/media-viewer-host';
import { toViewerMedia, type ViewerMediaItem } from '../viewer/viewer-media';
import { AdaptiveImageAlbum } from './adaptive-image-album';
import styles from './attachment-album.module.css';

/**
 * Holds the place of a single picture until its size is known.
 */
const UNKNOWN_SIZE: Size = { width: 240, height: 180 };
const MOST_HEIGHT = 680;

/** The pictures and videos of a message: a single one in its own shape, several as an album. */
export function AttachmentAlbum({ attachments }: Pick<AttachmentViewProps, 'attachments'>) {
  const openMedia = useOpenMedia();
  // Natural sizes by attachment id, only for pictures that came without a valid size.
  const [measured, setMeasured] = useState<Readonly<Record<string, Size>>>({});
  const viewerMedia = useMemo(() => attachments.map(toViewerMedia), [attachments]);
  // Spreading an undefined size adds nothing, so an attachment of unknown size goes to the layout
  // just as it came.
  const items = useMemo(
    () => attachments.map((attachment) => ({ ...attachment, ...sizeOf(attachment, measured) })),
    [attachments, measured],
  );

  // Shared by the single view and the album; isAlone matters only to videos, which fit themselves
  // differently there.
  const tileOf = (attachment: MessageAttachment, isAlone: boolean) => {
    if (!isImageMimeType(attachment.mimeType)) {
      return (
        <VideoAttachment attachment={attachment} viewerMedia={viewerMedia} fit={isAlone ? 'tile' : 'box'} />
      );
    }
    const { id } = attachment;
    return (
      <ImageTile
        item={viewerMedia.find((item) => item.id === id)!}
        onOpen={(opener) => void openMedia(viewerMedia, id, opener)}
        onNaturalSize={(size) => {
          // Stores a size once for each id. A picture with a valid size of its own never causes
          // another drawing here.
          if (!validMediaSize(attachment) && !measured[id]) setMeasured((all) => ({ ...all, [id]: size }));
        }}
      />
    );
  };

  const [only] = items;
  if (only && items.length === 1) {
    // A size measured after loading counts here too, as it was merged into the item. Before that
    // the box is 240 by 180, a ratio of 4 to 3.
    const size = validMediaSize(only);
    const { width, height } = size ? fitPreviewSize(size) : UNKNOWN_SIZE;
    // A video alone gets no width or ratio from here; these are left to VideoAttachment and the
    // styles.
    if (!isImageMimeType(only.mimeType)) return <div className={styles.single}>{tileOf(only, true)}</div>;
    return (
      <div className={styles.single} style={{ width, aspectRatio: `${width} / ${height}` }}>
        {tileOf(only, true)}
      </div>
    );
  }
  const hasVideos = items.some(({ mimeType }) => !isImageMimeType(mimeType));
  return (
    <AdaptiveImageAlbum
      items={items}
      maxHeight={MOST_HEIGHT}
      ariaLabel={
        hasVideos ? `Медиаблок из ${items.length} вложений` : `Альбом из ${items.length} изображений`
      }
      renderTile={(attachment) => tileOf(attachment, false)}
    />
  );
}

/**
 * The size that the attachment states comes before the measured one, so loading does not shift a
 * layout that was right from the start.
 */
function sizeOf(attachment: MessageAttachment, measured: Readonly<Record<string, Size>>): Size | undefined {
  return validMediaSize(attachment) ?? measured[attachment.id];
}

interface ImageTileProps {
  item: ViewerMediaItem;
  onOpen: (opener: HTMLElement) => void;
  onNaturalSize?: (size: Size) => void;
}

/** A picture that fills its box and is loaded only near the screen. */
export function ImageTile({ item, onOpen, onNaturalSize }: ImageTileProps) {
  const tile = useRef<HTMLDivElement>(null);
  const { blobUrl, error } = useAuthorizedBlobUrl(item.originalUrl, useNearScreen(tile));
  // Keeps the address that failed, not a mere flag: when the blob gets a new address, the two
  // differ and the picture is tried again.
  const [brokenUrl, setBrokenUrl] = useState<string | null>(null);
  // Without the check for null, a tile that has no address yet would count as broken, since both
  // values start as null.
  const isBroken = blobUrl !== null && blobUrl === brokenUrl;
  return (
    <div ref={tile} className={styles.tile} data-loading={!blobUrl && !error}>
      {blobUrl && !isBroken && (
        <button
          type="button"
          aria-label={`Открыть ${item.alt}`}
          data-message-gesture-surface=""
          onClick={(event) => onOpen(event.currentTarget)}
        >
          <img
            src={blobUrl}
            alt=""
            draggable={false}
            decoding="async"
            onError={() => setBrokenUrl(blobUrl)}
            onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
              onNaturalSize?.({ width, height })
            }
          />
        </button>
      )}
      {(error || isBroken) && (
        <span className={styles.failure}>
          <ImageOff size={24} aria-hidden="true" />
          <span className="visually-hidden">Ошибка загрузки превью</span>
        </span>
      )}
    </div>
  );
}
