/*
 * Gives a player its state, its commands and the handlers for its `audio` element. `play` doesn't
 * start the sound itself: it asks for the file and sets `starting`, and an effect begins once
 * there is a source or gives up once the download has failed. From then on the events of the
 * element drive `playing`, the position, the duration and the halo. The element is registered as
 * exclusive media, so another player or a call can pause it or withdraw its waiting start. The
 * position is remembered by `url` and outlives the component.
 */
import { type ComponentProps, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { announceMediaPlay, playExclusive, registerExclusiveMedia } from '../../audio/media-playback';
import { attachOutputSink } from '../../audio/output-device';
import { absoluteApiUrl } from '../../core/service-url';
import { useAuthorizedBlobUrl } from '../blobs/use-authorized-blob-url';
import { useNearScreen } from '../blobs/use-near-screen';
import { useMediaServices } from '../media-services';
import { PlaybackHalo } from './playback-halo';
import { useRemembered } from './use-remembered';

interface PlaybackOptions {
  /** Of an attachment, or of a recording on this device. */
  url: string;
  /** Seconds, from the message: recorded files don't contain their length. */
  duration: number | undefined;
  /** Loads before anybody presses play: at once, or when it is nearly in view. */
  preload?: 'now' | 'in-view' | undefined;
  /**
   * Called at the press and again when the element fires `play`, so one start can call it twice.
   */
  onStart?: () => void;
  /** Not called for a pause. */
  onEnded?: () => void;
  /**
   * Called when the download fails, when `play` rejects for another reason than a pause, or when
   * the element reports an error.
   */
  onFailed?: () => void;
}

export interface Playback {
  /** For the `audio` element. */
  readonly media: RefObject<HTMLAudioElement | null>;
  /** For the element around the controls. It glows, unless it lies in a message or in `data-halo-host`. */
  readonly host: RefObject<HTMLDivElement | null>;
  readonly audio: ComponentProps<'audio'>;
  readonly playing: boolean;
  /** Plays as soon as it has loaded. */
  readonly loading: boolean;
  readonly position: number;
  /**
   * Seconds, or 0 while neither the file nor the message tells the length.
   */
  readonly duration: number;
  readonly failed: boolean;
  play(): void;
  toggle(): void;
  seek(seconds: number): void;
}

const isAbort = (error: unknown) => error instanceof DOMException && error.name === 'AbortError';

/** The behaviour that all players of sounds in messages share. */
export function usePlayback({ url, preload, ...options }: PlaybackOptions): Playback {
  const media = useRef<HTMLAudioElement>(null);
  const host = useRef<HTMLDivElement>(null);
  const halo = useRef<PlaybackHalo>(null);
  const { blobs } = useMediaServices();
  const isLocal = url.startsWith('blob:');
  const [isRequested, setRequested] = useState(false);
  const isNear = useNearScreen(host);
  // `isRequested` is never reset, so a file once asked for by a press stays wanted after it has
  // left the screen.
  const isWanted = isRequested || preload === 'now' || (preload === 'in-view' && isNear);
  const blob = useAuthorizedBlobUrl(isLocal ? null : absoluteApiUrl(url), isWanted);
  const source = isLocal ? url : blob.blobUrl;

  const [starting, setStarting] = useState(false);
  const [playing, setPlaying] = useState(false);
  const [failed, setFailed] = useState(false);
  const [position, setPosition, forgetPosition] = useRemembered(`${url} position`, 0);
  const [measured, setMeasured] = useState(0);
  // What the element measured comes first. A recording that reports infinity has `measured` at 0
  // and falls back to the message, for example to 4 seconds.
  const duration = measured || options.duration || 0;

  useEffect(() => {
    const element = media.current;
    if (!element) return;
    const glowing =
      element.closest<HTMLElement>('[data-slot="bubble"], [data-halo-host]') ?? host.current ?? element;
    halo.current = new PlaybackHalo(element, glowing);
    const unregister = registerExclusiveMedia(element, () => {
      // Pausing alone wouldn't help while the file is loading: the sound would still begin on its
      // arrival.
      setStarting(false);
      element.pause();
    });
    const detachSink = attachOutputSink(element);
    return () => {
      unregister();
      detachSink();
      halo.current?.dispose();
    };
  }, []);

  const fail = () => {
    setStarting(false);
    setFailed(true);
    options.onFailed?.();
  };
  // Runs again when `starting`, `source` or the error changes. With neither a source nor an error
  // it does nothing and waits for the next change.
  const begin = useEffectEvent(() => {
    const element = media.current;
    if (!starting || !element) return;
    if (source) {
      // Cleared before playing, so that a later change of the source doesn't start the sound a
      // second time.
      setStarting(false);
      playExclusive(element).then(
        () => setFailed(false),
        // Paused again before it began.
        (error: unknown) => !isAbort(error) && fail(),
      );
    } else if (blob.error) {
      fail();
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: `begin` reads them
  useEffect(() => begin(), [starting, source, blob.error]);

  const play = () => {
    if (!media.current) return;
    // Announced at the press, before the file is there, so that the player pressed last wins even
    // if an earlier one loads later.
    announceMediaPlay(media.current);
    if (blob.error) blobs.retryFailed();
    options.onStart?.();
    setRequested(true);
    setStarting(true);
  };
  const stopped = () => {
    setPlaying(false);
    halo.current?.stop();
  };

  return {
    media,
    host,
    playing,
    loading: starting,
    position,
    duration,
    failed,
    play,
    toggle() {
      // A press during loading takes the start back instead of asking again.
      if (!playing && !starting) return play();
      setStarting(false);
      media.current?.pause();
    },
    seek(seconds) {
      if (!media.current || duration === 0) return;
      media.current.currentTime = seconds;
      setPosition(seconds);
    },
    audio: {
      src: source ?? undefined,
      preload: 'metadata',
      onLoadedMetadata({ currentTarget }) {
        // Puts a new element where the last one for this `url` was left.
        if (position > 0) currentTarget.currentTime = position;
      },
      onPlay({ currentTarget }) {
        setPlaying(true);
        announceMediaPlay(currentTarget);
        options.onStart?.();
        void halo.current?.start();
      },
      onPause({ currentTarget }) {
        setPosition(currentTarget.currentTime);
        stopped();
      },
      onTimeUpdate({ currentTarget }) {
        // An element that loads again is at its beginning until then.
        if (currentTarget.readyState > HTMLMediaElement.HAVE_NOTHING) setPosition(currentTarget.currentTime);
      },
      onDurationChange({ currentTarget }) {
        setMeasured(Number.isFinite(currentTarget.duration) ? currentTarget.duration : 0);
      },
      onEnded() {
        stopped();
        // At the natural end a browser fires `pause` before `ended`, and `onPause` has just stored
        // the end as the position. Forgetting it here lets the next player begin at 0.
        forgetPosition();
        options.onEnded?.();
      },
      onError() {
        // Without a source there is nothing that could have failed to play.
        if (!source) return;
        stopped();
        fail();
      },
    },
  };
}
