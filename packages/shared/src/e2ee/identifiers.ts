/** Form of ids in stored data: hexadecimal digits and hyphens in any arrangement. */
export const LOOSE_ID = /^[0-9a-f-]{36}$/i;

export function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}
