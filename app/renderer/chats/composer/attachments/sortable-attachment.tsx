/*
 * Draws a chosen file as a media tile, an audio row or a file row that can be dragged, moved by
 * buttons or removed. Each view registers with the drag area through the same hook and hands the
 * result to a shared set of controls. Nothing here changes the order: the callbacks report what
 * was asked, and the parent answers with new items and positions. The views therefore have to be
 * rendered inside its DndContext and SortableContext.
 */
import { useSortable } from '@dnd-kit/sortable';
import { ArrowDown, ArrowUp, GripVertical, ImageOff, VideoOff, X } from 'lucide-react';
import { useState } from 'react';
import { attachmentKindIcon } from '../../../attachments/attachment-kind-icon';
import { LocalAudioPlayer } from '../../../attachments/audio/local-audio-player';
import { useFileObjectUrl } from '../../../attachments/blobs/use-file-object-url';
import type { Size } from '../../../attachments/media-sizes';
import { isImageMimeType, isVideoFile } from '../../../content/media-files';
import { formatMaterialSize } from '../../../content/shared-material';
import { Button } from '../../../ui/button';
import { FileCard } from '../../../ui/file-card';
import styles from './sortable-attachment.module.css';
import type { SortableFile } from './sortable-files';

/** Tiles are dropped only among tiles of their own group. */
function useSortableAttachment({ sortableId, group }: { sortableId: string; group: string }) {
  // The group goes into the data because the dialog's collision detection compares it to find the
  // allowed places. The views do not apply the transform this returns, so tiles stay still while
  // the overlay moves.
  return useSortable({
    id: sortableId,
    data: { group },
    transition: null,
    // After a drop the files stand in their new places at once, without gliding there.
    animateLayoutChanges: () => false,
    resizeObserverConfig: { disabled: true },
  });
}

/**
 * The views pass this on whole to the controls, so a new field reaches them without further
 * changes.
 */
export interface RowActions {
  item: SortableFile;
  /** Within its group. */
  position: number;
  /**
   * Together with position it decides which buttons are disabled. With a total of 3, "up" is off
   * at position 0 and "down" at position 2; with a total of 1 the handle is off too.
   */
  total: number;
  /**
   * Disables all the controls, including removal. The dialog sets it while sending.
   */
  isLocked: boolean;
  /**
   * Minus one moves towards the start of the group, one towards its end.
   */
  onMove: (by: 1 | -1) => void;
  onRemove: () => void;
}

type Sortable = ReturnType<typeof useSortableAttachment>;

interface OrderControlsProps extends RowActions {
  /**
   * Comes from the view, because the hook's node ref belongs on the whole tile or row, and its
   * activator ref and listeners on the handle.
   */
  sortable: Sortable;
  /** Two rows of two buttons, over a picture. */
  compact?: boolean;
}

/**
 * Only the handle carries the drag listeners, so the other buttons and the players keep their own
 * clicks and keys. Its label and disabled state come after the spread attributes and thus win over
 * them.
 */
function AttachmentOrderControls(props: OrderControlsProps) {
  const { item, position, total, isLocked, onMove, onRemove, sortable, compact } = props;
  const { name } = item.file;
  return (
    <div className={styles.controls} data-compact={compact || undefined}>
      <Button
        small
        look="icon"
        className={styles.handle}
        ref={sortable.setActivatorNodeRef}
        {...sortable.attributes}
        {...sortable.listeners}
        aria-label={`Изменить порядок: ${name}`}
        disabled={isLocked || total < 2}
      >
        <GripVertical aria-hidden="true" />
      </Button>
      <Button
        small
        look="icon"
        aria-label={`Переместить ${name} выше`}
        disabled={isLocked || position === 0}
        onClick={() => onMove(-1)}
      >
        <ArrowUp aria-hidden="true" />
      </Button>
      <Button
        small
        look="icon"
        className={styles.down}
        aria-label={`Переместить ${name} ниже`}
        disabled={isLocked || position === total - 1}
        onClick={() => onMove(1)}
      >
        <ArrowDown aria-hidden="true" />
      </Button>
      <Button small look="icon" aria-label={`Удалить ${name}`} disabled={isLocked} onClick={onRemove}>
        <X aria-hidden="true" />
      </Button>
    </div>
  );
}

interface SortableMediaPreviewProps extends RowActions {
  fit: 'contain' | 'cover';
  onNaturalSize?: (size: Size) => void;
}

/**
 * A file that is not an image is treated as a video here, so only media belong in this view.
 */
export function SortableMediaPreview({ fit, onNaturalSize, ...actions }: SortableMediaPreviewProps) {
  const { file } = actions.item;
  const sortable = useSortableAttachment(actions.item);
  const url = useFileObjectUrl(file);
  // Set when the picture or video fails to load. A message then replaces the preview, but the
  // controls stay, so the file can still be moved or removed.
  const [isUnplayable, setUnplayable] = useState(false);
  const isPicture = isImageMimeType(file.type);
  // A video without a picture track reports 0 by 0, from which the album could work out no
  // proportions. Such sizes are dropped and the file stays unmeasured.
  const report = (width: number, height: number) => {
    if (width > 0 && height > 0) onNaturalSize?.({ width, height });
  };
  return (
    <div
      ref={sortable.setNodeRef}
      className={styles.media}
      data-fit={fit}
      data-dragged={sortable.isDragging || undefined}
    >
      {url && isPicture && !isUnplayable && (
        <img
          src={url}
          alt={`Предпросмотр ${file.name}`}
          draggable={false}
          decoding="async"
          onLoad={({ currentTarget }) => report(currentTarget.naturalWidth, currentTarget.naturalHeight)}
          onError={() => setUnplayable(true)}
        />
      )}
      {url && !isPicture && !isUnplayable && (
        <video
          src={url}
          aria-label={`Предпросмотр ${file.name}`}
          controls
          muted
          playsInline
          preload="metadata"
          onLoadedMetadata={({ currentTarget }) =>
            report(currentTarget.videoWidth, currentTarget.videoHeight)
          }
          onError={() => setUnplayable(true)}
        />
      )}
      {isUnplayable && isPicture && (
        <div className={styles.unplayable}>
          <ImageOff size={24} aria-hidden="true" />
          <b>Предпросмотр недоступен</b>
          <small>Изображение повреждено или в неизвестном формате. Его можно отправить как файл.</small>
        </div>
      )}
      {isUnplayable && !isPicture && (
        <div className={styles.unplayable}>
          <VideoOff size={24} aria-hidden="true" />
          <b>Предпросмотр видео недоступен</b>
          <small>Файл можно отправить и скачать, но его кодек не воспроизводится этим браузером.</small>
        </div>
      )}
      <AttachmentOrderControls compact sortable={sortable} {...actions} />
    </div>
  );
}

/**
 * The drag ref is on the list item, so the player and the controls count as one place to drop on.
 */
export function SortableAudioRow(actions: RowActions) {
  const { file } = actions.item;
  const sortable = useSortableAttachment(actions.item);
  return (
    <li ref={sortable.setNodeRef} className={styles.sound} data-dragged={sortable.isDragging || undefined}>
      <LocalAudioPlayer file={file} />
      <AttachmentOrderControls sortable={sortable} {...actions} />
    </li>
  );
}

export function SortableFileRow(actions: RowActions) {
  const { file } = actions.item;
  const sortable = useSortableAttachment(actions.item);
  const isPicture = isImageMimeType(file.type);
  const isVideo = isVideoFile(file);
  // Only pictures and videos have a thumbnail and so need a URL. Until there is one, the icon of
  // the file's kind is shown, as it is for other files.
  const url = useFileObjectUrl(file, isPicture || isVideo);
  return (
    <li ref={sortable.setNodeRef} className={styles.row} data-dragged={sortable.isDragging || undefined}>
      <FileCard
        name={file.name}
        detail={`${file.type || 'application/octet-stream'} · ${formatMaterialSize(file.size)}`}
        icon={
          (url && isPicture && <img src={url} alt="" className={styles.thumbnail} decoding="async" />) ||
          (url && isVideo && <video src={url} muted preload="metadata" className={styles.thumbnail} />) ||
          attachmentKindIcon(file)
        }
      >
        <AttachmentOrderControls sortable={sortable} {...actions} />
      </FileCard>
    </li>
  );
}
