import type { MarkdownNode } from './document';
import { parseMessageMarkdownSource } from './reader';

/** More than any preview has room for. */
const MAX_LENGTH = 1_000;

/** Unpaired signs, whose partner is on a line that the preview leaves out. */
const UNPAIRED_SIGNS = /(?<![^\s(«"])(?:\*\*|__|~~)(?=\S)/g;

const INLINE = new Set<MarkdownNode['type']>(['text', 'hardBreak']);

function plainTextOf(node: MarkdownNode): string {
  const { type, attrs, text, content = [] } = node;
  if (type === 'hardBreak') return ' ';
  if (type === 'text') return node.marks?.[0]?.type === 'code' ? text! : text!.replace(UNPAIRED_SIGNS, '');
  if (type === 'codeBlock') return content[0]?.text || attrs?.language || '';
  const parts = content.map(plainTextOf);
  if (type === 'orderedList')
    return parts.map((part, index) => `${attrs!.start! + index}. ${part}`).join(' ');
  return parts.join(content.every((child) => INLINE.has(child.type)) ? '' : ' ');
}

/** A message, or its first line, as one line without the signs of its markup. */
export function plainPreview(text: string, maxLength = MAX_LENGTH): string {
  const plain = plainTextOf(parseMessageMarkdownSource(text.slice(0, maxLength)));
  return plain.replace(/\s+/g, ' ').trim() || text.trim().slice(0, maxLength);
}
