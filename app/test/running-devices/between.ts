/**
 * What test and page say to each other. Playwright carries plain values and bytes; files and lists with further
 * members travel in a wrapping.
 */

/** What the page calls in the test, as `globalThis.askTest(question, …)`. */
export interface TestSide {
  /** Before every step. Never answered when the application ends there. */
  begin(step: string): Promise<'go on' | 'die after'>;
  /** Never answered: ends the application. */
  die(): Promise<never>;
  /** What the page is to take for the service's answer. */
  falsify(path: string, answer: unknown): unknown;
}

/** What the test wants to be asked about, in the page's `testInterest`. Every question takes a while on a busy machine. */
export interface Interest {
  steps: boolean;
  answers: boolean;
}

/** What the test calls in the page, as `globalThis.protectedChats`. */
export interface PageSide {
  call(type: string, userId: string, method: string, args: unknown): Promise<Outcome>;
  /** Calls a member of the page's platform. */
  platform(member: string, args: readonly unknown[]): unknown;
  /** The decrypted file of a message. */
  download(chatId: string, envelope: unknown): Promise<Outcome>;
}

export type Outcome = { result: unknown } | { failure: { name: string; message: string } };

export async function pack(value: unknown): Promise<unknown> {
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return value;
  if (value instanceof Blob) {
    const { name, type } = value as File;
    return { $file: { name: name ?? '', type, bytes: new Uint8Array(await value.arrayBuffer()) } };
  }
  if (Array.isArray(value)) {
    const $items = await Promise.all(value.map(pack));
    const marks = Object.entries(value).slice(value.length);
    return marks.length ? { $items, marks: Object.fromEntries(marks) } : $items;
  }
  const members = Object.entries(value).map(async ([name, member]) => [name, await pack(member)]);
  return Object.fromEntries(await Promise.all(members));
}

export function unpack(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return value;
  if (Array.isArray(value)) return value.map(unpack);
  if ('$file' in value) {
    const { name, type, bytes } = value.$file as { name: string; type: string; bytes: Uint8Array };
    return new File([new Uint8Array(bytes)], name, { type });
  }
  if ('$items' in value) {
    const { $items, marks } = value as unknown as { $items: unknown[]; marks: object };
    return Object.assign($items.map(unpack), marks);
  }
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, unpack(member)]));
}
