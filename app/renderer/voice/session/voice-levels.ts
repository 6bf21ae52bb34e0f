import { createStore } from 'zustand/vanilla';
import { LevelMeter } from '../../audio/live/level-meter';
import type { VoiceLevelsState } from '../voice-channel';

const TICK_MS = 50;
const SILENCE: VoiceLevelsState = { speakingUserIds: [], audioLevels: {} };

const clamp = (level: number) => Math.min(1, Math.max(0, level));

/** A rising level is approached, so that it doesn't jump; a falling one is followed at once. */
const nextLevel = (current: number, target: number): number =>
  target > current ? current + 0.82 * (target - current) : target;

/** Somebody who speaks may become a little quieter before they count as silent. */
export const isSpeaking = (level: number, wasSpeaking: boolean): boolean =>
  level >= (wasSpeaking ? 0.018 : 0.035);

const shownLevel = (level: number): number => clamp((level - 0.008) / 0.25);

interface OwnVoice {
  readonly userId: string;
  /** What others hear of the user; null while that is nothing. */
  stream(): MediaStream | null;
}

/** Who speaks, and how loudly. */
export class VoiceLevels {
  readonly state = createStore<VoiceLevelsState>(() => SILENCE);
  private readonly levels = new Map<string, number>();
  private targets = new Map<string, number>();
  private timer: ReturnType<typeof setInterval> | undefined;
  private meter: LevelMeter | null = null;

  start(own: OwnVoice): void {
    this.stop();
    this.meter = new LevelMeter();
    this.timer = setInterval(() => this.tick(own), TICK_MS);
  }

  stop(): void {
    clearInterval(this.timer);
    this.meter?.close();
    this.meter = null;
    this.levels.clear();
    this.targets.clear();
    this.state.setState(SILENCE);
  }

  /** Everybody who speaks, by user id, as the room reports it. */
  setSpeakers(levels: ReadonlyMap<string, number>): void {
    this.targets = new Map(levels);
  }

  private tick(own: OwnVoice): void {
    this.targets.set(own.userId, clamp(((this.meter?.measure(own.stream()) ?? 0) - 0.004) / 0.04));
    const known = this.state.getState();
    const audioLevels: Record<string, number> = {};
    const speakingUserIds: string[] = [];
    for (const userId of new Set([...this.levels.keys(), ...this.targets.keys()])) {
      const level = nextLevel(this.levels.get(userId) ?? 0, this.targets.get(userId) ?? 0);
      const shown = shownLevel(level);
      if (shown < 0.01) {
        this.levels.delete(userId);
        continue;
      }
      this.levels.set(userId, level);
      audioLevels[userId] = shown;
      if (isSpeaking(level, known.speakingUserIds.includes(userId))) speakingUserIds.push(userId);
    }
    if (this.levels.size === 0 && Object.keys(known.audioLevels).length === 0) return;
    const isSame =
      speakingUserIds.length === known.speakingUserIds.length &&
      speakingUserIds.every((userId) => known.speakingUserIds.includes(userId));
    this.state.setState({ audioLevels, speakingUserIds: isSame ? known.speakingUserIds : speakingUserIds });
  }
}
