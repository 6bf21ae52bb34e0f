/*
 * Draws a decorative mark without a spoken name; callers supply the words.
 */
import styles from './spinner.module.css';

export function Spinner() {
  return <span className={styles.spinner} aria-hidden="true" />;
}
