import type { TerminalResolvedTheme } from '#session/terminal-preferences/terminal-theme.ts';
import { classNames } from '#ui/controls/class-names.ts';
import styles from './terminal-hud.module.css';

interface TerminalFontSizeHUDProps {
  /** Null hides it. */
  fontSize: number | null;
  theme: TerminalResolvedTheme;
}

/** Tells the size while fingers change it. */
export function TerminalFontSizeHUD({ fontSize, theme }: TerminalFontSizeHUDProps) {
  const { background, foreground } = theme.terminal;
  return (
    <div
      aria-hidden
      className={classNames(styles.panel, styles.fontSize, fontSize !== null && styles.visible)}
      style={{ background, color: foreground }}
    >
      {fontSize ?? 0} sp
    </div>
  );
}
