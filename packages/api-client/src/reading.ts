import { isPlainRecord } from '@nadri/shared/values';

/** Stands for a value that nothing can be shown of. */
export const USELESS: unique symbol = Symbol('useless');

/**
 * Gives a value of a response the type that the pages rely on: one wrong member must not cost the user a whole list, or
 * the window.
 */
export type Reader<T> = (value: unknown) => T | typeof USELESS;

/** The type of what a reader gives: a record is declared by its reader alone. */
export type Read<Of extends Reader<unknown>> = Exclude<ReturnType<Of>, typeof USELESS>;

const only =
  <T>(fits: (value: unknown) => value is T): Reader<T> =>
  (value) =>
    fits(value) ? value : USELESS;

/** Finds something in every value. */
type Sure<T> = (value: unknown) => T;

export const or =
  <T, const Other>(read: Reader<T>, other: Other): Sure<T | Other> =>
  (value) => {
    const result = read(value);
    return result === USELESS ? other : result;
  };

export const nullable =
  <T>(read: Reader<T>): Reader<T | null> =>
  (value) =>
    value === null ? null : read(value);

/** For members that may be absent. */
export const optional =
  <T>(read: Reader<T>): Sure<T | undefined> =>
  (value) =>
    value === undefined ? undefined : or(read, undefined)(value);

export const string = only((value) => typeof value === 'string');
export const validTime = only(
  (value): value is string => typeof value === 'string' && !Number.isNaN(Date.parse(value)),
);

/** Lookups would find a name like "constructor" in every object, and half a character fits in no address. */
export const id = only(
  (value): value is string =>
    typeof value === 'string' &&
    value !== '' &&
    !(value in Object.prototype) &&
    !/\p{Surrogate}/u.test(value),
);
export const text = or(string, '');
export const textOrNull = or(string, null);
export const time = or(validTime, new Date(0).toISOString());
export const timeOrNull = or(validTime, null);
export const number = only((value): value is number => Number.isFinite(value));
export const amount = or(number, 0);
export const boolean = only((value) => typeof value === 'boolean');
export const flag = or(boolean, false);
/** For what is read where it is used. */
export const anything: Reader<unknown> = (value) => value;

export const oneOf = <const Choice extends string>(...choices: Choice[]): Reader<Choice> =>
  only((value): value is Choice => choices.some((choice) => choice === value));

/** Goes without entries that are of no use, and those whose id another one has. */
export const listOf =
  <T>(read: Reader<T>): Reader<T[]> =>
  (value) => {
    if (!Array.isArray(value)) return USELESS;
    const known = new Set<unknown>();
    const entries: T[] = [];
    for (const one of value) {
      const entry = read(one);
      const key = isPlainRecord(entry) ? (entry['id'] ?? entry['userId'] ?? entry) : entry;
      if (entry === USELESS || known.has(key)) continue;
      known.add(key);
      entries.push(entry);
    }
    const refused = value.length - entries.length;
    if (refused > 0) console.warn(`[api] ${refused} entries left out of a list`);
    return entries.every((entry, index) => entry === value[index]) && refused === 0 ? value : entries;
  };

/** Empty in place of what is no list. */
export const listIn =
  <T>(read: Reader<T>): Sure<T[]> =>
  (value) =>
    or(listOf(read), null)(value) ?? [];

type Readers = Readonly<Record<string, Reader<unknown>>>;
/** Those that may be absent are optional. */
type Members<Of extends Readers> = {
  [Name in keyof Of as undefined extends Read<Of[Name]> ? never : Name]: Read<Of[Name]>;
} & { [Name in keyof Of as undefined extends Read<Of[Name]> ? Name : never]?: Read<Of[Name]> };

/** The same members, each of which may be absent. */
export const partial = <Of extends Readers>(members: Of) =>
  Object.fromEntries(Object.entries(members).map(([name, read]) => [name, optional(read)])) as {
    [Name in keyof Of]: Sure<Read<Of[Name]> | undefined>;
  };

/** Of no use when one of its members is. Further members stay as they are. */
export const record = <Of extends Readers>(members: Of): Reader<Members<Of>> => {
  const readers = Object.entries(members);
  return (value) => {
    if (!isPlainRecord(value)) return USELESS;
    // Thousands of members come at once, and nearly all are as they should be.
    let result = value;
    for (const [name, read] of readers) {
      const member = read(value[name]);
      if (member === USELESS) return USELESS;
      if (member === value[name]) continue;
      if (result === value) result = { ...value };
      if (member === undefined) delete result[name];
      else result[name] = member;
    }
    return result as Members<Of>;
  };
};

/** Fails when nothing can be shown of the response. */
export async function readAnswer<T>(read: Reader<T>, response: Promise<unknown>): Promise<T> {
  const result = read(await response);
  if (result === USELESS) throw new Error('The response has another form');
  return result;
}
