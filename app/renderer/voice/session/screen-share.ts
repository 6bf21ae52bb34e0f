/*
 * Opens a screen or window, brings it to the requested size and publishes it with its sound.
 * CaptureSwitch runs the two steps, first open() for the stream and then share() for the
 * publishing, and hands the result to the caller's callback. Everything that may refuse the user's
 * request is checked before the video is published, while missing permission for the sound only
 * leads to a warning.
 */
import { LocalVideoTrack, type TrackPublishOptions } from 'livekit-client';
import { CaptureSwitch } from '../../audio/live/capture-switch';
import { publishSound } from '../../audio/live/publish-sound';
import type { PublishedCapture, Publisher } from '../../audio/live/published-capture';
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

/**
 * What the rest of the app learns of a running share: info holds what the capture really delivers,
 * requested what was asked for.
 */
export interface SharedScreen {
  readonly track: LocalVideoTrack;
  readonly trackSid: string;
  readonly info: ScreenShareInfo;
  readonly requested: SentStream['requested'];
}

export type ScreenSources = Pick<PlatformAdapter, 'selectDisplayMediaSource' | 'listDisplayMediaSources'>;

/** The shared screen or window was closed since the user chose it. */
class SourceGoneError extends UserError {
  /**
   * Takes the name that browsers use for a missing device or source, so code that looks at names
   * treats both alike.
   */
  override readonly name = 'NotFoundError';

  constructor() {
    super('Выбранный источник больше недоступен');
  }
}

/** A screen or window that the user shares in a media room. */
export class ScreenShare {
  private readonly capture: CaptureSwitch<SharedScreen>;

  constructor(
    publisher: Publisher,
    private readonly sources: ScreenSources,
    /** Null at its end. */
    changed: (screen: SharedScreen | null) => void,
  ) {
    this.capture = new CaptureSwitch(publisher, changed);
  }

  start(request: ScreenShareRequest): Promise<void> {
    return this.capture.start(
      () => this.open(request),
      (capture) => share(capture, request),
    );
  }

  stop(): void {
    this.capture.stop();
  }

  private async open(request: ScreenShareRequest): Promise<MediaStream> {
    const { sourceId, systemAudio } = request;
    try {
      // The source has to be chosen before getDisplayMedia is called, because that call carries
      // only constraints and no id.
      await this.sources.selectDisplayMediaSource(sourceId, systemAudio);
      // The await is needed here: without it a refusal would pass by the catch, and the finally
      // would withdraw the choice too early.
      return await navigator.mediaDevices.getDisplayMedia({
        video: screenShareVideoConstraints(request),
        audio: systemAudioConstraints(request),
      });
    } catch (error) {
      // For 'browser' the error goes on as it is, without a look into the list of sources.
      if (sourceId === 'browser') throw error;
      const sources = await this.sources.listDisplayMediaSources().catch(() => null);
      // Only a list that was read and lacks the id proves that the source is gone. If the list
      // itself failed, sources is null, the comparison is false, and the first error is thrown.
      throw sources?.some(({ id }) => id === sourceId) === false ? new SourceGoneError() : error;
    } finally {
      // Withdraws the choice after success and failure alike, so it does not serve a later
      // capture. Nobody waits for it, and its failure changes nothing.
      this.sources.selectDisplayMediaSource(null).catch(() => {});
    }
  }
}

async function share(capture: PublishedCapture, request: ScreenShareRequest): Promise<SharedScreen> {
  const [video] = capture.stream.getVideoTracks();
  const [audio] = capture.stream.getAudioTracks();
  if (!video) throw new SourceGoneError();
  // Done before publishing, so that others never get a picture larger than requested.
  await fit(video, request);
  // Sound that was asked for but not captured stops the share here, while nothing has been
  // published yet.
  if (request.systemAudio && !audio) {
    throw new UserError(
      'Системный звук недоступен для выбранного источника. Отключите его в настройках трансляции.',
    );
  }
  video.contentHint = request.optimization;
  // The last argument tells livekit that the track comes from the app and was not captured by the
  // library.
  const track = new LocalVideoTrack(video, undefined, true);
  const { trackSid } = await capture.publish(track, publishOptions(request));
  // The video is already on its way, so a refusal of the sound no longer ends the share. It shows
  // in the warning and in systemAudio below.
  const isHeard = await publishSound(capture, screenShareAudioPublishOptions(request));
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
  // Settings count in kilobits, telemetry in bits: 2500 becomes 2500000.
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
  // Capabilities may be null. The list is then empty, and a request for H.264 falls back to VP8.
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
  // Without a limit for the resolution any size is accepted, and nothing needs to settle.
  const limit = screenShareResolutionLimit(request.resolution);
  if (!limit) return;
  const fits = () => {
    // A size that is not reported counts as 0 and so as fitting; the wait is only for a size known
    // to be too large.
    const { width = 0, height = 0 } = video.getSettings();
    return width <= limit.width && height <= limit.height;
  };
  // The size is checked before any waiting, so a capture that fits costs no time. With a limit of
  // 1280 by 720, a capture that still reports 1920 by 1080 is asked again every 50 ms and refused
  // once a second has passed.
  for (const end = Date.now() + SETTLING_MS; !fits(); ) {
    if (Date.now() > end) {
      throw new UserError(
        'Источник не применил выбранное разрешение трансляции. Выберите 1080p источник или меньший профиль.',
      );
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}
