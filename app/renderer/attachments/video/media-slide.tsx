/*
 * Plays one video of the viewer with its own controls. An effect borrows a video element from the
 * `videos` pool for the current `source`, appends it to the host div and releases it on cleanup,
 * so React never renders the element itself. The element holds the real state: its events copy a
 * `Playback` snapshot into React, and the controls act on the element. After a network error
 * `renewSource` is asked for another address, and the effect's next run continues at the stored
 * place; an error that can't be handled so ends in a message.
 */
import { Download, Pause, Play, TriangleAlert, Volume2, VolumeX } from 'lucide-react';
import {
  type ComponentProps,
  type CSSProperties,
  useCallback,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { playExclusive, registerExclusiveMedia } from '../../audio/media-playback';
import { attachOutputSink } from '../../audio/output-device';
import { Button } from '../../ui/button';
import { useMediaServices } from '../media-services';
import { type Size, validMediaSize } from '../media-sizes';
import type { ViewerMediaItem } from '../viewer/viewer-media';
import styles from './media-slide.module.css';

const CONTROLS_SHOWN_MS = 2800;

interface MediaSlideProps extends ComponentProps<'div'> {
  media: ViewerMediaItem;
  source: string;
  /**
   * Called after a network error; playback goes on when the parent passes a new `source`. Without
   * this callback the first error is final.
   */
  renewSource?: (() => void) | undefined;
  poster: string | null;
  onDownloadOriginal?: () => void;
  /** Whether the click at this time only ended a gesture. */
  suppressTap: (now: number) => boolean;
}

interface Playback {
  isPlaying: boolean;
  time: number;
  duration: number;
  isMuted: boolean;
  volume: number;
}

/**
 * The duration is NaN until the metadata is there and Infinity for an endless stream. Both become
 * 0, which keeps the slider's arithmetic finite.
 */
function playbackOf(video: HTMLVideoElement): Playback {
  const { paused, currentTime, duration, muted, volume } = video;
  return {
    isPlaying: !paused,
    time: currentTime,
    duration: Number.isFinite(duration) ? duration : 0,
    isMuted: muted,
    volume,
  };
}

/** A small video is shown at up to twice its size. */
function setLargestSize({ style }: HTMLVideoElement, { width, height }: Size): void {
  // The stylesheet gets both values as custom properties: 320 by 180 gives `640px` and a shape of
  // about 1.78.
  style.setProperty('--double-width', `${width * 2}px`);
  style.setProperty('--shape', `${width / height}`);
}

/**
 * Rounds down and doesn't split off hours: 125.9 gives `2:05` and 3725 gives `62:05`. Negative and
 * non-finite input gives `0:00`.
 */
export function formatMediaTime(seconds: number): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

/** A video in the viewer. It starts automatically and has its own controls. */
export function MediaSlide(props: MediaSlideProps) {
  // `handlers` is spread on the host after its own `onClick`, so an `onClick` passed by the parent
  // would replace the one that toggles the controls.
  const { media, source, renewSource, poster, onDownloadOriginal, suppressTap, ...handlers } = props;
  const { alt, width, height } = media;
  const { videos } = useMediaServices();
  const host = useRef<HTMLDivElement>(null);
  const [video, setVideo] = useState<HTMLVideoElement | null>(null);
  const [playback, setPlayback] = useState<Playback | null>(null);
  const [isFailed, setFailed] = useState(false);
  const [isRefused, setRefused] = useState(false);
  const [hasControls, setControls] = useState(false);

  // Needs a stable identity, because the effect that acquires the element depends on it: a new
  // function on each render would release and restart the video.
  const play = useCallback((element: HTMLVideoElement) => {
    playExclusive(element).catch((error) => {
      // Paused again before it began, or failed, which has its own event.
      if (error?.name !== 'NotAllowedError') return;
      // The browser refused to start without a user gesture, so a large play button is offered,
      // whose click is such a gesture.
      setRefused(true);
      setControls(true);
    });
  }, []);

  /** Where the video continues after its address was renewed. */
  const interruptedAt = useRef<number | null>(null);
  // Renews the address only if playback got somewhere since the last renewal. A break at 30 stores
  // 30 and renews; another at 30 is a failure, while one at 45 renews again. This prevents an
  // endless loop of renewals. As an effect event it sees the latest `renewSource` without
  // restarting the video.
  const fail = useEffectEvent(({ error, currentTime }: HTMLVideoElement) => {
    const isInterrupted = error?.code === MediaError.MEDIA_ERR_NETWORK;
    if (!renewSource || !isInterrupted || currentTime === interruptedAt.current) {
      setFailed(true);
      return;
    }
    interruptedAt.current = currentTime;
    renewSource();
  });

  useEffect(() => {
    const { element, release } = videos.acquire(source);
    // Before the metadata is loaded, the browser keeps this as the position to start from, so the
    // new address continues where the old one broke off.
    if (interruptedAt.current !== null) element.currentTime = interruptedAt.current;
    element.dataset['slot'] = 'media-viewer-video';
    element.setAttribute('aria-label', alt);
    // The size that came with the media serves until `measured` can replace it with the video's
    // natural one.
    const size = validMediaSize({ width, height });
    if (size) setLargestSize(element, size);
    host.current!.append(element);

    const update = () => setPlayback(playbackOf(element));
    const started = () => {
      setRefused(false);
      setControls(false);
    };
    const measured = () => {
      const natural = validMediaSize({ width: element.videoWidth, height: element.videoHeight });
      if (natural) setLargestSize(element, natural);
    };
    const failed = () => fail(element);
    // One signal removes all the listeners together. They must not outlive this run, since the
    // pool may hand out the same element again.
    const end = new AbortController();
    const { signal } = end;
    const changes = ['play', 'pause', 'timeupdate', 'durationchange', 'loadedmetadata', 'volumechange'];
    for (const event of changes) element.addEventListener(event, update, { signal });
    element.addEventListener('loadedmetadata', measured, { signal });
    element.addEventListener('play', started, { signal });
    element.addEventListener('error', failed, { signal });
    const detachSink = attachOutputSink(element);
    const unregister = registerExclusiveMedia(element, () => element.pause());
    setVideo(element);
    // Clears the failure of the previous source, but keeps one that an already used element still
    // carries.
    setFailed(element.error !== null);
    // One that was shown before doesn't fire the events of loading again.
    update();
    measured();
    play(element);
    return () => {
      // Listeners go first, so that nothing the later steps do to the element can set state here
      // any more.
      end.abort();
      unregister();
      detachSink();
      release();
      setVideo(null);
    };
  }, [videos, source, alt, width, height, play]);

  // It may be loaded after the video has begun.
  useEffect(() => {
    // Kept apart from the acquiring effect, so that a late poster doesn't restart the video.
    if (video && poster) video.poster = poster;
  }, [video, poster]);

  const isPlaying = playback?.isPlaying ?? false;
  const [isHeld, setHeld] = useState(false);
  useEffect(() => {
    // The controls hide only during playback and while no pointer holds them. Each change of these
    // conditions clears the timer and starts the full time anew.
    if (!hasControls || !isPlaying || isHeld) return;
    const timer = setTimeout(() => setControls(false), CONTROLS_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [hasControls, isPlaying, isHeld]);

  function toggle() {
    if (!video) return;
    if (video.paused) play(video);
    else video.pause();
    // After a pause they stay, as the timer runs only during playback; after a start the `play`
    // event hides them.
    setControls(true);
  }

  // Lets the window listener be registered once and still call the `toggle` of the latest render.
  const latestToggle = useEffectEvent(toggle);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Space on a focused control belongs to that control: on the mute button it must not also
      // pause the video.
      const isInControls = event.target instanceof Element && event.target.closest('[data-media-control]');
      if (event.key !== ' ' || isInControls) return;
      // The viewer's close button, which has the focus, would be clicked by it.
      event.preventDefault();
      // A held key still has its default prevented, but toggles only once.
      if (!event.repeat) latestToggle();
    };
    // Capturing lets this run before the handlers of the focused element. Removal must pass the
    // same flag, or the listener would stay.
    window.addEventListener('keydown', onKeyDown, true);
    return () => window.removeEventListener('keydown', onKeyDown, true);
  }, []);

  return (
    <div className={styles.frame} data-slot="media-viewer-video-frame">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the controls also show when one of them gets the focus */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the controls also show when one of them gets the focus */}
      <div
        ref={host}
        data-slot="media-viewer-video-host"
        className={styles.host}
        onClick={(event) => {
          event.stopPropagation();
          // Without this check, the click that ends a swipe or similar gesture would also toggle
          // the controls.
          if (!suppressTap(event.timeStamp)) setControls((are) => !are);
        }}
        {...handlers}
      />
      {isFailed && (
        <div className={styles.cover} role="alert">
          <TriangleAlert size={28} aria-hidden="true" />
          Не удалось воспроизвести видео.
          {onDownloadOriginal && <Button onClick={onDownloadOriginal}>Скачать оригинал</Button>}
        </div>
      )}
      {isRefused && !isFailed && (
        <button type="button" className={styles.prompt} aria-label="Воспроизвести видео" onClick={toggle}>
          <Play size={30} aria-hidden="true" />
        </button>
      )}
      {playback && video && !isFailed && (
        <div
          role="toolbar"
          aria-label="Управление видео"
          data-media-control=""
          data-slot="media-viewer-video-controls"
          data-shown={hasControls}
          className={styles.controls}
          onFocus={() => setControls(true)}
          onPointerDown={() => setHeld(true)}
          onPointerUp={() => setHeld(false)}
          onPointerCancel={() => setHeld(false)}
        >
          <Button look="icon" aria-label={isPlaying ? 'Пауза' : 'Воспроизвести'} onClick={toggle}>
            {isPlaying ? <Pause size={18} aria-hidden="true" /> : <Play size={18} aria-hidden="true" />}
          </Button>
          <VideoControls
            video={video}
            playback={playback}
            onSeek={(time) => {
              video.currentTime = time;
              // It takes a while to load: the slider must not go back to where the video was, and take it there.
              setPlayback(playbackOf(video));
            }}
          />
          {onDownloadOriginal && (
            <Button look="icon" aria-label="Скачать оригинал" onClick={onDownloadOriginal}>
              <Download size={18} aria-hidden="true" />
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

/** How much of a slider is filled. */
const doneStyle = (part: number) => ({ '--done': `${Math.min(1, part) * 100}%` }) as CSSProperties;

interface VideoControlsProps {
  video: HTMLVideoElement;
  playback: Playback;
  onSeek: (time: number) => void;
}

function VideoControls({ video, playback, onSeek }: VideoControlsProps) {
  const { time, duration, isMuted, volume } = playback;
  // Keeps the range non-empty and the division defined while the duration is 0: the filled part is
  // then 0 / 0.01, or 0%.
  const end = Math.max(duration, 0.01);
  const isSilent = isMuted || volume === 0;
  const timeText = `${formatMediaTime(time)} / ${formatMediaTime(duration)}`;
  return (
    <>
      <input
        type="range"
        className={styles.position}
        style={doneStyle(time / end)}
        aria-label="Позиция видео"
        aria-valuetext={timeText}
        min={0}
        max={end}
        step={0.01}
        value={Math.min(time, end)}
        onKeyDown={(event) => {
          // A step of the slider would hardly be seen.
          const direction = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }[event.key];
          if (!direction) return;
          event.preventDefault();
          // Moves by a twentieth of the video, at most 5 seconds: 3 for a video of 60 seconds, 5
          // for one of 600. It starts from the element's own time, as `playback` may lag behind,
          // and is kept between 0 and the end.
          onSeek(Math.min(end, Math.max(0, video.currentTime + direction * Math.min(5, end / 20))));
        }}
        onChange={(event) => onSeek(event.target.valueAsNumber)}
      />
      <span className={styles.time}>{timeText}</span>
      <Button
        look="icon"
        aria-label={isSilent ? 'Включить звук' : 'Выключить звук'}
        onClick={() => {
          video.muted = !isSilent;
          // With the volume at 0, unmuting alone would remain silent, so it is raised to full.
          if (isSilent && volume === 0) video.volume = 1;
        }}
      >
        {isSilent ? <VolumeX size={18} aria-hidden="true" /> : <Volume2 size={18} aria-hidden="true" />}
      </Button>
      <input
        type="range"
        className={styles.volume}
        style={doneStyle(isMuted ? 0 : volume)}
        aria-label="Громкость видео"
        min={0}
        max={1}
        step={0.05}
        value={isMuted ? 0 : volume}
        onChange={(event) => {
          video.volume = event.target.valueAsNumber;
          // While muted, the slider is drawn at 0 whatever the volume is, so choosing a volume has
          // to unmute as well.
          video.muted = false;
        }}
      />
    </>
  );
}
