export function longestBacktickRun(text: string): number {
  return (text.match(/`+/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 0);
}

/** A reader takes one space off both ends of inline code, and a backtick at an end would join the fence. */
export function paddingOfInlineCode(text: string): string {
  const losesSpaces = /^ [^\r\n]* $/.test(text) && text.trim() !== '';
  return text.startsWith('`') || text.endsWith('`') || losesSpaces ? ' ' : '';
}

interface Fence {
  marks: string;
  /** The rest of the line. */
  info: string;
}

/** The fence on a line; behind backticks the line holds no further one, or else it is inline code. */
export function fenceOf(line: string): Fence | undefined {
  const [, marks, info = ''] = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})(.*)$/s.exec(line) ?? [];
  return marks ? { marks, info } : undefined;
}

/** Whether the line ends the code that this fence began. */
export function closesFence(line: string, opening: string): boolean {
  const fence = fenceOf(line);
  return !!fence?.marks.startsWith(opening) && !fence.info.trim();
}

/** Whether the caret is in code whose fence is still open there. */
export function isInsideOpenFence(text: string, caret: number): boolean {
  let open = '';
  for (const line of text.slice(0, caret).split('\n')) {
    if (!open) open = fenceOf(line)?.marks ?? '';
    else if (closesFence(line, open)) open = '';
  }
  return open !== '';
}
