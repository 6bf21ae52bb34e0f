import type { ContentFormat, Mention } from '@nadri/api-client';
import { useSyncExternalStore } from 'react';
import { fenceDetectedCode } from '../messages/code-blocks';

const SETTING_KEY = 'nadri:auto-recognize-code';
const SETTING_CHANGED = 'nadri:code-recognition-setting';

export function isCodeRecognitionEnabled(): boolean {
  try {
    return localStorage.getItem(SETTING_KEY) === 'enabled';
  } catch {
    return false;
  }
}

/** Fails when the setting cannot be stored. */
export function setCodeRecognitionEnabled(enabled: boolean): void {
  localStorage.setItem(SETTING_KEY, enabled ? 'enabled' : 'disabled');
  window.dispatchEvent(new Event(SETTING_CHANGED));
}

export function subscribeCodeRecognitionSetting(listener: () => void): () => void {
  // Storage events tell of changes in other windows.
  const events = [SETTING_CHANGED, 'storage'];
  for (const event of events) window.addEventListener(event, listener);
  return () => {
    for (const event of events) window.removeEventListener(event, listener);
  };
}

export function useCodeRecognitionSetting(): boolean {
  return useSyncExternalStore(subscribeCodeRecognitionSetting, isCodeRecognitionEnabled);
}

/** The text as it will be sent. When recognition fails, the message goes out as it was typed. */
export function applyCodeRecognition(
  text: string,
  contentFormat: ContentFormat,
  enabled: boolean,
  mentions: Mention[] = [],
): { text: string; mentions: Mention[] } {
  if (!enabled || contentFormat !== 'markdown') return { text, mentions };
  try {
    return fenceDetectedCode(text, mentions);
  } catch {
    return { text, mentions };
  }
}
