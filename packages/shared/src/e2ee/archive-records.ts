/** The longest part of a string in one record, and the longest name of a member, in UTF-16 units. */
const STRING_PART_CHARS = 4096;
/** Counted in bytes with the line feed when writing, in UTF-16 units without it when reading. */
export const MAX_RECORD_BYTES = 64 * 1024;
const MAX_DEPTH = 64;
/** Names that could change an object's prototype when a value is rebuilt. */
const FORBIDDEN_NAMES = new Set(['__proto__', 'constructor', 'prototype']);

type Scalar = null | boolean | number;
type Key = string | null;

/** One line of an archive's plaintext. The key is a member's name, or null for the root and for list items. */
export type ArchiveRecord =
  ['object' | 'array', Key] | ['end'] | ['value', Key, Scalar] | ['string', Key, part: string, last: boolean];

export const archiveFormatError = () => new Error('SECURITY_ARCHIVE_FORMAT');

export const isArchivableName = (name: string) =>
  name.length <= STRING_PART_CHARS && !FORBIDDEN_NAMES.has(name);

const isScalar = (value: unknown): value is Scalar =>
  value === null || typeof value === 'boolean' || Number.isFinite(value);

/** Also true for plain objects from another realm. */
function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

function membersOf(value: object): Iterator<[Key, unknown]> {
  if (Array.isArray(value)) return Array.from(value, (item): [Key, unknown] => [null, item ?? null]).values();
  if (!isPlainObject(value)) throw archiveFormatError();
  const names = Object.keys(value).filter((name) => value[name] !== undefined);
  if (!names.every(isArchivableName)) throw archiveFormatError();
  return names
    .sort()
    .map((name): [Key, unknown] => [name, value[name]])
    .values();
}

/** Walks the value without recursion, so that memory use doesn't grow with its size. */
export function* records(root: unknown): Generator<ArchiveRecord, void> {
  const open: Iterator<[Key, unknown]>[] = [[[null, root] as [Key, unknown]].values()];
  while (true) {
    const member = open.at(-1)!.next();
    if (member.done) {
      open.pop();
      if (open.length === 0) return;
      yield ['end'];
      continue;
    }
    const [key, value] = member.value;
    if (typeof value === 'string') {
      yield* stringRecords(key, value);
    } else if (isScalar(value)) {
      yield ['value', key, value];
    } else {
      // One more than the open containers. A deeper value could be written but not read again.
      if (typeof value !== 'object' || open.length > MAX_DEPTH) throw archiveFormatError();
      yield [Array.isArray(value) ? 'array' : 'object', key];
      open.push(membersOf(value as object));
    }
  }
}

function* stringRecords(key: Key, text: string): Generator<ArchiveRecord, void> {
  let start = 0;
  do {
    const end = start + STRING_PART_CHARS;
    yield ['string', key, text.slice(start, end), end >= text.length];
    start = end;
  } while (start < text.length);
}

type Container = unknown[] | Record<string, unknown>;

/** Rebuilds a value from untrusted records. */
export class RecordDecoder {
  private readonly open: Container[] = [];
  private root: unknown;
  private started = false;
  private text: { key: unknown; parts: string[] } | undefined;

  push(record: unknown): void {
    if (!Array.isArray(record) || this.finished) throw archiveFormatError();
    const [type, key, value, last] = record;
    if (this.text && (type !== 'string' || key !== this.text.key)) throw archiveFormatError();
    if ((type === 'object' || type === 'array') && record.length === 2 && this.open.length < MAX_DEPTH) {
      const container = type === 'object' ? {} : [];
      this.insert(key, container);
      this.open.push(container);
    } else if (type === 'end' && record.length === 1 && this.open.length > 0) {
      this.open.pop();
    } else if (type === 'value' && record.length === 3 && isScalar(value)) {
      this.insert(key, value);
    } else if (type === 'string' && record.length === 4 && isPart(value) && typeof last === 'boolean') {
      this.text ??= { key, parts: [] };
      this.text.parts.push(value);
      if (last) this.insertText(key);
    } else {
      throw archiveFormatError();
    }
  }

  result(): unknown {
    if (!this.finished) throw archiveFormatError();
    return this.root;
  }

  private get finished(): boolean {
    return this.started && this.open.length === 0 && !this.text;
  }

  private insertText(key: unknown): void {
    const text = this.text!.parts.join('');
    this.text = undefined;
    this.insert(key, text);
  }

  private insert(key: unknown, value: unknown): void {
    const container = this.open.at(-1);
    if (!container) {
      if (key !== null || this.started) throw archiveFormatError();
      this.root = value;
      this.started = true;
    } else if (Array.isArray(container)) {
      if (key !== null) throw archiveFormatError();
      container.push(value);
    } else {
      if (typeof key !== 'string' || FORBIDDEN_NAMES.has(key) || Object.hasOwn(container, key)) {
        throw archiveFormatError();
      }
      container[key] = value;
    }
  }
}

const isPart = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= STRING_PART_CHARS;
