/** Makes speech stand out from the sound of a game. */
export const gameModeEq = {
  highpassHz: 120,
  bypassHighpassHz: 20,
  // No resonance at the edge.
  highpassQ: Math.SQRT1_2,
  lowShelfHz: 250,
  lowShelfDb: -4,
  presenceHz: 3000,
  presenceQ: 0.9,
  presenceDb: 4,
  transitionSeconds: 0.015,
};

/**
 * With no knee and a ratio of 20, a level 20 dB above the threshold is brought down to about 1 dB
 * above it.
 */
export const remoteLimiterSettings = {
  thresholdDb: -1,
  kneeDb: 0,
  ratio: 20,
  attackSeconds: 0.003,
  releaseSeconds: 0.25,
};

export const maxParticipantVolumePercent = 500;

export interface VoiceFilters {
  readonly highpass: BiquadFilterNode;
  readonly lowShelf: BiquadFilterNode;
  readonly presence: BiquadFilterNode;
}

/**
 * Outside game mode the filters stay in the chain but do next to nothing: the highpass drops to 20
 * Hz and both gains are 0 dB. So switching needs no reconnecting, which could be heard.
 */
const targets = (gameMode: boolean) => ({
  highpassHz: gameMode ? gameModeEq.highpassHz : gameModeEq.bypassHighpassHz,
  lowShelfDb: gameMode ? gameModeEq.lowShelfDb : 0,
  presenceDb: gameMode ? gameModeEq.presenceDb : 0,
});

/**
 * Sets everything at once, including the types and fixed values that rampGameModeFilters relies on
 * and leaves alone.
 */
export function configureVoiceFilters(
  { highpass, lowShelf, presence }: VoiceFilters,
  gameMode: boolean,
): void {
  const { highpassHz, lowShelfDb, presenceDb } = targets(gameMode);
  highpass.type = 'highpass';
  highpass.frequency.value = highpassHz;
  highpass.Q.value = gameModeEq.highpassQ;
  lowShelf.type = 'lowshelf';
  lowShelf.frequency.value = gameModeEq.lowShelfHz;
  lowShelf.gain.value = lowShelfDb;
  presence.type = 'peaking';
  presence.frequency.value = gameModeEq.presenceHz;
  presence.Q.value = gameModeEq.presenceQ;
  presence.gain.value = presenceDb;
}

export function rampGameModeFilters(
  { highpass, lowShelf, presence }: VoiceFilters,
  gameMode: boolean,
  context: AudioContext,
): void {
  const { highpassHz, lowShelfDb, presenceDb } = targets(gameMode);
  const { currentTime } = context;
  // The last argument is a time constant, not a duration: going from 20 to 120 Hz, the filter is
  // near 83 Hz after 15 ms and then closes in ever more slowly.
  highpass.frequency.setTargetAtTime(highpassHz, currentTime, gameModeEq.transitionSeconds);
  lowShelf.gain.setTargetAtTime(lowShelfDb, currentTime, gameModeEq.transitionSeconds);
  presence.gain.setTargetAtTime(presenceDb, currentTime, gameModeEq.transitionSeconds);
}

export function configureLimiter(limiter: DynamicsCompressorNode): void {
  limiter.threshold.value = remoteLimiterSettings.thresholdDb;
  limiter.knee.value = remoteLimiterSettings.kneeDb;
  limiter.ratio.value = remoteLimiterSettings.ratio;
  limiter.attack.value = remoteLimiterSettings.attackSeconds;
  limiter.release.value = remoteLimiterSettings.releaseSeconds;
}

/**
 * What isn't a finite number counts as 100, so undefined leaves the volume unchanged. Otherwise it
 * rounds and limits: 640 becomes 500, -5 becomes 0, but null becomes 0 too.
 */
export function clampVolumePercent(value: unknown): number {
  const percent = Number(value);
  if (!Number.isFinite(percent)) return 100;
  return Math.min(maxParticipantVolumePercent, Math.max(0, Math.round(percent)));
}

/**
 * 250 percent gives a gain of 2.5; the highest possible is 5.
 */
export const volumePercentToGain = (value: unknown): number => clampVolumePercent(value) / 100;
