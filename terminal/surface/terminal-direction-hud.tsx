import { ArrowDown, ArrowLeft, ArrowRight, ArrowUp } from 'lucide-react';
import type { DirectionGesture } from '#contract/terminal-view.ts';
import type { TerminalResolvedTheme } from '#session/terminal-preferences/terminal-theme.ts';
import { classNames } from '#ui/controls/class-names.ts';
import styles from './terminal-hud.module.css';

interface TerminalDirectionHUDProps {
  state: DirectionGesture;
  theme: TerminalResolvedTheme;
}

const indicators = [
  { direction: 'up', Arrow: ArrowUp },
  { direction: 'down', Arrow: ArrowDown },
  { direction: 'left', Arrow: ArrowLeft },
  { direction: 'right', Arrow: ArrowRight },
] as const;

/** Shows which arrow key a finger is pressing, and how fast. */
export function TerminalDirectionHUD({ state, theme }: TerminalDirectionHUDProps) {
  const { phase, direction, speed } = state;
  const { background, foreground, blue } = theme.terminal;
  const isVisible = phase === 'pending' || phase === 'active';
  return (
    <div
      aria-hidden
      className={classNames(styles.panel, styles.direction, isVisible && styles.visible)}
      style={{ background, color: foreground }}
    >
      {indicators.map(({ direction: own, Arrow }) => {
        const isActive = own === direction;
        return (
          <div key={own} className={classNames(styles.indicator, styles[own])}>
            <Arrow
              size={21}
              strokeWidth={2.45}
              style={isActive ? { color: blue } : { opacity: direction ? 0.37 : 0.52 }}
            />
            {isActive && speed > 0 && (
              <span className={styles.speed} style={{ color: blue }}>
                {speed}x
              </span>
            )}
          </div>
        );
      })}
    </div>
  );
}
