import { Check } from 'lucide-react';
import { classNames } from '#ui/controls/class-names.ts';
import type { Icon } from '#ui/controls/icon.ts';
import { Text } from '#ui/controls/text.tsx';
import styles from './choice-row.module.css';

interface ChoiceRowProps {
  icon: Icon;
  title: string;
  description: string;
  selected: boolean;
  disabled?: boolean;
  onPress: () => void;
}

/** One of a few choices that need a word of explanation. */
export const ChoiceRow = ({
  icon: ChoiceIcon,
  title,
  description,
  selected,
  disabled = false,
  onPress,
}: ChoiceRowProps) => (
  <button
    type="button"
    className={classNames(styles.row, selected && styles.selected)}
    aria-pressed={selected}
    disabled={disabled}
    onClick={onPress}
  >
    <span className={styles.tile}>
      <ChoiceIcon size={19} />
    </span>
    <span className={styles.texts}>
      <Text className={styles.title}>{title}</Text>
      <Text className={styles.description}>{description}</Text>
    </span>
    {selected && <Check size={20} strokeWidth={2.4} className={styles.mark} />}
  </button>
);
