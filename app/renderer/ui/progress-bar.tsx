import { Progress } from '@base-ui/react/progress';
import styles from './progress-bar.module.css';

/** From 0 to 100, or null while nobody knows how long it takes. */
export function ProgressBar({ label, value }: { label: string; value: number | null }) {
  return (
    <Progress.Root aria-label={label} value={value}>
      <Progress.Track className={styles.track}>
        <Progress.Indicator className={styles.done} />
      </Progress.Track>
    </Progress.Root>
  );
}
