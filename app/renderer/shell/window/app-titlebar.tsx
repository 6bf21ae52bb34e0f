import { BrandMark } from '../../ui/brand-mark';
import styles from './app-titlebar.module.css';

/** The top 44 px of the window; the host lays the caption buttons over its right end. */
export function AppTitlebar({ section }: { section: string }) {
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: outside of sections a header is the banner landmark, which has a name.
    <header className={styles.bar} aria-label="Заголовок окна" data-window-controls="safe-area">
      <div className={styles.drag}>
        <BrandMark className={styles.mark} />
        <span className={styles.brand}>nadri</span>
        <span className={styles.divider} aria-hidden="true" />
        <span className={styles.section}>{section}</span>
      </div>
    </header>
  );
}
