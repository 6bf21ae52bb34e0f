/** Codes are typed with capitals, hyphens or without the gaps. */
export const normalizeTransferCode = (code: string): string => code.toLowerCase().replace(/[\s-]+/g, '');

/** As both devices compute it. */
export const formatTransferCode = (code: string): string =>
  (normalizeTransferCode(code).match(/.{1,4}/gu) ?? []).join(' ');
