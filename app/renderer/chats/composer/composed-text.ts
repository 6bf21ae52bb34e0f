/*
 * Turns what the user wrote into what is sent: the text after code recognition or trimming, its
 * mentions, and whether the link preview is off.
 */
import type { ContentFormat, Mention } from '@nadri/api-client';
import { applyCodeRecognition } from '../../content/code-recognition';
import { firstPreviewUrl } from '../../content/first-preview-url';
import { trimTextWithMentions } from '../../content/mention-typing';
import { isCodeRecognitionEnabled } from '../../core/code-recognition-setting';

interface WrittenText {
  readonly text: string;
  readonly contentFormat: ContentFormat;
  readonly mentions: readonly Mention[];
  readonly dismissedPreviewUrls: readonly string[];
}

export interface ComposedText {
  /** Empty when only blanks were written. */
  text: string;
  mentions: Mention[];
  linkPreviewDisabled: boolean;
}

/** The written text in the form in which it is sent. */
export function composeText(written: WrittenText): ComposedText {
  const { contentFormat, dismissedPreviewUrls } = written;
  // The input is readonly, so the helpers get an array of their own.
  const mentions = [...written.mentions];
  // Blank text leaves before either helper runs, and its mentions and dismissed previews are
  // dropped with it.
  if (!written.text.trim()) return { text: '', mentions: [], linkPreviewDisabled: false };
  const composed =
    contentFormat === 'markdown'
      ? applyCodeRecognition(written.text, contentFormat, isCodeRecognitionEnabled(), mentions)
      : trimTextWithMentions(written.text, mentions);
  // Only the first link of the composed text counts: if a was dismissed and b now comes first, the
  // preview stays on.
  const url = dismissedPreviewUrls.length > 0 ? firstPreviewUrl(composed.text, contentFormat) : null;
  return { ...composed, linkPreviewDisabled: url !== null && dismissedPreviewUrls.includes(url) };
}
