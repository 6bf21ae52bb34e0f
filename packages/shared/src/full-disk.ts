import { PROTECTED_STORAGE_FULL } from './chat/protected-json-state';

/** The disk is full, or what the browser allots of it. Of the protected store's errors only the message reaches a page. */
export const isDiskFull = (error: unknown): boolean =>
  error instanceof Error &&
  (error.name === 'QuotaExceededError' ||
    error.message === PROTECTED_STORAGE_FULL ||
    /^(?:ENOSPC|EDQUOT)\b/.test(error.message));
