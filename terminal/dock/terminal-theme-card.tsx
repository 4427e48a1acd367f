import type { CSSProperties } from 'react';
import type { TerminalThemePreset } from '#session/terminal-preferences/terminal-theme.ts';
import styles from './terminal-theme-card.module.css';

interface TerminalThemeCardProps {
  theme: TerminalThemePreset;
  selected: boolean;
  accessibilityLabel?: string;
  onPress: () => void;
}

/** One of a `radiogroup`. */
export function TerminalThemeCard({
  theme,
  selected,
  accessibilityLabel = theme.name,
  onPress,
}: TerminalThemeCardProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a native radio can't hold the picture.
    <button
      type="button"
      role="radio"
      aria-checked={selected}
      aria-label={accessibilityLabel}
      className={styles.card}
      onClick={onPress}
    >
      <TerminalThemePreview theme={theme} />
      <span className={styles.name}>{theme.name}</span>
    </button>
  );
}

function TerminalThemePreview({ theme: { value } }: Pick<TerminalThemeCardProps, 'theme'>) {
  const bar = (color: string, style?: CSSProperties) => (
    <span className={styles.bar} style={{ background: color, ...style }} />
  );
  return (
    <span className={styles.preview} style={{ background: value.background }}>
      {bar(value.foreground, { width: '72%' })}
      <span className={styles.line}>
        {bar(value.green, { flex: 'none', width: 20 })}
        {bar(value.blue)}
      </span>
      <span className={styles.line}>
        {bar(value.yellow)}
        {bar(value.magenta)}
        {bar(value.cyan)}
      </span>
    </span>
  );
}
