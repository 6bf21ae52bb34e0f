/*
 * Renders a captioned slider whose number is held by the caller. `valueText` is used twice: as
 * visible text, which is hidden from screen readers, and as the thumb's spoken value, so it isn't
 * read out twice.
 */
import { Slider as SliderParts } from '@base-ui/react/slider';
import styles from './slider.module.css';

interface SliderProps {
  label: string;
  value: number;
  min?: number;
  max?: number;
  step?: number;
  /** The value as people read it, such as "120%". */
  valueText: string;
  disabled?: boolean;
  onChange: (value: number) => void;
}

/**
 * `range` gathers value, limits, step and disabled state for the root; a prop added to the
 * interface goes there too unless it is taken out here.
 */
export function Slider({ label, valueText, onChange, ...range }: SliderProps) {
  return (
    <SliderParts.Root className={styles.slider} onValueChange={onChange} {...range}>
      <div className={styles.caption}>
        <SliderParts.Label className={styles.label}>{label}</SliderParts.Label>
        <span className={styles.value} aria-hidden="true">
          {valueText}
        </span>
      </div>
      <SliderParts.Control className={styles.control}>
        <SliderParts.Track className={styles.track}>
          <SliderParts.Indicator className={styles.indicator} />
          <SliderParts.Thumb className={styles.thumb} getAriaValueText={() => valueText} />
        </SliderParts.Track>
      </SliderParts.Control>
    </SliderParts.Root>
  );
}
