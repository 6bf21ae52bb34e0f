/*
 * Keeps the volume and mute that the user has set for each person, as one JSON record in
 * localStorage. What is loaded is checked entry by entry, so damaged values turn into usable ones,
 * and audioOf answers for people without an entry.
 */
import { clampVolumePercent } from '../../audio/live/voice-filters';
import { guardedLocalStorage } from '../../core/guarded-storage';
import { readStoredJson } from '../../core/stored-json';
import type { ParticipantAudio } from '../voice-channel';

const STORAGE_KEY = 'nadri.voice.participant-audio.v1';

export type ParticipantAudioSettings = Readonly<Record<string, ParticipantAudio>>;

const UNCHANGED: ParticipantAudio = { volume: 100, muted: false };

/**
 * Only own keys count, so an id such as 'constructor' gets the defaults and not something
 * inherited.
 */
export const audioOf = (settings: ParticipantAudioSettings, userId: string): ParticipantAudio =>
  (Object.hasOwn(settings, userId) && settings[userId]) || UNCHANGED;

/** How loudly the user wants to hear each person on this computer. */
export function loadParticipantAudio(): ParticipantAudioSettings {
  const stored = readStoredJson(guardedLocalStorage, STORAGE_KEY);
  return Object.fromEntries(
    Object.entries(stored ?? {}).map(([userId, entry]) => [
      userId,
      { volume: clampVolumePercent(entry?.volume), muted: entry?.muted === true },
    ]),
  );
}

/**
 * Replaces the whole record, so a caller must pass the entries it wants to keep as well.
 */
export function saveParticipantAudio(settings: ParticipantAudioSettings): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(settings));
  } catch {
    // The choice holds until the page is loaded again.
  }
}
