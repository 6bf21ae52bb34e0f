import { Fragment, type ReactNode } from 'react';

const LONG = 2_000;
/** Ends after a space if there is one. */
const PIECES = /.{0,499}\s|.{1,500}/gsu;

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
