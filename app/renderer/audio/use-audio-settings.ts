/*
 * Gives a component the current audio settings and renders it again when they change.
 */
import { useSyncExternalStore } from 'react';
import { type AudioSettings, getAudioSettings, subscribeAudioSettings } from './audio-settings';

export function useAudioSettings(): AudioSettings {
  return useSyncExternalStore(subscribeAudioSettings, getAudioSettings);
}
