/*
 * Draws a video attachment inside a message and follows its preparation until it can be played or
 * has failed. usePreparedVideo merges what the message says with what polling reports later, and
 * VideoAttachment chooses its look from the merged status. A ready video is a button with the
 * poster that opens the viewer; otherwise a text stands there, with a spinner or, after a failure,
 * an icon. The original can be saved whatever the status is.
 */
import { Download, Play, Video } from 'lucide-react';
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import type { MessageAttachment } from '../../content/register-encrypted-attachment';
import { absoluteApiUrl } from '../../core/service-url';
import { Button } from '../../ui/button';
import { Spinner } from '../../ui/spinner';
import { useAuthorizedBlobUrl } from '../blobs/use-authorized-blob-url';
import { useNearScreen } from '../blobs/use-near-screen';
import { useMediaServices } from '../media-services';
import {
  DEFAULT_VIDEO_SIZE,
  type Size,
  VIDEO_TILE_MAX_HEIGHT,
  validMediaSize,
  videoDisplayWidth,
} from '../media-sizes';
import { useAttachmentSaving } from '../use-attachment-saving';
import { useOpenMedia } from '../viewer/media-viewer-host';
import { toViewerMedia, type ViewerMediaItem } from '../viewer/viewer-media';
import { isServiceAttachment, pollPlaybackStatus, type VideoPlaybackStatus } from './playback-status';
import styles from './video-attachment.module.css';

interface VideoAttachmentProps {
  attachment: MessageAttachment;
  /** "tile" has the video's own shape and size, "width" its shape in the width there is, "box" fills its box. */
  fit?: 'tile' | 'width' | 'box';
  /** The other items of the viewer. */
  viewerMedia?: readonly ViewerMediaItem[];
}

/** A video as its message shows it: while the service prepares it, with its poster, and when it can't be played. */
export function VideoAttachment({ attachment, fit = 'tile', viewerMedia }: VideoAttachmentProps) {
  const { saving, failure, save } = useAttachmentSaving();
  const openMedia = useOpenMedia();
  const tile = useRef<HTMLDivElement>(null);
  const isNear = useNearScreen(tile);
  const { video, status, failureKind } = usePreparedVideo(attachment);
  const poster = useAuthorizedBlobUrl(video.posterUrl, isNear);
  const isReady = status === 'ready';
  const isFailed = status === 'failed';

  // Puts this video into the viewer's list in place of the item with the same id, because the
  // parent's list may lack the addresses and size that polling has brought here. Without a list
  // the video opens alone.
  const open = (opener: HTMLElement) => {
    const items = viewerMedia?.map((item) => (item.id === video.id ? video : item)) ?? [video];
    void openMedia(items, video.id, opener);
  };
  return (
    <div
      ref={tile}
      className={styles.tile}
      data-status={status}
      style={tileStyle(validMediaSize(video) ?? DEFAULT_VIDEO_SIZE, fit)}
      data-message-gesture-surface=""
    >
      {isReady && (
        <button
          type="button"
          className={styles.open}
          aria-label="Открыть видео"
          data-message-gesture-surface=""
          onClick={(event) => open(event.currentTarget)}
        >
          {poster.blobUrl && <img src={poster.blobUrl} alt="" draggable={false} decoding="async" />}
          <span className={styles.play} aria-hidden="true">
            <Play size={24} />
          </span>
        </button>
      )}
      {!isReady && (
        <div className={styles.state} role={isFailed ? undefined : 'status'}>
          {isFailed ? <Video size={28} aria-hidden="true" /> : <Spinner />}
          {isFailed ? failureText(failureKind) : 'Подготавливаем видео'}
        </div>
      )}
      <Button
        small
        look={isReady ? 'icon' : 'outline'}
        className={isReady ? styles.corner : styles.download}
        aria-label="Скачать оригинал"
        title="Скачать оригинал"
        busy={saving}
        onClick={() => void save(video.originalUrl, video.alt)}
      >
        {isReady ? <Download size={16} aria-hidden="true" /> : 'Скачать оригинал'}
      </Button>
      {failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
    </div>
  );
}

/**
 * A missing or unknown kind gets the general text, so new kinds need no change here.
 */
const failureText = (kind: string | null | undefined): string =>
  kind === 'integrity' ? 'Видео загружено с ошибкой.' : 'Видео пока нельзя воспроизвести в Nadri.';

/**
 * For "box" the size is ignored. Otherwise the aspect ratio comes from it, so a 1600 by 900 video
 * gives "1600 / 900" and the tile has its shape before the poster is there.
 */
function tileStyle(size: Size, fit: VideoAttachmentProps['fit']): CSSProperties {
  if (fit === 'box') return { width: '100%', height: '100%' };
  return {
    width: fit === 'width' ? '100%' : videoDisplayWidth(size),
    maxHeight: VIDEO_TILE_MAX_HEIGHT,
    aspectRatio: `${size.width} / ${size.height}`,
  };
}

/**
 * A missing status counts as unfinished, like any value other than these two.
 */
const isFinal = (status: string | null | undefined) => status === 'ready' || status === 'failed';

/** The video with the playback status that the service has reported since the message was loaded. */
function usePreparedVideo(attachment: MessageAttachment) {
  const { fetch } = useMediaServices();
  const [update, setUpdate] = useState<VideoPlaybackStatus | null>(null);
  // A message without a status is judged by its poster: with one the video counts as ready,
  // without one as pending, which starts the polling below.
  const known = attachment.processingStatus ?? (attachment.posterUrl ? 'ready' : 'pending');
  // A report may not take a finished video back: if the message says "ready" and the last report
  // "pending", "ready" stays. A final report wins over whatever the message says.
  const isNewer = update !== null && (isFinal(update.status) || !isFinal(known));
  const status = isNewer ? update.status : known;

  const url = absoluteApiUrl(attachment.url);
  const isWaiting = !isFinal(status);
  // Each change of the waiting state restarts the schedule.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    // Without an address, or with one that isn't the service's, nothing is polled and the status
    // stays as the message gave it.
    if (!isWaiting || !url || !isServiceAttachment(url)) return;
    // The returned function is the effect's cleanup, so the old schedule ends before another
    // starts, and also when the tile goes away.
    return pollPlaybackStatus(url, { fetch }, setUpdate);
  }, [url, fetch, isWaiting, status]);

  const own = toViewerMedia(attachment);
  // Each reported address falls back to the message's own when it is missing. The size is replaced
  // only by a valid one, since spreading an empty result adds nothing.
  const video: ViewerMediaItem = {
    ...own,
    kind: 'video',
    playbackUrl: absoluteApiUrl(update?.playbackUrl) ?? own.playbackUrl,
    posterUrl: absoluteApiUrl(update?.posterUrl) ?? own.posterUrl,
    ...(update && validMediaSize(update)),
  };
  // The failure kind is taken from the same side as the status, so that the text fits the state
  // shown.
  return { video, status, failureKind: isNewer ? update.failureKind : attachment.processingFailureKind };
}
