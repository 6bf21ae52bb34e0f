/*
 * Draws the player for one audio file: cover with play button, title, position, volume and, if
 * allowed, a button that saves the file. Playback state and the audio element's handlers come from
 * `usePlayback`, while the volume belongs to the parent and is only passed through. The parent
 * starts the player by changing `autoPlayVersion` and hears through the callbacks when playback
 * starts, ends or fails, which is how several players can form a queue.
 */
import { Download, Pause, Play, Volume2 } from 'lucide-react';
import { useEffect } from 'react';
import { shownFileName } from '../../content/file-name';
import { formatMediaDuration } from '../../content/media-files';
import type { MessageAttachment } from '../../content/register-encrypted-attachment';
import { absoluteApiUrl } from '../../core/service-url';
import { Button } from '../../ui/button';
import { Spinner } from '../../ui/spinner';
import { useAuthorizedBlobUrl } from '../blobs/use-authorized-blob-url';
import { useAttachmentSaving } from '../use-attachment-saving';
import styles from './audio-attachment-player.module.css';
import { AudioOverflowText } from './audio-overflow-text';
import { PlaybackRange } from './playback-range';
import { usePlayback } from './use-playback';

/**
 * These details may be missing altogether; the player needs no more than an address and a file
 * name.
 */
type Described = 'duration' | 'title' | 'artist' | 'album' | 'coverUrl';

interface AudioAttachmentPlayerProps {
  attachment: Pick<MessageAttachment, 'url' | 'originalName'> & Partial<Pick<MessageAttachment, Described>>;
  own: boolean;
  canSave?: boolean;
  /**
   * From 0 to 1. The audio element throws on a volume outside that range.
   */
  volume: number;
  onVolumeChange: (volume: number) => void;
  /** Each new value starts the player. */
  autoPlayVersion?: number | undefined;
  /** It is the next one. */
  preload?: boolean;
  onPlaybackStart: () => void;
  /** Has ended, or failed: the next one may begin. */
  onPlaybackOver: () => void;
}

export function AudioAttachmentPlayer({
  attachment,
  own,
  canSave = true,
  volume,
  onVolumeChange,
  autoPlayVersion,
  preload,
  onPlaybackStart,
  onPlaybackOver,
}: AudioAttachmentPlayerProps) {
  const { url, coverUrl, originalName, artist, album } = attachment;
  const name = shownFileName(originalName);
  // `||` rather than `??`, so that an empty title gives way to the file name too.
  const title = attachment.title || name;
  const { saving, failure, save } = useAttachmentSaving();
  const by = [artist, album].filter(Boolean).join(' · ');
  // Failing is reported the same way as ending, so that a file that can't be played doesn't hold
  // up those after it.
  const playback = usePlayback({
    url,
    duration: attachment.duration ?? undefined,
    preload: preload ? 'now' : undefined,
    onStart: onPlaybackStart,
    onEnded: onPlaybackOver,
    onFailed: onPlaybackOver,
  });
  const { media, host, playing, loading, position, duration, failed, play } = playback;
  // The cover is shown once its blob address is there; until then the button stands alone, and
  // playback doesn't wait for it.
  const cover = useAuthorizedBlobUrl(absoluteApiUrl(coverUrl));

  // React has no `volume` attribute for audio elements, so the value must be set on the element
  // itself, at mounting and after each change.
  useEffect(() => {
    if (media.current) media.current.volume = volume;
  }, [media, volume]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: one start for each version
  useEffect(() => {
    // The version is the sole dependency: if `play` were one too, a new function could start the
    // player again without a request. Going back to undefined neither starts nor stops anything.
    if (autoPlayVersion !== undefined) play();
  }, [autoPlayVersion]);

  // Loading counts as active, so the button is already labelled as a pause button while its
  // spinner turns.
  const isActive = playing || loading;
  // The position is held to the duration for the slider alone; the time beside it shows the real
  // position. There is one line for errors, where a failed download takes precedence over failed
  // playback.
  return (
    <div
      ref={host}
      className={styles.player}
      data-slot="audio-attachment-player"
      data-playing={playing}
      data-own={own || undefined}
      data-message-gesture-surface=""
    >
      <audio ref={media} data-media-kind="music" {...playback.audio} />
      <span className={styles.cover}>
        {cover.blobUrl && <img src={cover.blobUrl} alt="" draggable={false} />}
        <button
          type="button"
          aria-label={`${isActive ? 'Пауза' : 'Воспроизвести'}: ${title}`}
          onClick={playback.toggle}
        >
          {loading ? <Spinner /> : isActive ? <Pause aria-hidden="true" /> : <Play aria-hidden="true" />}
        </button>
      </span>
      <div>
        <div className={styles.heading}>
          <div className={styles.titles}>
            <AudioOverflowText className={styles.title}>{title}</AudioOverflowText>
            {by && <AudioOverflowText className={styles.by}>{by}</AudioOverflowText>}
          </div>
          {canSave && (
            <Button
              look="icon"
              small
              busy={saving}
              aria-label={`Скачать ${name}`}
              onClick={() => void save(url, name)}
            >
              <Download aria-hidden="true" />
            </Button>
          )}
        </div>
        <div className={styles.line}>
          <time>{formatMediaDuration(position)}</time>
          <PlaybackRange
            label={`Позиция: ${title}`}
            value={Math.min(position, duration)}
            max={duration}
            step={0.1}
            valueText={formatMediaDuration(position)}
            onChange={playback.seek}
          />
          <time>{formatMediaDuration(duration)}</time>
          <Volume2 size={15} aria-hidden="true" />
          <PlaybackRange
            className={styles.volume}
            label={`Громкость: ${title}`}
            value={volume}
            max={1}
            step={0.05}
            valueText={`${Math.round(volume * 100)} %`}
            onChange={onVolumeChange}
          />
        </div>
      </div>
      {(failed || failure) && (
        <p role="alert" className={styles.failure}>
          {failure ?? 'Не удалось воспроизвести аудио'}
        </p>
      )}
    </div>
  );
}
