import type { ComponentProps } from 'react';
import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import { HostLogo } from '#hosts/logos/host-logo.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import type { Icon } from '#ui/controls/icon.ts';
import { Name } from '#ui/controls/name.tsx';
import { StatusPill } from '#ui/controls/status-pill.tsx';
import { SwipeableRow, type SwipeRowAction } from '#ui/controls/swipeable-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './session-row.module.css';

interface SessionRowProps {
  name: string;
  logo: HostSummary['logo'];
  /** Right after the name. */
  status?: ComponentProps<typeof StatusPill>;
  detail: string;
  error?: string | null;
  /** What a press does, where it isn't plain. */
  endIcon?: Icon;
  /** What a press does, with the name in it. */
  accessibilityLabel: string;
  /** Null: there is no choice, a press opens the row. */
  selected: boolean | null;
  disabled?: boolean;
  swipeAction: SwipeRowAction;
  onPress: () => void;
}

export function SessionRow({
  name,
  logo,
  status,
  detail,
  error,
  endIcon: EndIcon,
  accessibilityLabel,
  selected,
  disabled,
  swipeAction,
  onPress,
}: SessionRowProps) {
  return (
    <SwipeableRow actions={[swipeAction]}>
      <button
        type="button"
        className={classNames(styles.row, selected && styles.selected)}
        aria-label={accessibilityLabel}
        aria-description={[status?.label, detail, error].filter(Boolean).join(', ')}
        aria-current={selected || undefined}
        disabled={disabled}
        onClick={onPress}
      >
        <HostLogo name={name} logo={logo} size={38} />
        <span className={styles.texts}>
          <span className={styles.head}>
            <Name name={name} className={styles.name} />
            {status && <StatusPill {...status} />}
          </span>
          <Text lines={1} className={styles.detail}>
            {detail}
          </Text>
          {error && (
            <Text lines={1} className={styles.error}>
              {error}
            </Text>
          )}
        </span>
        {EndIcon && <EndIcon size={16} className={styles.end} />}
      </button>
    </SwipeableRow>
  );
}
