/** Whoever has just written Russian types these letters in place of those that look the same. */
const CYRILLIC: Record<string, string> = { а: 'a', в: 'b', с: 'c', е: 'e' };

/** Codes are typed with capitals, hyphens or without the gaps. */
export const normalizeTransferCode = (code: string): string =>
  code
    .toLowerCase()
    .replace(/[\s-]+/g, '')
    .replace(/[авсе]/g, (letter) => CYRILLIC[letter]!);

/** As both devices compute it. */
export const formatTransferCode = (code: string): string =>
  (normalizeTransferCode(code).match(/.{1,4}/gu) ?? []).join(' ');
