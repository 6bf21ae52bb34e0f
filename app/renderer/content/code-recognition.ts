import type { ContentFormat, Mention } from '@nadri/api-client';
import { fenceDetectedCode } from './code-blocks';

/** The text in the form in which it is sent. When recognition fails, it stays as typed. */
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
