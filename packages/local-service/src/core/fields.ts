/*
 * Wraps an untyped body or query and hands out its members as typed values. Checks happen when a
 * member is read, not on construction, so members that nobody reads go unnoticed. The strict
 * readers throw a 400 error for an absent or wrong value. Their optional counterparts test for
 * null and undefined first and then hand over to the strict reader, so a value that is present but
 * wrong still fails.
 */
import { isPlainRecord } from '@nadri/shared/values';
import { badRequest } from './http-error';

interface TextRules {
  /** In UTF-16 units. */
  max?: number;
  min?: number;
  pattern?: RegExp;
}

const DEFAULT_MAX_TEXT = 2000;
/**
 * Only lower-case hex digits match, so an id in capitals is refused rather than converted.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;

export function isUuid(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value);
}

/** Reads the members of a request body or query. Invalid ones are refused with 400 and the member's name. */
export class Fields {
  readonly #values: Record<string, unknown>;

  constructor(source: unknown) {
    if (source != null && !isPlainRecord(source)) throw badRequest('The request body must be an object');
    // A missing body becomes an empty object, so the error comes from the first required member
    // that is read and carries its name.
    this.#values = source ?? {};
  }

  /**
   * A null member counts as present here, although the optional readers treat it as absent.
   */
  has(name: string): boolean {
    return this.#values[name] !== undefined;
  }

  value(name: string): unknown {
    return this.#values[name];
  }

  text(name: string, rules: TextRules = {}): string {
    const value = this.#values[name];
    const { max = DEFAULT_MAX_TEXT, min = 0, pattern } = rules;
    if (typeof value !== 'string') throw badRequest(`${name} must be a text`);
    if (value.length > max) throw badRequest(`${name} must not exceed ${max} characters`);
    if (value.length < min) throw badRequest(`${name} must have at least ${min} characters`);
    // An unanchored pattern accepts a match anywhere in the text. A pattern with the g flag would
    // keep its position between calls and give changing results.
    if (pattern && !pattern.test(value)) throw badRequest(`${name} has a wrong form`);
    return value;
  }

  /** Returns undefined for both absent and null. */
  optionalText(name: string, rules?: TextRules): string | undefined {
    return this.#values[name] == null ? undefined : this.text(name, rules);
  }

  uuid(name: string): string {
    const value = this.#values[name];
    if (!isUuid(value)) throw badRequest(`${name} must be an id`);
    return value;
  }

  optionalUuid(name: string): string | undefined {
    return this.#values[name] == null ? undefined : this.uuid(name);
  }

  boolean(name: string): boolean {
    const value = this.#values[name];
    if (typeof value !== 'boolean') throw badRequest(`${name} must be true or false`);
    return value;
  }

  optionalBoolean(name: string): boolean | undefined {
    return this.#values[name] == null ? undefined : this.boolean(name);
  }

  integer(name: string, { min = 0, max = Number.MAX_SAFE_INTEGER } = {}): number {
    const value = this.#values[name];
    // Nothing is converted: "5" is refused like 1.5 or a number beyond the safe range, which is
    // what makes the casts below valid.
    if (!Number.isSafeInteger(value)) throw badRequest(`${name} must be a whole number`);
    if ((value as number) < min || (value as number) > max) throw badRequest(`${name} is out of range`);
    return value as number;
  }

  choice<const T extends string>(name: string, choices: readonly T[]): T {
    const value = this.#values[name];
    if (!choices.includes(value as T)) throw badRequest(`${name} must be one of: ${choices.join(', ')}`);
    return value as T;
  }

  optionalChoice<const T extends string>(name: string, choices: readonly T[]): T | undefined {
    return this.#values[name] == null ? undefined : this.choice(name, choices);
  }

  /**
   * Checks only the list and its length; the entries stay unknown and are the caller's to check.
   */
  list(name: string, max = 1000): unknown[] {
    const value = this.#values[name];
    if (!Array.isArray(value)) throw badRequest(`${name} must be a list`);
    if (value.length > max) throw badRequest(`${name} must not exceed ${max} elements`);
    return value;
  }

  textList(name: string, max?: number): string[] {
    const value = this.list(name, max);
    if (!value.every((entry) => typeof entry === 'string')) throw badRequest(`${name} must hold texts`);
    return value;
  }

  /** A time in ISO form, in milliseconds. */
  time(name: string): number {
    const value = Date.parse(this.text(name, { max: 40 }));
    if (Number.isNaN(value)) throw badRequest(`${name} must be a time`);
    return value;
  }

  optionalTime(name: string): number | undefined {
    return this.#values[name] == null || this.#values[name] === '' ? undefined : this.time(name);
  }

  /** A page size from a query, limited to the allowed range. */
  pageSize(fallback: number, maximum: number): number {
    // Query values usually arrive as text, hence the conversion. With a maximum of 100, "50" gives
    // 50 and "500" gives 100, while "0", "abc" or an absent limit gives the fallback instead of an
    // error. The fallback itself is not capped.
    const value = Number(this.#values['limit']);
    return Number.isInteger(value) && value > 0 ? Math.min(value, maximum) : fallback;
  }
}
