import { Fragment, type ReactNode } from 'react';

const LONG = 2_000;
/** What belongs to the sign before it: accents, colours of the skin, and whatever is joined to an emoji. */
const CONTINUED = String.raw`(?:\p{M}|\p{Emoji_Modifier}|\u200d|(?<=\u200d).)`;
const SECOND_HALF_OF_FLAG = String.raw`(?<=(?<!\p{RI})(?:\p{RI}{2})*\p{RI})\p{RI}`;
/** Ends after a space if there is one, and never within an emoji. */
const PIECES = new RegExp(
  String.raw`.{0,499}\s|.{1,500}${CONTINUED}{0,20}(?:${SECOND_HALF_OF_FLAG})?`,
  'gsu',
);

/** Letters of scripts that are written from right to left. */
const LEFTWARD = '\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc\\u{10800}-\\u{10fff}\\u{1e800}-\\u{1efff}';
const LEFTWARD_PARTS = new RegExp(`[${LEFTWARD}]+(?:[^${LEFTWARD}\\p{L}\\p{N}]+[${LEFTWARD}]+)*`, 'gu');
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;
const MAX_TURNS = 5_000;
const LINES = /.{0,999}\n|.{1,1000}/gu;

/**
 * The engine lays out a long piece of text with quadratic effort if its letters depend on each other: a hundred
 * thousand times the same one would freeze the window for a minute. Between two pieces a line may end.
 */
export function longText(text: string): ReactNode {
  if (text.length <= LONG) return text;
  return text.match(PIECES)?.map((piece, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text have no other identity
    <Fragment key={index}>
      {index > 0 && <wbr />}
      {piece}
    </Fragment>
  ));
}

/** The same for code, whose lines end only where they were typed to. */
export function longCode(code: string): ReactNode {
  if (code.length <= LONG) return code;
  // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text have no other identity
  return code.match(PIECES)?.map((piece, index) => <bdi key={index}>{piece}</bdi>);
}

/** Whether the text changes its direction thousands of times, as only malice does: ordering it takes a minute. */
export function isTangled(text: string): boolean {
  if (text.length <= MAX_TURNS) return false;
  const turns = (text.match(LEFTWARD_PARTS)?.length ?? 0) + (text.match(DIRECTION_MARKS)?.length ?? 0);
  return turns > MAX_TURNS;
}

/** Each line is ordered by itself. */
export function TangledText({ text }: { text: string }): ReactNode {
  // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a text have no other identity
  return text.match(LINES)?.map((line, index) => <p key={index}>{line}</p>);
}
