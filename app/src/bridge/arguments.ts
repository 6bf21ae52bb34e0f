import { isPlainRecord } from '@nadri/shared/values';

/** Checks of the arguments that a page hands to the host. */

/**
 * One argument of a channel: what the page must give, what the host's handler receives.
 * They differ where the handler itself judges the value and therefore takes it as unknown.
 */
export interface Argument<Given, Received = Given> {
  accepts(value: unknown): boolean;
  /** Never set; carries the two types. */
  readonly types?: { given: Given; received: Received };
}

type Fields = Record<string, Argument<unknown>>;
type RecordOf<F extends Fields> = {
  [Name in keyof F]: F[Name] extends Argument<infer Given, unknown> ? Given : never;
};

export const text: Argument<string> = { accepts: (value) => typeof value === 'string' };
export const flag: Argument<boolean> = { accepts: (value) => typeof value === 'boolean' };
export const integer: Argument<number> = { accepts: Number.isInteger };
export const textList: Argument<string[]> = {
  accepts: (value) => Array.isArray(value) && value.every((item) => typeof item === 'string'),
};
export const anyRecord: Argument<Record<string, unknown>> = { accepts: isPlainRecord };

/** Leaves the judgement to the handler. */
export function unchecked<Given>(): Argument<Given, unknown> {
  return { accepts: () => true };
}

export function oneOf<const Values extends readonly string[]>(values: Values): Argument<Values[number]> {
  return { accepts: (value) => typeof value === 'string' && values.includes(value) };
}

export function matching(pattern: RegExp): Argument<string> {
  return { accepts: (value) => typeof value === 'string' && pattern.test(value) };
}

export function bytes(atMost: number): Argument<Uint8Array, Uint8Array<ArrayBuffer>> {
  return { accepts: (value) => value instanceof Uint8Array && value.byteLength <= atMost };
}

export function orNothing<Given>(argument: Argument<Given>): Argument<Given | null | undefined> {
  return { accepts: (value) => value === undefined || value === null || argument.accepts(value) };
}

/** A record with at least these fields; others may be present. */
export function record<F extends Fields>(fields: F): Argument<RecordOf<F>> {
  return {
    accepts: (value) =>
      isPlainRecord(value) &&
      Object.entries(fields).every(([name, argument]) => argument.accepts(value[name])),
  };
}
