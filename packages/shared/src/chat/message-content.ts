import { searchForm } from '../search-form';

/** The fields of an attachment that determine how it is shown. */
export interface AttachmentKind {
  mimeType: string;
  displayMode?: string;
  type?: string;
  missingAt?: string | null;
}

type Attachments = readonly AttachmentKind[] | null | undefined;

const NOTHING_TO_SHOW = 'Новое сообщение';

/** One word for a message's attachments; null without any. */
export function attachmentSummaryLabel(attachments: Attachments): string | null {
  if (!attachments?.length) return null;
  const available = attachments.filter(({ missingAt }) => !missingAt);
  if (available.length === 0) return 'Вложение недоступно';
  const media = available.filter(({ displayMode }) => displayMode === 'media');
  const isOf = (family: string) => (one: AttachmentKind) => one.mimeType.toLowerCase().startsWith(family);
  if (media.some(isOf('image/'))) return 'Изображение';
  if (media.some(({ type }) => type === 'video')) return 'Видео';
  if (available.some(({ type }) => type === 'voice')) return 'Голосовое сообщение';
  return media.some(isOf('audio/')) ? 'Аудио' : 'Файл';
}

function linesOf(text: string | null | undefined): string[] {
  return (text ?? '').trim().split(/\r?\n/);
}

/** The line above or below a block of code. */
const CODE_FENCE = /^\s*(?:```[^`]*|~~~.*)$/;

/** The text of a message in the chat list: its first line, or that of the code it begins with. */
export function messagePreviewText(text: string | null | undefined, attachments?: Attachments): string {
  const line = linesOf(text).find((one) => one.trim() && !CODE_FENCE.test(one));
  return line || attachmentSummaryLabel(attachments) || NOTHING_TO_SHOW;
}

/** The text of a message in a notification. */
export function notificationBodyText(text: string | null | undefined, attachments?: Attachments): string {
  const lines = linesOf(text).filter(Boolean).slice(0, 3);
  return lines.join('\n') || attachmentSummaryLabel(attachments) || NOTHING_TO_SHOW;
}

export const SHARED_CONTENT_CATEGORIES = ['photos', 'videos', 'audio', 'files', 'links'] as const;
export type SharedContentCategory = (typeof SHARED_CONTENT_CATEGORIES)[number];

/** The tab of a chat's materials that lists the attachment. Only videos that every player supports count as videos. */
export function sharedCategoryOf(attachment: AttachmentKind): SharedContentCategory {
  if (attachment.displayMode !== 'media') return 'files';
  const type = attachment.mimeType.toLowerCase();
  if (type.startsWith('image/')) return 'photos';
  if (type === 'video/mp4' || type === 'video/webm') return 'videos';
  return type.startsWith('audio/') ? 'audio' : 'files';
}

export interface FoundLink {
  url: string;
  /** The host without a leading "www.". */
  domain: string;
}

/** The distinct web links of a text, in order. */
export function extractLinks(text: string): FoundLink[] {
  const found = new Map<string, FoundLink>();
  for (const [run] of text.matchAll(/https?:\/\/[^\s<>"']+/gi)) {
    const url = run.replace(/(?<![.,!?;:\])}])[.,!?;:\])}]+$/, '');
    if (!found.has(url) && URL.canParse(url)) {
      found.set(url, { url, domain: new URL(url).hostname.replace(/^www\./, '') });
    }
  }
  return [...found.values()];
}

/** How much text a search result shows on each side of the match. */
const FRAGMENT_MARGIN = 48;

/** The text around a match on one line, with "…" where it is cut. The needle must be in its search form. */
export function searchFragment(source: string, needle: string): string {
  const line = source.replace(/\s+/g, ' ').trim();
  const at = searchForm(line).indexOf(needle);
  if (at < 0) return line.slice(0, 2 * FRAGMENT_MARGIN);
  const start = Math.max(0, at - FRAGMENT_MARGIN);
  const end = Math.min(line.length, at + needle.length + FRAGMENT_MARGIN);
  return `${start > 0 ? '…' : ''}${line.slice(start, end)}${end < line.length ? '…' : ''}`;
}
