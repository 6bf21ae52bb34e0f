/*
 * Draws a block of code with its language and a button that copies it. The code shows at once as
 * plain pieces from `longCode`, and highlighted markup takes their place when the highlighter
 * answers. What is copied is the code as it was given, not what is drawn.
 */
import { memo, useEffect, useState } from 'react';
import { codeHighlighter } from '../../content/code-highlighting/code-highlighter';
import { withoutDirectionMarks } from '../../content/direction-marks';
import { longCode } from '../long-text';
import styles from './message-code-block.module.css';

interface MessageCodeBlockProps {
  code: string;
  /** Empty for none. */
  language: string;
  copy: (text: string) => Promise<unknown>;
}

/** The code's markup once there is any; plain until then. */
function useHighlighting(code: string, language: string): string | null {
  // Kept with the input it was made from, so that the render can tell whether it still fits.
  const [result, setResult] = useState<{ code: string; language: string; markup: string | null }>();
  useEffect(() => {
    if (!language || !code) return;
    // A slow answer for earlier code must not replace the one for the present code, so the cleanup
    // turns it away.
    let isCurrent = true;
    void codeHighlighter.highlight(code, language).then((markup) => {
      if (isCurrent) setResult({ code, language, markup });
    });
    return () => {
      isCurrent = false;
    };
  }, [code, language]);
  // After a change from `a` to `b`, the first render still holds the markup of `a`; the comparison
  // gives null, and `b` is drawn plain.
  return result?.code === code && result.language === language ? result.markup : null;
}

export const MessageCodeBlock = memo(function MessageCodeBlock({
  code,
  language,
  copy,
}: MessageCodeBlockProps) {
  const [label, setLabel] = useState('Копировать');
  const markup = useHighlighting(code, language);

  // Handles a refusal itself, since the click doesn't wait for the promise. The label keeps the
  // last outcome, and another click tries again.
  const copyCode = async () => {
    try {
      await copy(code);
      setLabel('Скопировано');
    } catch {
      setLabel('Не удалось скопировать');
    }
  };

  return (
    <div className={styles.block}>
      <div className={styles.header}>
        <span className={styles.language}>{withoutDirectionMarks(language) || 'Код'}</span>
        <button
          type="button"
          className={styles.copy}
          onClick={(event) => {
            event.stopPropagation();
            void copyCode();
          }}
        >
          <span aria-live="polite">{label}</span>
        </button>
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard */}
      <pre className={styles.code} data-horizontal-gesture="true" tabIndex={0}>
        {markup === null ? (
          <code>{longCode(code)}</code>
        ) : (
          // biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter has escaped the code
          <code dangerouslySetInnerHTML={{ __html: markup }} />
        )}
      </pre>
    </div>
  );
});
