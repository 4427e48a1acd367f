import { Check } from 'lucide-react';
import type { CSSProperties, ReactNode } from 'react';
import type { Icon } from '#ui/controls/icon.ts';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './host-form-picker-option-row.module.css';

interface HostFormPickerOptionRowProps {
  icon?: Icon;
  label: string;
  /** For a choice with a look of its own. */
  labelStyle?: CSSProperties;
  detail?: string | undefined;
  /** Left out for a row that doesn't stand for a choice, but does something. */
  selected?: boolean;
  disabled?: boolean;
  /** At the end of the row. */
  accessory?: ReactNode;
  onPress: () => void;
}

/** One choice of a list. */
export function HostFormPickerOptionRow({
  icon,
  label,
  labelStyle,
  detail,
  selected,
  disabled = false,
  accessory,
  onPress,
}: HostFormPickerOptionRowProps) {
  return (
    <button
      type="button"
      className={styles.row}
      aria-pressed={selected}
      disabled={disabled}
      onClick={onPress}
    >
      {icon && <IconTile icon={icon} tone={selected ? 'chosen' : 'muted'} />}
      <span className={styles.texts}>
        <Text variant="rowName" style={labelStyle}>
          {label}
        </Text>
        {detail && <Text variant="rowDetail">{detail}</Text>}
      </span>
      {selected && <Check size={19} strokeWidth={2.4} className={styles.mark} />}
      {accessory}
    </button>
  );
}
