import { Braces, Grid2x2, Palette } from 'lucide-react';
import type { DockPanel } from '#terminal/interaction/terminal-interaction-state.ts';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { KeyboardToggleButton } from '#terminal/keys/keyboard-toggle-button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './tool-panel-tabs.module.css';

interface ToolPanelTabsProps {
  mode: DockPanel;
  interactions: TerminalInteractions;
}

const tabs = [
  { mode: 'keys', label: 'customKeys', icon: Grid2x2 },
  { mode: 'snippets', label: 'snippets', icon: Braces },
  { mode: 'themes', label: 'themes', icon: Palette },
] as const;

export function ToolPanelTabs({ mode, interactions }: ToolPanelTabsProps) {
  const { t } = useTranslation('terminalDock');
  return (
    <div className={styles.row}>
      <div role="tablist" className={styles.tabs}>
        {tabs.map(({ mode: panel, label, icon: TabIcon }) => (
          <button
            key={panel}
            type="button"
            role="tab"
            className={styles.tab}
            aria-label={t(label)}
            aria-selected={panel === mode}
            onClick={() => interactions.setMode(panel)}
          >
            <TabIcon size={18} />
          </button>
        ))}
      </div>
      <div className={styles.keyboard}>
        <KeyboardToggleButton interactions={interactions} />
      </div>
    </div>
  );
}
