/*
 * Formats dates and sizes of shared material in Russian and tells links from files by their domain
 * field.
 */
import type { SharedContentItem } from './local-content';

export const materialDateFormat = new Intl.DateTimeFormat('ru', {
  day: 'numeric',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});

export function formatMaterialSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} Б`;
  let value = bytes / 1024;
  let unit = 'КБ';
  for (const larger of ['МБ', 'ГБ']) {
    if (value < 1024) break;
    value /= 1024;
    unit = larger;
  }
  // 1536 bytes give 1.5 КБ and 10240 give 10 КБ; sizes past ГБ stay in ГБ.
  return `${value.toFixed(value >= 10 ? 0 : 1)} ${unit}`;
}

export function isSharedLinkItem(
  item: SharedContentItem,
): item is Extract<SharedContentItem, { domain: string }> {
  return 'domain' in item;
}
