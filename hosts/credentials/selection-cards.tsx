import { Check } from 'lucide-react';
import { useId } from 'react';
import { GroupedSection } from '#ui/controls/card.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { Text } from '#ui/controls/text.tsx';
import styles from './selection-cards.module.css';

interface SelectionCardsProps<Value extends string> {
  /** What is chosen among. */
  label: string;
  value: Value;
  options: readonly { value: Value; title: string; detail: string }[];
  sideBySide?: boolean;
  onChange: (value: Value) => void;
}

/** One of a few choices that need a word of explanation. */
export function SelectionCards<Value extends string>({
  label,
  value,
  options,
  sideBySide = false,
  onChange,
}: SelectionCardsProps<Value>) {
  const group = useId();
  return (
    <GroupedSection
      role="radiogroup"
      aria-label={label}
      className={classNames(styles.cards, sideBySide && styles.sideBySide)}
    >
      {options.map((option) => (
        <label key={option.value} className={styles.card}>
          <input
            type="radio"
            name={group}
            className={styles.radio}
            checked={option.value === value}
            onChange={() => onChange(option.value)}
          />
          <span className={styles.texts}>
            <Text className={styles.title}>{option.title}</Text>
            <Text className={styles.detail}>{option.detail}</Text>
          </span>
          <Check size={16} strokeWidth={2.5} className={styles.mark} />
        </label>
      ))}
    </GroupedSection>
  );
}
