// Plays the application's sounds into files: node app/resources/make-sounds.mjs (needs ffmpeg)
import { spawnSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';

const RATE = 44_100;
/** Loud enough over a fan, quiet enough for headphones. */
const PEAK = 0.5;
/** Tones that don't fade sound as loud as the others at a lower height. */
const STEADY_PEAK = 0.22;
const folder = join(import.meta.dirname, 'sounds');

const NOTES = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 };
/** "A4" is 440 Hz. */
function frequency(name) {
  const semitones = NOTES[name[0]] - 9 + 12 * (Number(name[1]) - 4);
  return 440 * 2 ** (semitones / 12);
}

/** A struck bar of a xylophone: each overtone is fainter and fades sooner. */
const bell = { overtones: [1, 0.35, 0.12], attack: 0.004, fade: 0.22 };
/** Softer and longer, for what repeats. */
const chime = { overtones: [1, 0.22, 0.05], attack: 0.012, fade: 0.45 };
/** A steady tone of a telephone line. */
const line = { overtones: [1, 0.08], attack: 0.03, steady: true };

/** Each note: name, start and length in seconds, voice, and its share of the loudness. */
const sounds = {
  'nadri-notification': {
    length: 0.7,
    notes: [
      ['E5', 0, 0.5, bell],
      ['B5', 0.09, 0.6, bell, 0.8],
    ],
  },
  // Looped: the silence at the end is the pause between two rings.
  nadri_call_calling: {
    length: 4,
    notes: [
      ['A4', 0, 1, line, 0.45],
      ['D4', 0, 1, line, 0.3],
    ],
  },
  nadri_call_incoming: {
    length: 3,
    notes: [0, 0.9].flatMap((start) => [
      ['G4', start, 0.9, chime],
      ['C5', start + 0.16, 0.9, chime],
      ['E5', start + 0.32, 0.9, chime],
      ['G5', start + 0.48, 1.1, chime, 0.8],
    ]),
  },
  nadri_call_unavailable: {
    length: 1.9,
    notes: [
      ['G4', 0, 0.28, line],
      ['E4', 0.4, 0.28, line],
      ['C4', 0.8, 0.9, line],
    ],
  },
  nadri_call_start: {
    length: 0.7,
    notes: [
      ['C5', 0, 0.4, bell],
      ['G5', 0.11, 0.55, bell],
    ],
  },
  nadri_call_end: {
    length: 0.8,
    notes: [
      ['G4', 0, 0.4, bell],
      ['C4', 0.14, 0.6, bell],
    ],
  },
  nadri_voice_join: {
    length: 0.55,
    notes: [
      ['E4', 0, 0.35, bell],
      ['A4', 0.09, 0.45, bell],
    ],
  },
  // Played at double speed.
  nadri_voice_leave: {
    length: 1.1,
    notes: [
      ['A3', 0, 0.7, chime],
      ['E3', 0.18, 0.9, chime],
    ],
  },
  nadri_voice_stream: {
    length: 0.8,
    notes: [
      ['D5', 0, 0.35, bell],
      ['F5', 0.08, 0.35, bell],
      ['A5', 0.16, 0.6, bell],
    ],
  },
  nadri_self_voice_connected: {
    length: 0.75,
    notes: [
      ['A4', 0, 0.4, chime],
      ['E5', 0.12, 0.6, chime],
    ],
  },
  nadri_self_channel_disconnected: {
    length: 0.85,
    notes: [
      ['E5', 0, 0.4, chime],
      ['A4', 0.12, 0.4, chime],
      ['E4', 0.24, 0.6, chime],
    ],
  },
};

function play({ length, notes }) {
  const peak = notes.some(([, , , voice]) => voice.steady) ? STEADY_PEAK : PEAK;
  const samples = new Float32Array(Math.round(length * RATE));
  for (const [name, start, duration, voice, loudness = 1] of notes) {
    const end = Math.min(duration, length - start);
    const first = Math.round(start * RATE);
    for (let index = 0; index < end * RATE; index++) {
      const time = index / RATE;
      // Without a rise and a release every note would click.
      const edges = Math.min(1, time / voice.attack, (end - time) / 0.03);
      let value = 0;
      voice.overtones.forEach((strength, overtone) => {
        const decay = voice.steady ? 1 : Math.exp((-time * (1 + overtone)) / voice.fade);
        value += strength * decay * Math.sin(2 * Math.PI * frequency(name) * (overtone + 1) * time);
      });
      samples[first + index] += value * loudness * Math.max(0, edges);
    }
  }
  const loudest = samples.reduce((most, value) => Math.max(most, Math.abs(value)), 0);
  return samples.map((value) => (value / loudest) * peak);
}

mkdirSync(folder, { recursive: true });
for (const [name, sound] of Object.entries(sounds)) {
  const input = ['-f', 'f32le', '-ar', String(RATE), '-ac', '1', '-i', 'pipe:0'];
  const output = ['-codec:a', 'libmp3lame', '-b:a', '96k', '-map_metadata', '-1', '-fflags', '+bitexact'];
  const { status, error } = spawnSync(
    'ffmpeg',
    ['-y', '-loglevel', 'error', ...input, ...output, join(folder, `${name}.mp3`)],
    { input: Buffer.from(play(sound).buffer), stdio: ['pipe', 'inherit', 'inherit'] },
  );
  if (status !== 0) throw error ?? new Error(`ffmpeg could not write ${name}`);
}
