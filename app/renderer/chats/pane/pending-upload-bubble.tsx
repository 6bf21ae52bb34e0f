/*
 * Draws one upload job as a message bubble: pictures and videos in an album, then audio players,
 * then cards for the remaining files, with the overall progress and a cancel button below. The job
 * comes in as a prop, and cancelling, retrying and removing go back to the queue by job and file
 * id. The one state held here is the measured size of pictures and videos, which the tiles report
 * once loaded and which flows back into the album's items.
 */
import { RotateCcw, X } from 'lucide-react';
import { memo, useMemo, useState } from 'react';
import { AdaptiveImageAlbum } from '../../attachments/album/adaptive-image-album';
import { attachmentKindIcon } from '../../attachments/attachment-kind-icon';
import { LocalAudioPlayer } from '../../attachments/audio/local-audio-player';
import { useFileObjectUrl } from '../../attachments/blobs/use-file-object-url';
import { fileSizes, type Size } from '../../attachments/media-sizes';
import type {
  AttachmentUploadFile,
  AttachmentUploadJob,
  AttachmentUploadQueue,
} from '../../attachments/uploads/attachment-upload-queue';
import { MessageFrame, MessageFrameContent } from '../../messages/message-frame';
import { Button } from '../../ui/button';
import { FileCard } from '../../ui/file-card';
import { ProgressBar } from '../../ui/progress-bar';
import styles from './pending-upload-bubble.module.css';

interface PendingUploadBubbleProps {
  upload: AttachmentUploadJob;
  uploads: Pick<AttachmentUploadQueue, 'cancel' | 'retryFile' | 'removeFile'>;
}

/**
 * Already bound to one job and one file, so the components that take them need neither the ids nor
 * the queue.
 */
interface FileActions {
  onRetry: () => void;
  onRemove: () => void;
}

/**
 * The display mode counts as well as the type: an `image/png` whose mode is not `media` fails here
 * and ends up as a file card.
 */
const isSeen = ({ displayMode, file }: AttachmentUploadFile) =>
  displayMode === 'media' && /^(?:image|video)\//.test(file.type);

/**
 * Cannot overlap with `isSeen`, since a type starts with one prefix.
 */
const isHeard = ({ displayMode, file }: AttachmentUploadFile) =>
  displayMode === 'media' && file.type.startsWith('audio/');

/** A message whose files are being uploaded, shown below the chat's messages. */
export const PendingUploadBubble = memo(function PendingUploadBubble(props: PendingUploadBubbleProps) {
  const { upload, uploads } = props;
  const { id, files, caption, progress, status } = upload;
  const [sizes, setSizes] = useState<Readonly<Record<string, Size>>>({});
  // A size measured by a tile wins over one in `fileSizes`; if neither exists, the spread adds
  // nothing to the item. The album gets the same array until the files or a size change.
  const media = useMemo(
    () => files.filter(isSeen).map((item) => ({ ...item, ...(sizes[item.id] ?? fileSizes.get(item.file)) })),
    [files, sizes],
  );
  const sounds = files.filter(isHeard);
  // Whatever neither filter took, so a file lands in exactly one of the three groups.
  const others = files.filter((item) => !isSeen(item) && !isHeard(item));
  // With several failed files, the first message in file order speaks for the whole job.
  const error = files.find((item) => item.error)?.error;
  const actionsOf = (item: AttachmentUploadFile): FileActions => ({
    onRetry: () => uploads.retryFile(id, item.id),
    onRemove: () => uploads.removeFile(id, item.id),
  });
  // The alert needs both a failed job and a file with a message. If a file card already shows the
  // same text, the alert is hidden from sight but stays there for screen readers. If just a photo
  // or a sound failed, it is visible, because those show buttons but no error text.
  return (
    <MessageFrame align="end">
      <MessageFrameContent>
        <div className={styles.bubble} data-status={status}>
          {media.length > 0 && (
            <AdaptiveImageAlbum
              items={media}
              maxWidth={476}
              maxHeight={640}
              animateLayout={false}
              ariaLabel={`Загружается медиаблок из ${media.length} вложений`}
              renderTile={(item) => (
                <UploadMediaTile
                  item={item}
                  onSize={(size) => setSizes((all) => ({ ...all, [item.id]: size }))}
                  {...actionsOf(item)}
                />
              )}
            />
          )}
          {sounds.map((item) => (
            <UploadAudioItem key={item.id} item={item} {...actionsOf(item)} />
          ))}
          {others.map((item) => (
            <UploadFileItem key={item.id} item={item} {...actionsOf(item)} />
          ))}
          <div className={styles.total}>
            <ProgressBar label="Общий прогресс загрузки" value={progress} />
            <Button small look="icon" aria-label="Отменить отправку" onClick={() => uploads.cancel(id)}>
              <X aria-hidden="true" />
            </Button>
          </div>
          {caption && <p className={styles.caption}>{caption}</p>}
          {status === 'error' && error && (
            <p
              role="alert"
              // The row of a failed file says it already.
              className={others.some((item) => item.error === error) ? 'visually-hidden' : styles.error}
            >
              {error}
            </p>
          )}
        </div>
      </MessageFrameContent>
    </MessageFrame>
  );
});

/**
 * Reports the natural size once the picture, or the metadata of the video, has loaded. `onSize`
 * stores it in the bubble, which rebuilds the album's items: a photo of 1200 by 800 then carries
 * width 1200 and height 800.
 */
function UploadMediaTile({
  item,
  onSize,
  ...actions
}: { item: AttachmentUploadFile; onSize: (size: Size) => void } & FileActions) {
  const { file, progress, status } = item;
  const url = useFileObjectUrl(file);
  // Without an object URL there is no preview, but the name and progress still show. A failed file
  // meets both conditions after the preview, so it gets the buttons and keeps its strip; an
  // uploaded one has neither.
  return (
    <div className={styles.tile} data-upload-file-state={status}>
      {url && file.type.startsWith('image/') && (
        <img
          src={url}
          alt={file.name}
          decoding="async"
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
            onSize({ width, height })
          }
        />
      )}
      {url && file.type.startsWith('video/') && (
        <video
          src={url}
          muted
          playsInline
          preload="metadata"
          aria-label={file.name}
          onLoadedMetadata={({ currentTarget: { videoWidth: width, videoHeight: height } }) =>
            onSize({ width, height })
          }
        />
      )}
      {status === 'error' && (
        <div className={styles.corner}>
          <RetryActions name={file.name} {...actions} />
        </div>
      )}
      {status !== 'uploaded' && (
        <div className={styles.strip}>
          <span>{file.name}</span>
          <ProgressBar label={`Загрузка ${file.name}`} value={progress} />
        </div>
      )}
    </div>
  );
}

/**
 * Unlike in a media tile, the buttons of a failed sound replace its progress bar. The player is
 * there whatever the status.
 */
function UploadAudioItem({ item, ...actions }: { item: AttachmentUploadFile } & FileActions) {
  const { file, progress, status } = item;
  return (
    <div className={styles.sound} data-upload-file-state={status}>
      <LocalAudioPlayer file={file} />
      {status === 'error' && (
        <div>
          <RetryActions name={file.name} {...actions} />
        </div>
      )}
      {status !== 'uploaded' && status !== 'error' && (
        <ProgressBar label={`Загрузка ${file.name}`} value={progress} />
      )}
    </div>
  );
}

function UploadFileItem({ item, ...actions }: { item: AttachmentUploadFile } & FileActions) {
  const { file, progress, status, error } = item;
  const isFailed = status === 'error';
  // At 40 the card says `40%` and has a bar. Once uploaded, the percentage stays and the bar goes;
  // after a failure, the error text takes the place of the percentage. Spreading `false` adds no
  // prop, so `progress` is then absent.
  return (
    <div data-upload-file-state={status}>
      <FileCard
        name={file.name}
        icon={attachmentKindIcon(file)}
        detail={isFailed ? (error ?? 'Ошибка загрузки') : `${progress}%`}
        {...(status !== 'uploaded' && !isFailed && { progress })}
      >
        {isFailed && <RetryActions name={file.name} {...actions} />}
      </FileCard>
    </div>
  );
}

/**
 * The file's name is part of both labels, so that the buttons of several failed files can be told
 * apart by ear.
 */
function RetryActions({ name, onRetry, onRemove }: { name: string } & FileActions) {
  return (
    <>
      <Button small look="icon" aria-label={`Повторить ${name}`} title="Повторить" onClick={onRetry}>
        <RotateCcw aria-hidden="true" />
      </Button>
      <Button
        small
        look="icon"
        aria-label={`Удалить ${name} и продолжить`}
        title="Удалить и продолжить"
        onClick={onRemove}
      >
        <X aria-hidden="true" />
      </Button>
    </>
  );
}
