import type { Fields } from '../core/fields';
import { badRequest } from '../core/http-error';
import type { Clock } from '../core/time';

export const LONGEST_NAME = 100;

/** A trimmed name; `missing` is the error text that clients know for an empty one. */
export function readName(body: Fields, missing: string): string {
  const name = body.optionalText('name')?.trim();
  if (!name) throw badRequest(missing);
  return withinLimit('name', name, LONGEST_NAME);
}

/** A trimmed text or null for none. */
export function readOptional(body: Fields, field: string, max: number): string | null {
  const text = body.optionalText(field, { max: 10 * max })?.trim();
  return text ? withinLimit(field, text, max) : null;
}

/** A future time, or null. A past one would end before it began. */
export function readDeadline(body: Fields, field: string, clock: Clock): number | null {
  const time = body.optionalTime(field) ?? null;
  if (time !== null && time <= clock()) throw badRequest(`${field} must lie in the future`);
  return time;
}

function withinLimit(field: string, text: string, max: number): string {
  if (text.length > max) throw badRequest(`${field} must not exceed ${max} characters`);
  return text;
}
