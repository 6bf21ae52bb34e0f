/**
 * Draws an emoji as plain text, and as an image named by the label for screen readers when one is
 * given.
 */
interface EmojiGlyphProps {
  emoji: string;
  label?: string;
  className?: string;
}

/** One emoji, drawn by the font. */
export function EmojiGlyph({ emoji, label, className }: EmojiGlyphProps) {
  if (!label) return <span className={className}>{emoji}</span>;
  return (
    <span className={className} role="img" aria-label={label}>
      {emoji}
    </span>
  );
}
