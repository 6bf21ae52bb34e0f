import type { ContentFormat, Mention } from '@nadri/api-client';
import { fenceDetectedCode } from './code-blocks';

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
