import { LocalAudioTrack, LocalVideoTrack, type TrackPublishOptions } from 'livekit-client';
import { stopTracks } from '../../audio/live/load-worklet';
import { PublishedCapture, type Publisher } from '../../audio/live/published-capture';
import { UserError } from '../../core/user-error';
import type { PlatformAdapter } from '../../platform/platform';
import {
  type ScreenShareInfo,
  type ScreenShareRequest,
  screenShareAudioPublishOptions,
  screenSharePublishOptions,
  screenShareResolutionLimit,
  screenShareVideoConstraints,
  systemAudioConstraints,
} from '../share-settings';
import type { SentStream } from '../streaming-telemetry';

/** After a change of its size a capture reports the former one for a moment. */
const SETTLING_MS = 1_000;

export interface SharedScreen {
  readonly track: LocalVideoTrack;
  readonly trackSid: string;
  readonly info: ScreenShareInfo;
  readonly requested: SentStream['requested'];
}

export type ScreenSources = Pick<PlatformAdapter, 'selectDisplayMediaSource' | 'listDisplayMediaSources'>;

/** The shared screen or window was closed since the user chose it. */
class SourceGoneError extends UserError {
  override readonly name = 'NotFoundError';

  constructor() {
    super('Выбранный источник больше недоступен');
  }
}

/** A screen or window that the user shares in a media room. */
export class ScreenShare {
  /** Changes with each start and stop, so that a slow start notices that it is no longer wanted. */
  private wish: object | null = null;
  private capture: PublishedCapture | null = null;

  constructor(
    private readonly publisher: Publisher,
    private readonly sources: ScreenSources,
    /** Null at its end. */
    private readonly changed: (screen: SharedScreen | null) => void,
  ) {}

  async start(request: ScreenShareRequest): Promise<void> {
    if (this.wish) return;
    const wish = {};
    this.wish = wish;
    try {
      const stream = await this.open(request);
      if (this.wish !== wish) return stopTracks(stream);
      const capture = new PublishedCapture(stream, this.publisher);
      this.capture = capture;
      const screen = await share(capture, request);
      if (this.wish !== wish) return;
      this.changed(screen);
      // It may have been closed before anybody listened.
      const end = () => this.capture === capture && this.stop();
      screen.track.mediaStreamTrack.addEventListener('ended', end);
      if (screen.track.mediaStreamTrack.readyState === 'ended') end();
    } catch (error) {
      if (this.wish !== wish) return;
      this.stop();
      throw error;
    }
  }

  stop(): void {
    if (!this.wish) return;
    this.wish = null;
    this.capture?.end();
    this.capture = null;
    this.changed(null);
  }

  private async open(request: ScreenShareRequest): Promise<MediaStream> {
    const { sourceId, systemAudio } = request;
    try {
      await this.sources.selectDisplayMediaSource(sourceId, systemAudio);
      return await navigator.mediaDevices.getDisplayMedia({
        video: screenShareVideoConstraints(request),
        audio: systemAudioConstraints(request),
      });
    } catch (error) {
      if (sourceId === 'browser') throw error;
      const sources = await this.sources.listDisplayMediaSources().catch(() => null);
      throw sources?.some(({ id }) => id === sourceId) === false ? new SourceGoneError() : error;
    } finally {
      this.sources.selectDisplayMediaSource(null).catch(() => {});
    }
  }
}

async function share(capture: PublishedCapture, request: ScreenShareRequest): Promise<SharedScreen> {
  const [video] = capture.stream.getVideoTracks();
  const [audio] = capture.stream.getAudioTracks();
  if (!video) throw new SourceGoneError();
  await fit(video, request);
  if (request.systemAudio && !audio) {
    throw new UserError(
      'Системный звук недоступен для выбранного источника. Отключите его в настройках трансляции.',
    );
  }
  video.contentHint = request.optimization;
  const track = new LocalVideoTrack(video, undefined, true);
  const { trackSid } = await capture.publish(track, publishOptions(request));
  const isHeard = audio !== undefined && (await shareSound(capture, audio, request));
  const { width = null, height = null, frameRate = null } = video.getSettings();
  const { profile, videoBitrateKbps } = request;
  const warning =
    audio && !isHeard
      ? 'Трансляция запущена без системного звука: сервер не разрешил публикацию аудиодорожки.'
      : null;
  const info = { profile, width, height, frameRate, videoBitrateKbps, systemAudio: isHeard, warning };
  return { track, trackSid, info, requested: wishes(request) };
}

/** What telemetry compares the stream with. */
function wishes({ resolution, frameRate, videoBitrateKbps, profile, optimization }: ScreenShareRequest) {
  const { width, height } = screenShareResolutionLimit(resolution) ?? { width: null, height: null };
  const bitrate = videoBitrateKbps * 1000;
  return {
    requested_width: width,
    requested_height: height,
    requested_fps: frameRate,
    requested_bitrate_bps: bitrate,
    requested_profile: profile,
    requested_optimization: optimization,
    capture_source_fps: frameRate,
    target_bitrate_bps: bitrate,
    degradation_preference: optimization === 'motion' ? 'maintain-framerate' : 'maintain-resolution',
  };
}

/** Some browsers can't encode H.264. */
function publishOptions(request: ScreenShareRequest): TrackPublishOptions {
  const options = screenSharePublishOptions(request);
  const codecs = RTCRtpSender.getCapabilities('video')?.codecs ?? [];
  if (options.videoCodec !== 'h264' || codecs.some(({ mimeType }) => mimeType === 'video/H264')) {
    return options;
  }
  return { ...options, videoCodec: 'vp8', simulcast: true };
}

async function fit(video: MediaStreamTrack, request: ScreenShareRequest): Promise<void> {
  try {
    await video.applyConstraints(screenShareVideoConstraints(request));
  } catch (error) {
    console.warn('[voice] selected screen-share constraints are unavailable', error);
    throw new UserError('Источник не поддерживает выбранное разрешение или FPS. Выберите меньшее значение.');
  }
  const limit = screenShareResolutionLimit(request.resolution);
  if (!limit) return;
  const fits = () => {
    const { width = 0, height = 0 } = video.getSettings();
    return width <= limit.width && height <= limit.height;
  };
  for (const end = Date.now() + SETTLING_MS; !fits(); ) {
    if (Date.now() > end) {
      throw new UserError(
        'Источник не применил выбранное разрешение трансляции. Выберите 1080p источник или меньший профиль.',
      );
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

/** A screen without its sound is better than none. */
async function shareSound(
  capture: PublishedCapture,
  audio: MediaStreamTrack,
  request: ScreenShareRequest,
): Promise<boolean> {
  const track = new LocalAudioTrack(audio, undefined, true);
  try {
    await capture.publish(track, screenShareAudioPublishOptions(request));
    return true;
  } catch (error) {
    console.warn('[voice] screen-share audio publication failed; continuing without audio', error);
    capture.withdraw(track);
    return false;
  }
}
