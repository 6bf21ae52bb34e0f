const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
const LOOSE_ID = /^[0-9a-fA-F-]{36}$/;
const DIGEST = /^[0-9a-f]{64}$/;

export const matches = (pattern: RegExp, value: unknown): value is string =>
  typeof value === 'string' && pattern.test(value);

/** Lower case, as in signed and compared texts. */
export const isCanonicalUuid = (value: unknown): value is string => matches(UUID, value);

export const isUuid = (value: unknown): value is string =>
  typeof value === 'string' && UUID.test(value.toLowerCase());

/** The minimal form of stored ids. */
export const isLooseId = (value: unknown): value is string => matches(LOOSE_ID, value);

/** SHA-256 in lower-case hexadecimal digits. */
export const isDigest = (value: unknown): value is string => matches(DIGEST, value);

export const isVersion = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1;
