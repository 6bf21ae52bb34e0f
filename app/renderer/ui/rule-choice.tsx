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

/** Inherits, allows or denies a right. One of the three is always chosen. */
export function RuleChoice({ label, value, disabled, onChange }: RuleChoiceProps) {
  return (
    <ToggleGroup<Rule>
      aria-label={`Правило: ${label}`}
      className={styles.choice}
      spacing={0.5}
      value={[value]}
      disabled={disabled}
      // A click on the chosen one would deselect it.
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
