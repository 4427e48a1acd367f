import { classNames } from '#ui/controls/class-names.ts';
import type { Icon } from '#ui/controls/icon.ts';
import styles from './transfer-badge.module.css';

export const TransferBadge = ({ icon: BadgeIcon, hasFailed }: { icon: Icon; hasFailed: boolean }) => (
  <span className={classNames(styles.badge, hasFailed && styles.failed)}>
    <BadgeIcon size={18} />
  </span>
);
