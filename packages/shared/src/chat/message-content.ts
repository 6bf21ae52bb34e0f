/** The members of an attachment that say how it is shown. */
export interface AttachmentKind {
  mimeType: string;
  displayMode?: string;
  type?: string;
  missingAt?: string | null;
}

/** What a message without text consists of, in a word; undefined without attachments. */
export function attachmentSummaryLabel(
  attachments: readonly AttachmentKind[] | undefined,
): string | undefined {
  if (!attachments?.length) return undefined;
  const present = attachments.filter(({ missingAt }) => !missingAt);
  if (present.length === 0) return 'Вложение недоступно';
  const isMedia = (one: AttachmentKind) => one.displayMode === 'media';
  const hasType = (one: AttachmentKind, family: string) => one.mimeType.toLowerCase().startsWith(family);
  if (present.some((one) => isMedia(one) && hasType(one, 'image/'))) return 'Изображение';
  if (present.some((one) => isMedia(one) && one.type === 'video')) return 'Видео';
  if (present.some(({ type }) => type === 'voice')) return 'Голосовое сообщение';
  if (present.some((one) => isMedia(one) && hasType(one, 'audio/'))) return 'Аудио';
  return 'Файл';
}

/** One line for the chat list. */
export function messagePreviewText(
  text: string | null | undefined,
  attachments?: readonly AttachmentKind[],
): string {
  const firstLine = text?.trim().split(/\r?\n/, 1)[0];
  return firstLine || attachmentSummaryLabel(attachments) || 'Новое сообщение';
}

export const SHARED_CONTENT_CATEGORIES = ['photos', 'videos', 'audio', 'files', 'links'] as const;
export type SharedContentCategory = (typeof SHARED_CONTENT_CATEGORIES)[number];

/** Where a chat's materials list the attachment. Only videos that every player shows count as videos. */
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

/** The distinct web links of a text, in their order. */
export function extractLinks(text: string): FoundLink[] {
  const found = new Map<string, FoundLink>();
  for (const [run] of text.matchAll(/https?:\/\/[^\s<>"']+/gi)) {
    const url = run.replace(/[.,!?;:\])}]+$/, '');
    if (!found.has(url) && URL.canParse(url)) {
      found.set(url, { url, domain: new URL(url).hostname.replace(/^www\./, '') });
    }
  }
  return [...found.values()];
}

/** How much text a search result shows on each side of the match. */
const FRAGMENT_MARGIN = 48;

/** The surroundings of a match on one line, "…" where they are cut. The needle is in lower case. */
export function searchFragment(source: string, needle: string): string {
  const line = source.replace(/\s+/g, ' ').trim();
  const at = line.toLocaleLowerCase().indexOf(needle);
  if (at < 0) return line.slice(0, 2 * FRAGMENT_MARGIN);
  const start = Math.max(0, at - FRAGMENT_MARGIN);
  const end = Math.min(line.length, at + needle.length + FRAGMENT_MARGIN);
  return `${start > 0 ? '…' : ''}${line.slice(start, end)}${end < line.length ? '…' : ''}`;
}
