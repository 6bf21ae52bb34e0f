/** Each from 0 to 1; an attack is how much louder the band has become since the previous spectrum. */
export interface AudioBands {
  low: number;
  high: number;
  lowAttack: number;
  highAttack: number;
}

/**
 * `from` and `to` are frequencies in the unit of the sample rate, both inclusive. The power shapes
 * the measured value first, then the gain multiplies it.
 */
interface Band {
  from: number;
  to: number;
  levelGain: number;
  attackGain: number;
  levelPower: number;
  attackPower: number;
}

const LOW_BANDS: readonly Band[] = [
  { from: 35, to: 70, levelGain: 1.25, attackGain: 2.6, levelPower: 0.78, attackPower: 0.8 },
  { from: 70, to: 140, levelGain: 1.25, attackGain: 2.6, levelPower: 1, attackPower: 1 },
  { from: 140, to: 250, levelGain: 1.12, attackGain: 2.35, levelPower: 1, attackPower: 1 },
];
const HIGH_BANDS: readonly Band[] = [
  { from: 2500, to: 14_000, levelGain: 1.12, attackGain: 2.2, levelPower: 1, attackPower: 1 },
];

export function analyzeAudioBands(
  spectrum: Uint8Array,
  previous: Uint8Array | null,
  sampleRate: number,
  fftSize: number,
): AudioBands {
  // The distance between two neighbouring bins: 48000 / 2048 gives about 23.4 Hz.
  const binWidth = sampleRate / fftSize;
  // Written as `!(x > 0)` so that NaN is caught as well as zero and negative values.
  if (spectrum.length === 0 || !(sampleRate > 0) || !(fftSize > 0)) {
    return { low: 0, high: 0, lowAttack: 0, highAttack: 0 };
  }
  const measure = (bands: readonly Band[]) => {
    // A band without a bin of its own comes back as null and is dropped here, so it doesn't pull
    // the average down as a zero would.
    const measured = bands.flatMap((band) => measureBand(spectrum, previous, binWidth, band) ?? []);
    return {
      level: rootMeanSquare(measured.map(({ level }) => level)),
      attack: rootMeanSquare(measured.map(({ attack }) => attack)),
    };
  };
  const low = measure(LOW_BANDS);
  const high = measure(HIGH_BANDS);
  return { low: low.level, high: high.level, lowAttack: low.attack, highAttack: high.attack };
}

function rootMeanSquare(values: readonly number[]): number {
  if (values.length === 0) return 0;
  return Math.sqrt(values.reduce((sum, value) => sum + value * value, 0) / values.length);
}

function measureBand(spectrum: Uint8Array, previous: Uint8Array | null, binWidth: number, band: Band) {
  // Bin 0 is the constant part of the signal, not a tone, so it is left out. With bins of 23.4 Hz,
  // the band from 35 to 70 covers just bin 2.
  const first = Math.max(1, Math.ceil(band.from / binWidth));
  const last = Math.min(spectrum.length - 1, Math.floor(band.to / binWidth));
  const count = last - first + 1;
  if (count < 1) return null;
  let squares = 0;
  let peak = 0;
  let riseSquares = 0;
  let risePeak = 0;
  for (let bin = first; bin <= last; bin += 1) {
    const value = spectrum[bin]! / 255;
    // A band that gets quieter has no negative attack, and without a previous spectrum there is no
    // attack at all. `previous` must be as long as `spectrum`, or the missing bins turn the result
    // into NaN.
    const rise = previous ? Math.max(0, value - previous[bin]! / 255) : 0;
    squares += value * value;
    peak = Math.max(peak, value);
    riseSquares += rise * rise;
    risePeak = Math.max(risePeak, rise);
  }
  // The peak keeps a single loud bin from vanishing in the average: for 1, 0, 0, 0 the root mean
  // square is 0.5 and the level 0.65.
  const level = Math.sqrt(squares / count) * 0.7 + peak * 0.3;
  const attack = Math.sqrt(riseSquares / count) * 0.45 + risePeak * 0.55;
  // A power below 1 lifts quiet values: 0.5 in the lowest band becomes 0.58, and 0.73 after the
  // gain. Gains above 1 can overshoot, hence the limit.
  return {
    level: Math.min(1, level ** band.levelPower * band.levelGain),
    attack: Math.min(1, attack ** band.attackPower * band.attackGain),
  };
}
