import { isPlainRecord } from '@nadri/shared/values';

/**
 * Readers give each value of a response the type that the pages rely on: one wrong member must not cost the user a whole
 * list, or the window. A reader returns undefined for what is of no use.
 */
export type Reader<T> = (value: unknown) => T | undefined;

const isTime = (value: unknown): value is string =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value));

export const id: Reader<string> = (value) => (typeof value === 'string' && value ? value : undefined);
export const text: Reader<string> = (value) => (typeof value === 'string' ? value : '');
export const textOrNull: Reader<string | null> = (value) => (typeof value === 'string' ? value : null);
export const timeOrNull: Reader<string | null> = (value) => (isTime(value) ? value : null);
export const time: Reader<string> = (value) => (isTime(value) ? value : new Date(0).toISOString());
export const amount: Reader<number> = (value) => (Number.isFinite(value) ? (value as number) : 0);
export const flag: Reader<boolean> = (value) => value === true;

/** The first choice stands for what is unknown. */
export const oneOf =
  <const Choice extends string>(first: Choice, ...others: Choice[]): Reader<Choice> =>
  (value) =>
    others.find((choice) => choice === value) ?? first;

export const orNull =
  <T>(read: Reader<T>): Reader<T | null> =>
  (value) =>
    read(value) ?? null;

/** Goes without entries that are of no use, and those whose id another one has. */
export const listOf =
  <T>(read: Reader<T>): Reader<T[]> =>
  (value) => {
    const entries = Array.isArray(value) ? value.map(read).filter((one) => one !== undefined) : [];
    const ids = new Set<unknown>();
    return entries.filter((one) => {
      const key = isPlainRecord(one) ? (one['id'] ?? one['userId'] ?? one) : one;
      return !ids.has(key) && ids.add(key);
    });
  };

type Readers<T> = { readonly [Name in keyof T]?: Reader<NonNullable<T[Name]> | Extract<T[Name], null>> };

/** Of no use when one of its members is, unless that may be absent. Members without a reader stay as they are. */
export const record =
  <T extends object>(members: Readers<T>, optional: Readers<T> = {}): Reader<T> =>
  (value) => {
    if (!isPlainRecord(value)) return undefined;
    const result: Record<string, unknown> = { ...value };
    for (const [name, read] of Object.entries<Reader<unknown> | undefined>({ ...members, ...optional })) {
      result[name] = read?.(value[name]);
      if (result[name] !== undefined) continue;
      if (name in members) return undefined;
      delete result[name];
    }
    return result as T;
  };

/** For what nothing can be shown without. */
export function required<T>(read: Reader<T>, value: unknown): T {
  const result = read(value);
  if (result === undefined || (Array.isArray(result) && !Array.isArray(value))) {
    throw new Error('The response has another form');
  }
  return result;
}
