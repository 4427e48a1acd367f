import { memo } from 'react';
import styles from './host-logo.module.css';

interface HostLogoProps {
  name: string;
  size?: number;
}

/** A tile with the first letter of the host's name. */
export const HostLogo = memo(function HostLogo({ name, size = 40 }: HostLogoProps) {
  const inner = Math.max(14, Math.round(size * 0.75));
  // By code points, or a name that begins with an emoji would show half of it.
  const [letter = '?'] = name.trim();
  return (
    <span className={styles.logo} style={{ width: size, height: size }} aria-hidden="true">
      <span
        className={styles.letter}
        style={{
          width: inner,
          height: inner,
          borderRadius: Math.max(4, Math.round(size * 0.2)),
          fontSize: Math.max(9, Math.round(size * 0.4)),
        }}
      >
        {letter.toUpperCase()}
      </span>
    </span>
  );
});
