/*
 * Shows a voice note with a play button, a waveform to seek on, the time and, unless it is
 * compact, a button for the speed. Loading, playing and the position come from `usePlayback`,
 * whose refs and handlers must be on the outer `div` and the `audio` element. This component adds
 * the speed, which it remembers by `url` and sets on the element.
 */
import { Pause, Play } from 'lucide-react';
import { useEffect } from 'react';
import { formatMediaDuration } from '../../content/media-files';
import { Spinner } from '../../ui/spinner';
import { VoiceWaveform } from '../../ui/voice-waveform';
import type { AttachmentViewProps } from '../attachment-view';
import { usePlayback } from './use-playback';
import { useRemembered } from './use-remembered';
import styles from './voice-message-player.module.css';

/**
 * The button steps through these in order and from 2 back to 1. The index is remembered, not the
 * speed.
 */
const SPEEDS = [1, 1.5, 2] as const;

interface VoiceMessagePlayerProps {
  attachment: {
    url: string;
    /** Seconds. */
    duration?: number | null | undefined;
    /**
     * Without samples the waveform gets an empty list.
     */
    waveform?: readonly number[] | null | undefined;
    mimeType?: string;
  };
  /** On the user's own message. */
  own?: boolean;
  /** One line without a choice of speed. */
  compact?: boolean;
}

export function VoiceMessagePlayer({ attachment, own, compact }: VoiceMessagePlayerProps) {
  const { url, duration: knownDuration, waveform, mimeType } = attachment;
  const playback = usePlayback({ url, duration: knownDuration ?? undefined, preload: 'in-view' });
  const { media, host, playing, loading, position, duration, failed } = playback;
  // The suffix keeps the speed apart from the position, which `usePlayback` remembers for the same
  // `url` in the same map.
  const [speedIndex, setSpeedIndex] = useRemembered(`${url} speed`, 0);
  const speed = SPEEDS[speedIndex] ?? 1;
  useEffect(() => {
    if (!media.current) return;
    // Loading resets the rate to the default one.
    media.current.defaultPlaybackRate = speed;
    // The default rate alone wouldn't change a sound that is already loaded.
    media.current.playbackRate = speed;
  }, [media, speed]);

  // Loading counts as active, so the button then reads as pause, and a press cancels the waiting
  // start.
  const isActive = playing || loading;
  return (
    <div
      ref={host}
      className={styles.player}
      data-own={own || undefined}
      data-compact={compact || undefined}
      data-message-gesture-surface=""
    >
      <audio ref={media} data-media-kind="voice" data-media-mime={mimeType} {...playback.audio} />
      <button
        type="button"
        className={styles.play}
        aria-label={isActive ? 'Пауза' : 'Воспроизвести голосовое сообщение'}
        onClick={playback.toggle}
      >
        {loading ? <Spinner /> : isActive ? <Pause aria-hidden="true" /> : <Play aria-hidden="true" />}
      </button>
      <VoiceWaveform
        className={styles.wave}
        samples={waveform ?? []}
        progress={duration > 0 ? position / duration : 0}
        onSeek={(progress) => playback.seek(progress * duration)}
      />
      <span className={styles.time}>
        {formatMediaDuration(position)} / {formatMediaDuration(duration)}
      </span>
      {!compact && (
        <button
          type="button"
          className={styles.speed}
          aria-label="Скорость воспроизведения"
          aria-description={`${speed}×`}
          onClick={() => setSpeedIndex((speedIndex + 1) % SPEEDS.length)}
        >
          {speed}×
        </button>
      )}
      {failed && (
        <p role="alert" className={styles.failure}>
          Не удалось воспроизвести голосовое сообщение
        </p>
      )}
    </div>
  );
}

/**
 * Keyed by `id`, so a player keeps its state when attachments before it come or go.
 */
export function VoiceAttachments({ attachments, own }: AttachmentViewProps) {
  return attachments.map((attachment) => (
    <VoiceMessagePlayer key={attachment.id} attachment={attachment} own={own} />
  ));
}
