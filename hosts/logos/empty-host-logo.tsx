import { Image } from 'lucide-react';
import styles from './empty-host-logo.module.css';

/** Stands for a host that has neither a name nor a logo yet. */
export const EmptyHostLogo = () => (
  <span className={styles.empty}>
    <Image size={17} strokeWidth={1.8} />
  </span>
);
