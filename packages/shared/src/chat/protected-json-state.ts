/** Largest JSON text, in UTF-8 bytes, of one stored document. */
export const MAX_PROTECTED_JSON_BYTES = 16 * 1024 * 1024;
export const PROTECTED_STORAGE_FULL = 'Защищённое локальное хранилище заполнено.';

/** Describes a document to the store that keeps one encrypted JSON document per account. */
export interface ProtectedJsonCodec<State = unknown> {
  readonly namespace: string;
  /** The only operation that never writes. */
  readonly readOp: string;
  empty(): State;
  /** Applies one operation to the document in place. Invalid operations throw before anything is changed. */
  update(state: State, op: string, input: unknown): unknown;
  /**
   * Removes less important data until the document's JSON text is smaller by that many bytes. Keeps what the operation
   * with that result has just changed.
   */
  makeRoom?(state: State, bytes: number, result: unknown): void;
}

/** The document's text for storing; throws if it is still too large after removing data. */
export function encodeProtectedJson<State>(
  codec: ProtectedJsonCodec<State>,
  state: State,
  result: unknown,
): string {
  const text = JSON.stringify(state);
  const excess = utf8Length(text) - MAX_PROTECTED_JSON_BYTES;
  if (excess <= 0) return text;
  codec.makeRoom?.(state, excess, result);
  const smaller = JSON.stringify(state);
  if (utf8Length(smaller) > MAX_PROTECTED_JSON_BYTES) {
    throw new Error(PROTECTED_STORAGE_FULL);
  }
  return smaller;
}

/** Most documents are too small to need counting. */
function utf8Length(text: string): number {
  return text.length * 3 <= MAX_PROTECTED_JSON_BYTES ? text.length : new TextEncoder().encode(text).length;
}

/** A deep copy, for values that came from JSON. */
export function copyJson<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(copyJson) as T;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, copyJson(member)])) as T;
}
