/**
 * Synthesizes WAV recordings from formulas. A sound is a function from seconds to a level, which
 * one shared writer samples and stores behind a 44-byte header. The spoken hum and the bars drawn
 * for it share one volume curve, so they agree for the same duration.
 */
const RATE = 8000;
const HEADER_BYTES = 44;

/** A recording of one voice: 16 bits, 8 kHz. */
function wave(seconds: number, soundAt: (time: number) => number): Buffer {
  const samples = Math.round(seconds * RATE);
  // Two bytes per sample: one second takes 44 + 16000 bytes.
  const file = Buffer.alloc(HEADER_BYTES + samples * 2);
  file.write('RIFF', 0);
  // The RIFF size leaves out the first eight bytes, the tag and this field.
  file.writeUInt32LE(file.length - 8, 4);
  file.write('WAVEfmt ', 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(RATE * 2, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write('data', 36);
  file.writeUInt32LE(samples * 2, 40);
  for (let sample = 0; sample < samples; sample++) {
    // Clamping keeps the value within the range of a 16-bit integer, beyond which the write would
    // throw.
    const sound = Math.max(-1, Math.min(1, soundAt(sample / RATE)));
    file.writeInt16LE(Math.round(sound * 0x5fff), HEADER_BYTES + sample * 2);
  }
  return file;
}

/** The volume of a speaker who pauses between words. */
const loudness = (time: number) =>
  Math.max(0, Math.sin(time * 7.3) * 0.6 + Math.sin(time * 2.1) * 0.5) * Math.abs(Math.sin(time * 19));

/** A hum in the rhythm of speech. */
export function hum(seconds: number): Buffer {
  return wave(seconds, (time) => {
    const pitch = 130 + 25 * Math.sin(time * 3);
    return (
      loudness(time) * (Math.sin(time * pitch * 2 * Math.PI) + 0.4 * Math.sin(time * pitch * 6 * Math.PI))
    );
  });
}

export function waveformOf(seconds: number, bars = 64): number[] {
  // The small floor keeps silent bars visible. Bar 32 of 64 in a 9-second note samples 4.5
  // seconds.
  return Array.from({ length: bars }, (_, bar) => Math.min(1, 0.08 + loudness((bar / bars) * seconds)));
}

const MELODY = [0, 4, 7, 12, 7, 4, 5, 9, 12, 9, 5, 2];
const NOTE_SECONDS = 0.4;

/** A small tune on a plucked string. */
export function tune(seconds: number): Buffer {
  return wave(seconds, (time) => {
    // At 0.5 seconds the index is 1, so the note lies 4 semitones up, at about 330 Hz.
    const note = MELODY[Math.floor(time / NOTE_SECONDS) % MELODY.length] ?? 0;
    const pitch = 262 * 2 ** (note / 12);
    return Math.exp((-4 * (time % NOTE_SECONDS)) / NOTE_SECONDS) * Math.sin(time * pitch * 2 * Math.PI) * 0.8;
  });
}
