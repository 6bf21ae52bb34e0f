import highlighter from 'highlight.js/lib/common';

/** With more spans than this the page gets too slow. */
const MAX_MARKED_PIECES = 10_000;

/** Without breaks inside, the engine could take seconds to lay it out. */
const LONG_LINE = /.{10000}/;

/** The code as escaped markup, each word of the language in a span; null when it stays plain. */
export function highlightCode(code: string, language: string): string | null {
  if (!highlighter.getLanguage(language) || LONG_LINE.test(code)) return null;
  const { value } = highlighter.highlight(code, { language, ignoreIllegals: true });
  return value.split('<span', MAX_MARKED_PIECES + 1).length > MAX_MARKED_PIECES ? null : value;
}
