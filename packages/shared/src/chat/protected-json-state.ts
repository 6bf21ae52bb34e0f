/** Largest JSON text, in UTF-8 bytes, of one stored document. */
export const MAX_PROTECTED_JSON_BYTES = 16 * 1024 * 1024;

/** What a store of one encrypted JSON document per account needs to know of the document. */
export interface ProtectedJsonCodec<State = unknown> {
  readonly namespace: string;
  /** The one operation that never writes. */
  readonly readOp: string;
  empty(): State;
  /** Applies one operation to the document in place; refuses by failing before it has changed anything. */
  update(state: State, op: string, input: unknown): unknown;
  /**
   * Drops what may be lost to make the document's JSON text smaller by that many bytes, sparing what the operation with
   * that result has just changed.
   */
  makeRoom?(state: State, bytes: number, result: unknown): void;
}

/** The document's text for storing; fails when it is too large even after making room. */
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
    throw new Error('Защищённое локальное хранилище заполнено.');
  }
  return smaller;
}

/** Most documents are far too small to need counting. */
function utf8Length(text: string): number {
  return text.length * 3 <= MAX_PROTECTED_JSON_BYTES ? text.length : new TextEncoder().encode(text).length;
}

/** A copy that shares nothing but texts with its source; for values that came from JSON. */
export function copyJson<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(copyJson) as T;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, copyJson(member)])) as T;
}
