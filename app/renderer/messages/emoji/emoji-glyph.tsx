import { useEffect, useState } from 'react';
import { emojiPictureUrl, loadEmojiIconSet, loadedEmojiIconSet } from '../../content/emoji/emoji-pictures';
import styles from './emoji-glyph.module.css';

interface EmojiGlyphProps {
  emoji: string;
  /** Without one the emoji is hidden from screen readers. */
  label?: string;
  /** Size and place. */
  className?: string;
}

/** One emoji as a picture. The character lies under it, so that copied text includes the emoji. */
export function EmojiGlyph({ emoji, label, className }: EmojiGlyphProps) {
  const [set, setSet] = useState(loadedEmojiIconSet);
  useEffect(() => {
    if (set) return;
    let isShown = true;
    loadEmojiIconSet().then(
      (loaded) => isShown && setSet(loaded),
      // The character stays visible in the font's own drawing.
      () => undefined,
    );
    return () => {
      isShown = false;
    };
  }, [set]);

  const picture = set && emojiPictureUrl(set, emoji);
  return (
    <span
      className={[styles.glyph, className].filter(Boolean).join(' ')}
      data-picture={picture ? true : undefined}
      style={picture ? { backgroundImage: `url("${picture}")` } : undefined}
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
    >
      {emoji}
    </span>
  );
}
