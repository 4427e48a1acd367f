/*
 * Lays out a forward or a rule in three parts: the host's logo or a plain icon, the texts with an
 * action under them, and at the end the switch with the progress. It keeps no state; what can be
 * pressed depends on what the caller hands in.
 */
import { ArrowRightLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { HostLogo } from '#hosts/logos/host-logo.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './forward-row.module.css';

interface ForwardRowProps {
  /** Null when it is unknown, or gone. */
  host: { name: string; logo?: string | undefined } | null;
  /**
   * Title and detail are always rendered; problem, way and progress are left out when undefined or
   * empty.
   */
  title: string;
  /** Something is wrong with it. */
  problem?: string | undefined;
  detail: string;
  /** Where it listens and where it leads to. */
  way?: string;
  /** What happens at the moment. */
  progress?: string | undefined;
  /** The switch. */
  children?: ReactNode;
  /**
   * Used only together with onPress. It takes the place of all the texts for a screen reader, so
   * it has to say enough by itself.
   */
  accessibilityLabel?: string;
  onPress?: (() => void) | undefined;
  /** Under the texts. */
  action?: ReactNode;
}

/** A forward, or the rule for one. */
export function ForwardRow({
  host,
  title,
  problem,
  detail,
  way,
  progress,
  children,
  accessibilityLabel,
  onPress,
  action,
}: ForwardRowProps) {
  // Made once, as the same texts go either into a button or into a plain div.
  const texts = (
    <>
      <Text lines={1} className={styles.title}>
        {title}
      </Text>
      {problem && <Text className={styles.problem}>{problem}</Text>}
      <Text lines={2} className={styles.detail}>
        {detail}
      </Text>
      {way && (
        <Text variant="code" className={styles.way}>
          {way}
        </Text>
      )}
    </>
  );
  // The action and the switch stay outside the button around the texts: HTML allows no control
  // inside a button, and a press on them would count as a press on the row.
  return (
    <div className={styles.row}>
      {host ? (
        <HostLogo name={host.name} logo={host.logo} />
      ) : (
        <span className={styles.noHost}>
          <ArrowRightLeft size={20} />
        </span>
      )}
      <div className={styles.middle}>
        {onPress ? (
          <button type="button" className={styles.texts} aria-label={accessibilityLabel} onClick={onPress}>
            {texts}
          </button>
        ) : (
          <div className={styles.texts}>{texts}</div>
        )}
        {action}
      </div>
      <div className={styles.end}>
        {children}
        {progress && (
          <Text className={styles.progress} role="status">
            {progress}
          </Text>
        )}
      </div>
    </div>
  );
}
