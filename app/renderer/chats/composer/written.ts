/*
 * Converts what the user writes between the composer's state, a stored draft, an existing message
 * and the form that is sent. `writtenOf` and `draftOf` are counterparts, `writtenIn` starts from a
 * message, and `composeText` is the last step before sending. In between, `rewritten` applies a
 * change and `asMarkdown` switches the format. Each returns a value and leaves storing it to the
 * caller.
 */
import type { Mention } from '@nadri/api-client';
import { MAX_MESSAGE_LENGTH } from '@nadri/shared/chat/outbox-state';
import { applyCodeRecognition } from '../../content/code-recognition';
import type { DraftValue } from '../../content/draft-value';
import { firstPreviewUrl } from '../../content/first-preview-url';
import { markdownOfPlainText } from '../../content/markdown/writer';
import { rebaseMentions, trimTextWithMentions } from '../../content/mention-typing';
import type { Message } from '../../content/message';
import { isCodeRecognitionEnabled } from '../../core/code-recognition-setting';
import type { Composer, ComposerState } from './composer';

export const textTooLongText = `Текст слишком длинный: в одном сообщении помещается ${MAX_MESSAGE_LENGTH.toLocaleString('ru')} знаков.`;

/** A text as the user writes it. */
export type Written = Pick<
  ComposerState,
  'text' | 'contentFormat' | 'mentions' | 'dismissedPreviewUrls' | 'reply'
>;

/**
 * Shared by all who use it, so its arrays must be replaced, not changed in place.
 */
export const NOTHING_WRITTEN: Written = {
  text: '',
  contentFormat: 'markdown',
  mentions: [],
  dismissedPreviewUrls: [],
  reply: null,
};

export function writtenOf(draft: DraftValue): Written {
  const { text, contentFormat, mentions, dismissedPreviewUrls, replyToMessageId, replyQuote } = draft;
  // A reply needs both its id and its quote; a draft with only one of them opens without a reply.
  const reply = replyToMessageId && replyQuote ? { messageId: replyToMessageId, quote: replyQuote } : null;
  return { text, contentFormat, mentions, dismissedPreviewUrls, reply };
}

/**
 * Copies the arrays, so the draft doesn't share them with the composer. Without a reply or partner
 * the keys are absent, not undefined.
 */
export function draftOf(written: Written, partnerId?: string): DraftValue {
  const { text, contentFormat, mentions, dismissedPreviewUrls, reply } = written;
  return {
    text,
    contentFormat,
    mentions: [...mentions],
    dismissedPreviewUrls: [...dismissedPreviewUrls],
    ...(reply && { replyToMessageId: reply.messageId, replyQuote: reply.quote }),
    ...(partnerId && { partnerId }),
  };
}

export function writtenIn({ text, contentFormat, linkPreviewDisabled, mentions = [] }: Message): Written {
  // A message only says that its preview is off, not for which link. Taking its first link as
  // dismissed lets `composeText` arrive at the same flag while that link stays first.
  const url = linkPreviewDisabled ? firstPreviewUrl(text ?? '', contentFormat) : null;
  return {
    text: text ?? '',
    contentFormat,
    mentions: mentions.map(({ displayText: _, sourceText: __, ...mention }) => mention),
    dismissedPreviewUrls: url ? [url] : [],
    reply: null,
  };
}

export function rewritten(before: Written, value: Parameters<Composer['change']>[0]): Written {
  // Mentions that come with the change are taken as they are; otherwise the old ones are rebased
  // onto the new text. A change of the reply alone keeps the text.
  const { text = before.text, mentions = rebaseMentions(before.text, text, before.mentions) } = value;
  return { ...before, ...value, mentions };
}

export function asMarkdown(written: Written): Written {
  if (written.contentFormat === 'markdown') return written;
  const text = markdownOfPlainText(written.text);
  // Mentions belong to the exact text, so they are dropped as soon as the conversion alters it.
  const mentions = text === written.text ? written.mentions : [];
  return { ...written, text, contentFormat: 'markdown', mentions };
}

export interface ComposedText {
  /** Empty when only blanks were written. */
  text: string;
  mentions: Mention[];
  linkPreviewDisabled: boolean;
}

/** The written text in the form in which it is sent. */
export function composeText(written: Written): ComposedText {
  const { contentFormat, dismissedPreviewUrls } = written;
  const mentions = [...written.mentions];
  // Blanks alone, such as two spaces, give an empty text without mentions, whatever was dismissed.
  if (!written.text.trim()) return { text: '', mentions: [], linkPreviewDisabled: false };
  const composed =
    contentFormat === 'markdown'
      ? applyCodeRecognition(written.text, contentFormat, isCodeRecognitionEnabled(), mentions)
      : trimTextWithMentions(written.text, mentions);
  // Looks at the composed text, since that is what is sent and its first link decides.
  const url = dismissedPreviewUrls.length > 0 ? firstPreviewUrl(composed.text, contentFormat) : null;
  // If A was dismissed and the text now starts with link B, the preview stays on, even when A
  // follows later.
  return { ...composed, linkPreviewDisabled: url !== null && dismissedPreviewUrls.includes(url) };
}
