/*
 * Keeps the quality settings of a screen share and turns them into capture constraints and LiveKit
 * publish options. Stored text is parsed and repaired on loading, whereas settings that the user
 * is editing are only checked, and the first problem comes back as a message. Two localStorage
 * keys are in use: one for the settings in force, one for the last custom values, so that trying a
 * preset does not lose them. Bitrates are in Kbit/s until the publish options, which take bit/s.
 */
import type { TrackPublishOptions, VideoPreset } from 'livekit-client';
import type { PlatformAdapter } from '../platform/platform';

const profiles = ['presentation', 'game', 'custom'] as const;
/**
 * These lists supply both the types and the values that parsing accepts, so a value removed here
 * makes stored settings that use it fall back as a whole.
 */
export const shareResolutions = ['720p', '1080p', '1440p', 'source'] as const;
export const shareFrameRates = [5, 15, 30, 60] as const;

/**
 * Inclusive, in Kbit/s. The message in the validation repeats these numbers as text, so both must
 * change together.
 */
export const videoBitrateLimits = { min: 500, max: 15_000 };
const audioBitrateLimits = { min: 64, max: 192 };

/** The quality that the user wishes for a shared screen. */
export interface ScreenShareSettings {
  readonly profile: (typeof profiles)[number];
  readonly resolution: (typeof shareResolutions)[number];
  readonly frameRate: (typeof shareFrameRates)[number];
  readonly videoBitrateKbps: number;
  readonly audioBitrateKbps: number;
  readonly systemAudio: boolean;
  /**
   * Decides the priority and what is given up under load, and has a part in the choice of codec.
   */
  readonly optimization: 'detail' | 'motion';
}

export interface ScreenShareRequest extends ScreenShareSettings {
  /** A screen or window of the platform's list, or "browser" where the browser itself asks. */
  readonly sourceId: string;
}

/** What a running share really has. */
export interface ScreenShareInfo {
  readonly profile: ScreenShareSettings['profile'];
  readonly width: number | null;
  readonly height: number | null;
  readonly frameRate: number | null;
  readonly videoBitrateKbps: number;
  readonly systemAudio: boolean;
  readonly warning: string | null;
}

/**
 * The game's 1080p, 60 frames and 'motion' are together the case that is published as H.264, so
 * changing one of them also changes the codec. Its `systemAudio` is replaced by what the platform
 * can do when the user selects the profile.
 */
export const screenSharePresets: Readonly<Record<'presentation' | 'game', ScreenShareSettings>> = {
  presentation: {
    profile: 'presentation',
    resolution: '1080p',
    frameRate: 60,
    videoBitrateKbps: 2500,
    audioBitrateKbps: 96,
    systemAudio: false,
    optimization: 'detail',
  },
  game: {
    profile: 'game',
    resolution: '1080p',
    frameRate: 60,
    videoBitrateKbps: 8000,
    audioBitrateKbps: 128,
    systemAudio: true,
    optimization: 'motion',
  },
};

const SETTINGS_KEY = 'nadri.screen-share.settings.v1';
const CUSTOM_SETTINGS_KEY = 'nadri.screen-share.custom-settings.v1';

const customDefaults: ScreenShareSettings = { ...screenSharePresets.presentation, profile: 'custom' };

/**
 * Rounds first, then limits: 499.6 becomes 500. A missing value or a word gives NaN and takes the
 * fallback, but a stored null counts as 0 and so becomes the minimum.
 */
function wholeNumber(value: unknown, { min, max }: { min: number; max: number }, fallback: number): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.min(max, Math.max(min, Math.round(number))) : fallback;
}

/**
 * Resolution and frame rate must be among the offered values, otherwise the whole fallback is
 * used. The other fields are repaired one by one, so a bad bitrate does not cost the user the
 * rest.
 */
export function parseScreenShareSettings(
  text: string | null,
  fallback: ScreenShareSettings,
): ScreenShareSettings {
  let stored: Partial<Record<keyof ScreenShareSettings, unknown>> | null;
  try {
    // A missing entry is parsed as null and ends in the fallback below, like a stored null.
    stored = JSON.parse(text ?? 'null');
  } catch {
    return fallback;
  }
  // Property reads on a stored number or array just give undefined, so such values need no check
  // of their own.
  const resolution = shareResolutions.find((one) => one === stored?.resolution);
  const frameRate = shareFrameRates.find((one) => one === Number(stored?.frameRate));
  if (!stored || !resolution || !frameRate) return fallback;
  return {
    profile: stored.profile === 'game' || stored.profile === 'custom' ? stored.profile : fallback.profile,
    resolution,
    frameRate,
    videoBitrateKbps: wholeNumber(stored.videoBitrateKbps, videoBitrateLimits, fallback.videoBitrateKbps),
    audioBitrateKbps: wholeNumber(stored.audioBitrateKbps, audioBitrateLimits, fallback.audioBitrateKbps),
    systemAudio: stored.systemAudio === true,
    optimization: stored.optimization === 'motion' ? 'motion' : 'detail',
  };
}

function readStored(key: string, fallback: ScreenShareSettings): ScreenShareSettings {
  // Parsing handles bad text itself; this catch is for a localStorage that throws when it is
  // accessed.
  try {
    return parseScreenShareSettings(localStorage.getItem(key), fallback);
  } catch {
    return fallback;
  }
}

export function loadScreenShareSettings(): ScreenShareSettings {
  const { presentation } = screenSharePresets;
  const settings = readStored(SETTINGS_KEY, presentation);
  // The presentation's frame rate is fixed, so a stored 30 comes back as 60. Its other fields stay
  // as they were stored.
  return settings.profile === 'presentation' ? { ...settings, frameRate: presentation.frameRate } : settings;
}

export function loadCustomScreenShareSettings(): ScreenShareSettings {
  // The profile is set last, so whatever the stored text names, the result counts as custom.
  return { ...readStored(CUSTOM_SETTINGS_KEY, customDefaults), profile: 'custom' };
}

export function saveScreenShareSettings(settings: ScreenShareSettings): void {
  try {
    const text = JSON.stringify(settings);
    localStorage.setItem(SETTINGS_KEY, text);
    // Only custom settings reach the second key. A preset saved later leaves that copy as it was.
    if (settings.profile === 'custom') localStorage.setItem(CUSTOM_SETTINGS_KEY, text);
  } catch {
    // Without a storage they last as long as the stage is open.
  }
}

export function resetScreenShareSettings(): ScreenShareSettings {
  try {
    localStorage.removeItem(SETTINGS_KEY);
    // The custom copy goes too, so the custom profile starts again from the presentation's values.
    localStorage.removeItem(CUSTOM_SETTINGS_KEY);
  } catch {
    // Without a storage there is nothing to remove.
  }
  return screenSharePresets.presentation;
}

export function selectScreenShareProfile(
  profile: ScreenShareSettings['profile'],
  { systemAudioCapture }: Pick<PlatformAdapter['capabilities'], 'systemAudioCapture'>,
): ScreenShareSettings {
  if (profile === 'custom') return loadCustomScreenShareSettings();
  // A preset starts from its fixed values, without earlier changes. System sound is on only for
  // the game, and only where the platform can capture it.
  return { ...screenSharePresets[profile], systemAudio: profile === 'game' && systemAudioCapture };
}

/** Why a share with these settings can't begin, or null. */
export function validateScreenShareSettings(
  { systemAudio, resolution, frameRate, videoBitrateKbps, audioBitrateKbps }: ScreenShareSettings,
  platform: string,
): string | null {
  // Both ends are allowed. NaN fails both comparisons and is therefore refused.
  const isWithin = (value: number, { min, max }: { min: number; max: number }) =>
    value >= min && value <= max;
  if (systemAudio && platform !== 'win32') {
    return 'Захват системного звука в этой версии доступен только в Windows. Отключите системный звук.';
  }
  // Comes before the general range check, so 0 Kbit/s at 1440p and 60 frames gets this message,
  // not the one about 500 to 15000.
  if (resolution === '1440p' && frameRate === 60 && videoBitrateKbps < 8000) {
    return 'Для 1440p при 60 кадрах/с выберите видеобитрейт не ниже 8000 Кбит/с.';
  }
  if (!isWithin(videoBitrateKbps, videoBitrateLimits)) {
    return 'Выберите видеобитрейт от 500 до 15000 Кбит/с.';
  }
  if (!isWithin(audioBitrateKbps, audioBitrateLimits)) {
    return 'Выберите аудиобитрейт от 64 до 192 Кбит/с.';
  }
  return null;
}

/** Null when the source's own size is wished. */
export function screenShareResolutionLimit(
  resolution: ScreenShareSettings['resolution'],
): { readonly width: number; readonly height: number } | null {
  // There is no default case, so under strict null checks a new resolution does not compile until
  // it has a size here.
  switch (resolution) {
    case '720p':
      return { width: 1280, height: 720 };
    case '1080p':
      return { width: 1920, height: 1080 };
    case '1440p':
      return { width: 2560, height: 1440 };
    case 'source':
      return null;
  }
}

export function screenShareVideoConstraints({
  resolution,
  frameRate,
}: ScreenShareSettings): MediaTrackConstraints {
  // With `ideal` equal to `max`, the browser aims for the value and may deliver less, but not
  // more.
  const atMost = (value: number) => ({ ideal: value, max: value });
  const limit = screenShareResolutionLimit(resolution);
  return {
    ...(limit && { width: atMost(limit.width), height: atMost(limit.height) }),
    frameRate: atMost(frameRate),
  };
}

/** False when no sound is shared. */
export function systemAudioConstraints({ systemAudio }: ScreenShareSettings): MediaTrackConstraints | false {
  // An empty object would still ask the browser for sound; only false leaves it out.
  if (!systemAudio) return false;
  // The DOM's types do not know the first two.
  const constraints: MediaTrackConstraints & Record<string, unknown> = {
    restrictOwnAudio: true,
    suppressLocalAudioPlayback: false,
    echoCancellation: false,
    noiseSuppression: false,
    autoGainControl: false,
    channelCount: { ideal: 2 },
    sampleRate: { ideal: 48_000 },
  };
  // The switched-off processing is meant for speech and can damage music or game sound. Channel
  // count and sample rate are only `ideal`, so a source that can't meet them is still accepted.
  return constraints;
}

/** The smaller picture that goes out beside a game's own, for slow connections. */
const fallbackLayer = { width: 1280, height: 720, bitrateRatio: 3, maxBitrate: 3_000_000 };
const LEAST_LAYER_BITRATE = 1_500_000;

/**
 * There are three outcomes. 1080p at 60 frames with 'motion' goes out as one H.264 picture; a game
 * at 1080p that misses this case gets the fixed smaller layer beside it; everything else has
 * simulcast on, with no layers named here.
 */
export function screenSharePublishOptions({
  profile,
  resolution,
  frameRate,
  videoBitrateKbps,
  optimization,
}: ScreenShareSettings): TrackPublishOptions {
  const isMotion = optimization === 'motion';
  // Looks at the values, not the profile, so a custom share with the same three values is also
  // sent as H.264.
  const usesH264 = resolution === '1080p' && frameRate === 60 && isMotion;
  const maxBitrate = videoBitrateKbps * 1000;
  const { width, height, bitrateRatio, maxBitrate: most } = fallbackLayer;
  // A third of the main bitrate, kept between 1.5 and 3 Mbit/s: 6000 Kbit/s gives 2,000,000 bit/s,
  // 2500 is raised to 1,500,000 and 12000 is cut to 3,000,000.
  const layer = {
    width,
    height,
    encoding: {
      maxBitrate: Math.min(most, Math.max(LEAST_LAYER_BITRATE, Math.round(maxBitrate / bitrateRatio))),
      maxFramerate: frameRate,
      priority: 'medium',
    },
  } as VideoPreset;
  // Spreading false adds no key, so codec and layers are absent rather than undefined where they
  // do not apply. Under load, 'motion' gives up sharpness and 'detail' gives up frames.
  return {
    source: 'screen_share' as NonNullable<TrackPublishOptions['source']>,
    name: 'screen-share',
    simulcast: !usesH264,
    ...(usesH264 && { videoCodec: 'h264', backupCodec: false }),
    screenShareEncoding: { maxBitrate, maxFramerate: frameRate, priority: isMotion ? 'high' : 'medium' },
    degradationPreference: isMotion ? 'maintain-framerate' : 'maintain-resolution',
    ...(profile === 'game' && resolution === '1080p' && !usesH264 && { screenShareSimulcastLayers: [layer] }),
  };
}

export function screenShareAudioPublishOptions({
  audioBitrateKbps,
}: ScreenShareSettings): TrackPublishOptions {
  // Without `dtx`, sending goes on through silence. Stereo is forced to match the two channels
  // that the capture asks for.
  return {
    source: 'screen_share_audio' as NonNullable<TrackPublishOptions['source']>,
    name: 'screen-share-audio',
    stream: 'screen-share',
    audioPreset: { maxBitrate: audioBitrateKbps * 1000 },
    dtx: false,
    forceStereo: true,
  };
}
