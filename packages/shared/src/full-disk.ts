/** The disk is full, or what the browser allots of it. Of the host's errors only the message reaches a page. */
export const isDiskFull = (error: unknown): boolean =>
  error instanceof Error &&
  (error.name === 'QuotaExceededError' || /^(?:ENOSPC|EDQUOT)\b/.test(error.message));
