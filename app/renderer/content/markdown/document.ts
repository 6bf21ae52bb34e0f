/** A message text as a tree. Only the author's own text is stored and sent; trees are for display. */
export interface MarkdownNode {
  type:
    | 'doc'
    | 'paragraph'
    | 'heading'
    | 'bulletList'
    | 'orderedList'
    | 'listItem'
    | 'blockquote'
    | 'horizontalRule'
    | 'hardBreak'
    | 'codeBlock'
    /** The blank lines between two blocks. */
    | 'sourceBlankLines'
    | 'text';
  attrs?: { level?: number; start?: number; language?: string; lines?: number };
  content?: MarkdownNode[];
  text?: string;
  /** From the innermost to the outermost. */
  marks?: MarkdownMark[];
}

export interface MarkdownMark {
  type: 'code' | 'bold' | 'italic' | 'strike' | 'link';
  attrs?: { href: string };
}

/** The target when a message may link to it. */
export function isSafeMessageLink(target: string): string | undefined {
  return /^(?:https?:\/\/|mailto:)[^\0-\x20]*$/i.test(target) ? target : undefined;
}

/** One paragraph for each line, exactly as typed. */
export function plainParagraphsDocument(text: string): MarkdownNode {
  const paragraph = (line: string): MarkdownNode =>
    line ? { type: 'paragraph', content: [{ type: 'text', text: line }] } : { type: 'paragraph' };
  return { type: 'doc', content: text.split('\n').map(paragraph) };
}

/** The text of a node and everything in it, a line break for each `hardBreak`. */
export function textOf(node: MarkdownNode): string {
  if (node.type === 'hardBreak') return '\n';
  return node.text ?? node.content?.map(textOf).join('') ?? '';
}
