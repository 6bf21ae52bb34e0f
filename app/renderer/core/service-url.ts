/*
 * Puts the service's origin before a path; full addresses pass unchanged.
 */
import { API_ORIGIN } from '@nadri/shared/configuration';

export function absoluteApiUrl(path: string | null | undefined): string | undefined {
  if (!path) return undefined;
  return path.startsWith('http') ? path : API_ORIGIN + path;
}
