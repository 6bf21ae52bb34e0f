import type { Mention } from '@nadri/api-client';

const BASE = 'NADRIMENTIONTOKEN';

export type MarkedPiece = string | { raw: string; mention: Mention };

/** The mentions that lie in the text and don't overlap, in its order. */
export function mentionsWithin(text: string, mentions: readonly Mention[]): Mention[] {
  let position = 0;
  return mentions
    .toSorted((left, right) => left.start - right.start)
    .filter(({ start, length }) => {
      const fits = Number.isSafeInteger(start) && Number.isSafeInteger(length) && length > 0;
      if (!fits || start < position || start + length > text.length) return false;
      position = start + length;
      return true;
    });
}

/**
 * A text whose mentions are replaced by words of letters and digits, so that no character of a mention is read as
 * markup.
 */
export class MarkedText {
  readonly text: string;
  private readonly mentions: { raw: string; mention: Mention }[];
  private readonly marker: RegExp;

  constructor(source: string, mentions: readonly Mention[]) {
    const within = mentionsWithin(source, mentions);
    const longest = source
      .match(/NADRIMENTIONTOKENX*/g)
      ?.reduce((most, run) => Math.max(most, run.length), 0);
    const base = longest ? BASE.padEnd(longest + 1, 'X') : BASE;
    this.marker = new RegExp(`${base}(\\d+)END`);
    this.mentions = within.map((mention) => ({
      raw: source.slice(mention.start, mention.start + mention.length),
      mention,
    }));
    let position = 0;
    let text = '';
    for (const [index, { start, length }] of within.entries()) {
      text += `${source.slice(position, start)}${base}${index}END`;
      position = start + length;
    }
    this.text = text + source.slice(position);
  }

  /** Cuts a piece of the marked text at its mentions. */
  split(marked: string): MarkedPiece[] {
    return marked
      .split(this.marker)
      .map((piece, index) => (index % 2 === 0 ? piece : (this.mentions[Number(piece)] ?? '')))
      .filter((piece) => piece !== '');
  }

  /** A piece of the marked text as its author typed it. */
  restore(marked: string): string {
    return this.split(marked)
      .map((piece) => (typeof piece === 'string' ? piece : piece.raw))
      .join('');
  }
}
