/*
 * Keeps the switch for code recognition in localStorage and redraws the components that use it
 * when it changes.
 */
import { useSyncExternalStore } from 'react';

const SETTING_KEY = 'nadri:auto-recognize-code';
const SETTING_CHANGED = 'nadri:code-recognition-setting';

export function isCodeRecognitionEnabled(): boolean {
  try {
    // Only the exact text 'enabled' turns it on, so a missing key means off.
    return localStorage.getItem(SETTING_KEY) === 'enabled';
  } catch {
    return false;
  }
}

/** Fails when the setting cannot be stored. */
export function setCodeRecognitionEnabled(enabled: boolean): void {
  localStorage.setItem(SETTING_KEY, enabled ? 'enabled' : 'disabled');
  // The browser sends no storage event to the window that wrote, so this one tells its own
  // listeners.
  window.dispatchEvent(new Event(SETTING_CHANGED));
}

export function subscribeCodeRecognitionSetting(listener: () => void): () => void {
  // Storage events report changes in other windows.
  const events = [SETTING_CHANGED, 'storage'];
  for (const event of events) window.addEventListener(event, listener);
  return () => {
    for (const event of events) window.removeEventListener(event, listener);
  };
}

export function useCodeRecognitionSetting(): boolean {
  return useSyncExternalStore(subscribeCodeRecognitionSetting, isCodeRecognitionEnabled);
}
