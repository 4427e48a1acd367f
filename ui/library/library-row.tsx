import { Check, ChevronRight } from 'lucide-react';
import { classNames } from '#ui/controls/class-names.ts';
import type { Icon } from '#ui/controls/icon.ts';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './library-row.module.css';

interface LibraryRowProps {
  icon: Icon;
  /** `muted`: for what can't be used on this device. */
  tone?: 'accent' | 'muted' | 'violet';
  title: string;
  detail?: string | undefined;
  /** The detail is a command. */
  isCode?: boolean;
  /** Under the detail. */
  note?: string | undefined;
  /** A count at the end. */
  value?: string;
  /** Only for one choice of several. */
  selected?: boolean;
  showChevron?: boolean;
  /** How deep it lies in a tree. */
  depth?: number;
  /** What a press does, with the row's name in it. */
  accessibilityLabel?: string;
  onPress: () => void;
}

/** A record in a list, or in a picker. */
export function LibraryRow({
  icon,
  tone = 'accent',
  title,
  detail,
  isCode = false,
  note,
  value,
  selected,
  showChevron = false,
  depth = 0,
  accessibilityLabel,
  onPress,
}: LibraryRowProps) {
  return (
    <button
      type="button"
      className={classNames(styles.row, selected && styles.selected)}
      // Deeper levels would leave no room for the name.
      style={depth > 0 ? { paddingInlineStart: 14 + Math.min(depth, 4) * 18 } : undefined}
      aria-label={accessibilityLabel}
      aria-description={accessibilityLabel && [detail, note, value].filter(Boolean).join(', ')}
      aria-pressed={selected}
      onClick={onPress}
    >
      <IconTile
        icon={icon}
        tone={selected ? 'chosen' : tone === 'violet' ? 'accent' : tone}
        className={tone === 'violet' && !selected ? styles.violet : undefined}
      />
      <span className={styles.texts}>
        <Text lines={selected === undefined ? 1 : 2} variant="rowName" className={styles.title}>
          {title}
        </Text>
        {detail && (
          <Text lines={1} variant="rowDetail" className={isCode ? styles.code : undefined}>
            {detail}
          </Text>
        )}
        {note && (
          <Text lines={1} variant="rowDetail">
            {note}
          </Text>
        )}
      </span>
      {value && <Text className={styles.value}>{value}</Text>}
      {selected && <Check size={20} strokeWidth={2.5} className={styles.mark} />}
      {showChevron && <ChevronRight size={17} className={styles.chevron} />}
    </button>
  );
}
