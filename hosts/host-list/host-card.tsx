import { SquareTerminal } from 'lucide-react';
import { type MouseEvent, memo, type ReactNode, useId } from 'react';
import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import { HostLogo } from '#hosts/logos/host-logo.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { Name } from '#ui/controls/name.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './host-card.module.css';
import { hostConnectionLabel } from './host-target.ts';

interface HostCardProps {
  host: HostSummary;
  onPress: (event: MouseEvent) => void;
  /** By a long press or a right click. */
  onMenu?: () => void;
  /** A control at the right end, beside the part that can be pressed. */
  accessory?: ReactNode;
  activeSessionCount?: number;
  /** In place of user name, address and port. */
  connectionLabel?: string | undefined;
  accessibilityLabel?: string | undefined;
  selected?: boolean | undefined;
  /** Makes it one of several that can be picked. */
  checked?: boolean;
}

/** A host, wherever hosts are listed. */
export const HostCard = memo(function HostCard({
  host,
  onPress,
  onMenu,
  accessory,
  activeSessionCount = 0,
  connectionLabel = hostConnectionLabel(host),
  accessibilityLabel,
  selected,
  checked,
}: HostCardProps) {
  const { t } = useTranslation('hosts');
  const id = useId();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: what it opens has a button of its own.
    <div
      className={classNames(styles.card, (selected || checked) && styles.selected)}
      onContextMenu={
        onMenu &&
        ((event) => {
          event.preventDefault();
          onMenu();
        })
      }
    >
      <button
        type="button"
        {...(checked !== undefined && { role: 'checkbox', 'aria-checked': checked })}
        className={styles.press}
        aria-label={accessibilityLabel ?? t('actions.openSession', { protocol: host.name })}
        aria-describedby={`${id}connection ${id}sessions`}
        aria-current={selected || undefined}
        onClick={onPress}
      >
        <HostLogo name={host.name} logo={host.logo} size={38} />
        <span className={styles.texts}>
          <Name name={host.name} className={styles.name} />
          <Text id={`${id}connection`} lines={1} variant="rowDetail">
            {connectionLabel}
          </Text>
        </span>
        {activeSessionCount > 0 && (
          <span
            id={`${id}sessions`}
            className={styles.sessions}
            role="img"
            aria-label={t('accessibility.activeSessions', { count: activeSessionCount })}
          >
            <SquareTerminal size={14} strokeWidth={2.2} />
            {activeSessionCount}
          </span>
        )}
      </button>
      {accessory && <span className={styles.accessory}>{accessory}</span>}
    </div>
  );
});
