import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { classNames } from './class-names.ts';
import type { Icon } from './icon.ts';
import styles from './settings-row.module.css';
import { Spinner } from './spinner.tsx';
import { Text } from './text.tsx';

interface SettingsRowProps {
  icon: Icon;
  /** A picture from elsewhere in place of the icon; the icon comes back when it can't be loaded. */
  imageUrl?: string | undefined;
  iconColor?: string;
  iconBackgroundColor?: string;
  title: string;
  subtitle?: string | undefined;
  value?: string | undefined;
  /** At the end of a row with an action, in place of the chevron. */
  trailingIcon?: Icon;
  showChevron?: boolean;
  destructive?: boolean;
  busy?: boolean;
  disabled?: boolean;
  density?: 'default' | 'compact';
  onPress?: () => void;
}

export function SettingsRow({
  icon: RowIcon,
  imageUrl,
  iconColor,
  iconBackgroundColor,
  title,
  subtitle,
  value,
  trailingIcon: TrailingIcon,
  showChevron = true,
  destructive = false,
  busy = false,
  disabled = false,
  density = 'default',
  onPress,
}: SettingsRowProps) {
  const [failedUrl, setFailedUrl] = useState<string>();
  const isCompact = density === 'compact';

  let trailing: ReactNode = null;
  if (busy) trailing = <Spinner className={styles.spinner} />;
  else if (onPress && TrailingIcon) trailing = <TrailingIcon size={16} className={styles.trailingIcon} />;
  else if (onPress && showChevron) trailing = <ChevronRight size={18} className={styles.chevron} />;

  const content = (
    <>
      <span
        className={styles.tile}
        style={{ background: iconBackgroundColor, color: destructive ? undefined : iconColor }}
      >
        {imageUrl && imageUrl !== failedUrl ? (
          <img className={styles.image} src={imageUrl} alt="" onError={() => setFailedUrl(imageUrl)} />
        ) : (
          <RowIcon size={isCompact ? 16 : 19} />
        )}
      </span>
      <span className={styles.texts}>
        <Text variant="rowName" className={styles.title}>
          {title}
        </Text>
        {subtitle && <Text className={styles.subtitle}>{subtitle}</Text>}
      </span>
      {value && !busy && <Text className={styles.value}>{value}</Text>}
      {trailing}
    </>
  );
  const isStill = !onPress || disabled || busy;
  const className = classNames(
    styles.row,
    isCompact && styles.compact,
    destructive && styles.destructive,
    isStill && (onPress ? styles.still : styles.fact),
  );

  if (!onPress) return <div className={className}>{content}</div>;
  return (
    <button
      type="button"
      className={classNames(className, styles.action)}
      disabled={isStill}
      aria-busy={busy || undefined}
      onClick={onPress}
    >
      {content}
    </button>
  );
}

interface SettingsRowDividerProps {
  /** From edge to edge, between rows without an icon. */
  long?: boolean;
  density?: 'default' | 'compact';
}

/** The line between two rows of a group. */
export function SettingsRowDivider({ long = false, density = 'default' }: SettingsRowDividerProps) {
  const inset = density === 'compact' ? 58 : 64;
  return <div className={styles.divider} style={{ marginInlineStart: long ? 0 : inset }} />;
}
