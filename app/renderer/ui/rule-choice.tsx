import styles from './rule-choice.module.css';
import { ToggleGroup, ToggleGroupItem } from './toggle-group';

export type Rule = 'inherit' | 'allow' | 'deny';

const texts: Record<Rule, string> = { inherit: 'Наследовать', allow: 'Разрешить', deny: 'Запретить' };

interface RuleChoiceProps {
  /** What the rule is about. */
  label: string;
  value: Rule;
  disabled?: boolean;
  onChange: (rule: Rule) => void;
}

/** Takes a right from above, gives it or takes it away. One of the three always holds. */
export function RuleChoice({ label, value, disabled, onChange }: RuleChoiceProps) {
  return (
    <ToggleGroup<Rule>
      aria-label={`Правило: ${label}`}
      className={styles.choice}
      spacing={0.5}
      value={[value]}
      disabled={disabled}
      // Pressing the chosen one would leave none.
      onValueChange={([rule]) => rule && onChange(rule)}
    >
      {(Object.keys(texts) as Rule[]).map((rule) => (
        <ToggleGroupItem key={rule} value={rule} size="sm" className={styles[rule]}>
          {texts[rule]}
        </ToggleGroupItem>
      ))}
    </ToggleGroup>
  );
}
