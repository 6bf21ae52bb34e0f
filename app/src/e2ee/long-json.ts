/*
 * Parses JSON from a buffer in pieces. The outer objects are walked by hand down to a fixed depth,
 * and lists met there are cut into batches of items; each piece goes to JSON.parse, then to
 * onPart, and the results are put together here. One position moves through the text: #skipValue
 * finds where a piece ends and #read takes the text up to it. #take also skips the space after a
 * sign, so #next meets the next token when a choice is made.
 */
import { setImmediate } from 'node:timers/promises';

/** Values below this depth are parsed at once: in a record that is a message, a list's item. */
const MAX_DEPTH = 3;
/** Items parsed together: enough that each call pays. */
const PARSED_LENGTH = 64 * 1024;
/**
 * Checked only after a batch, so one batch that takes longer still runs to its end.
 */
const MAX_BLOCK_MS = 8;

const sign = (character: string) => character.charCodeAt(0);
const QUOTE = sign('"');
const BACKSLASH = sign('\\');
const COMMA = sign(',');
const COLON = sign(':');
const OPENING = [sign('{'), sign('[')] as const;
const CLOSING = [sign('}'), sign(']')] as const;
const [OBJECT, LIST] = OPENING;
const [OBJECT_END, LIST_END] = CLOSING;

const isSpace = (byte: number | undefined) =>
  byte === 0x20 || byte === 0x0a || byte === 0x0d || byte === 0x09;
const isOpening = (byte: number | undefined) => byte === OBJECT || byte === LIST;
const isClosing = (byte: number | undefined) => byte === OBJECT_END || byte === LIST_END;

/**
 * Gives what `JSON.parse` gives for the UTF-8 text, but lets other work go on in between. `onPart` sees each finished
 * part.
 */
export function parseLongJson(text: Buffer, onPart: (part: unknown) => void): Promise<unknown> {
  return new LongJson(text, onPart).parse();
}

class LongJson {
  #position = 0;
  #blockedSince = performance.now();

  constructor(
    private readonly text: Buffer,
    private readonly onPart: (part: unknown) => void,
  ) {}

  async parse(): Promise<unknown> {
    this.#skipSpace();
    const value = await this.#value(0);
    if (this.#position < this.text.length) throw new SyntaxError('Text after the end');
    return value;
  }

  async #value(depth: number): Promise<unknown> {
    // Only objects add to the depth. In {"a":{"b":{"c":{}}}} the value of c is reached at depth 3
    // and goes to JSON.parse whole.
    if (depth < MAX_DEPTH && this.#next() === OBJECT) return this.#object(depth + 1);
    if (depth < MAX_DEPTH && this.#next() === LIST) return this.#list();
    const start = this.#position;
    this.#skipValue();
    return this.#parsed(this.#read(start));
  }

  async #object(depth: number): Promise<object> {
    const entries: [string, unknown][] = [];
    this.#take(OBJECT);
    while (this.#next() !== OBJECT_END) {
      if (entries.length) this.#take(COMMA);
      if (this.#next() !== QUOTE) throw new SyntaxError('A name is missing');
      const start = this.#position;
      this.#skipValue();
      const name = JSON.parse(this.#read(start));
      this.#take(COLON);
      entries.push([name, await this.#value(depth)]);
    }
    this.#take(OBJECT_END);
    // As with JSON.parse, the last of two equal names wins and __proto__ becomes an ordinary own
    // property.
    return Object.fromEntries(entries);
  }

  async #list(): Promise<unknown[]> {
    const list: unknown[] = [];
    this.#take(LIST);
    while (this.#next() !== LIST_END) {
      if (list.length) this.#take(COMMA);
      const start = this.#position;
      this.#skipValue();
      // The length is checked before an item is added, so a batch can run over by its last one: of
      // items with 40,000 bytes each, two go together, as 40,000 is below 65,536 and 80,001 is
      // not.
      while (this.#next() === COMMA && this.#position - start < PARSED_LENGTH) {
        this.#take(COMMA);
        this.#skipValue();
      }
      const items = this.#parsed(`[${this.#read(start)}]`) as unknown[];
      for (const item of items) list.push(item);
      if (performance.now() - this.#blockedSince > MAX_BLOCK_MS) {
        // Awaiting #value only queues microtasks; this is what lets timers and I/O run.
        await setImmediate();
        this.#blockedSince = performance.now();
      }
    }
    this.#take(LIST_END);
    return list;
  }

  #read(start: number): string {
    return this.text.toString('utf8', start, this.#position);
  }

  #parsed(text: string): unknown {
    const part: unknown = JSON.parse(text);
    this.onPart(part);
    return part;
  }

  #next(): number | undefined {
    return this.text[this.#position];
  }

  #take(expected: number): void {
    if (this.#next() !== expected) {
      throw new SyntaxError(`"${String.fromCharCode(expected)}" is missing`);
    }
    this.#position++;
    this.#skipSpace();
  }

  #skipSpace(): void {
    while (isSpace(this.#next())) this.#position++;
  }

  /** Finds the end only; whether the value is a good one shows when it is parsed. */
  #skipValue(): void {
    const { text } = this;
    const start = this.#position;
    let position = start;
    let depth = 0;
    // Comparing bytes is enough, since every byte of a multi-byte UTF-8 character is 0x80 or above
    // and can't look like a sign.
    for (; position < text.length; position++) {
      const byte = text[position];
      if (byte === QUOTE) {
        position++;
        while (position < text.length && text[position] !== QUOTE)
          position += text[position] === BACKSLASH ? 2 : 1;
      } else if (isOpening(byte)) {
        depth++;
      } else if (isClosing(byte)) {
        // The end of what the value lies in.
        if (!depth) break;
        depth--;
      } else if (!depth && (byte === COMMA || byte === COLON)) {
        break;
      }
    }
    if (position === start) throw new SyntaxError('A value is missing');
    // A backslash at the very end makes the step of two overshoot the text.
    this.#position = Math.min(position, text.length);
  }
}
