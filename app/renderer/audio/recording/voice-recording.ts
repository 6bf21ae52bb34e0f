export interface VoiceRecordingFormat {
  mimeType: string;
  extension: string;
}

const FORMATS: readonly VoiceRecordingFormat[] = [
  { mimeType: 'audio/webm;codecs=opus', extension: 'weba' },
  { mimeType: 'audio/ogg;codecs=opus', extension: 'ogg' },
  { mimeType: 'audio/webm', extension: 'weba' },
  { mimeType: 'audio/ogg', extension: 'ogg' },
];

export const pickVoiceRecordingFormat = (
  isSupported: (mimeType: string) => boolean,
): VoiceRecordingFormat | undefined => FORMATS.find(({ mimeType }) => isSupported(mimeType));

export interface VoiceRecording {
  readonly file: File;
  /** Seconds. */
  readonly duration: number;
  /** Loudness from 0 to 1, in order. */
  readonly waveform: number[];
}

/** The root mean square of bytes around 128, raised so that a normal voice can be seen. */
export function loudnessOf(samples: Uint8Array): number {
  let squares = 0;
  for (const sample of samples) squares += ((sample - 128) / 128) ** 2;
  return Math.min(1, Math.sqrt(squares / samples.length) * 4);
}

const WAVEFORM_BARS = 48;

/** Draws any number of levels with a few bars; each is as high as the loudest moment that it covers. */
export function reduceWaveform(levels: readonly number[]): number[] {
  const count = Math.min(WAVEFORM_BARS, levels.length);
  return Array.from({ length: count }, (_, bar) => {
    const from = Math.floor((bar * levels.length) / count);
    const to = Math.floor(((bar + 1) * levels.length) / count);
    const loudest = levels.slice(from, to).reduce((most, level) => Math.max(most, level), 0);
    return Math.round(loudest * 1000) / 1000;
  });
}
