import { KeyboardToggleButton } from '#terminal/keys/keyboard-toggle-button.tsx';
import { namedIcon } from '#ui/controls/named-icon.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { DockPanel, DockToolProps } from './dock-tools.tsx';
import { offeredTools, openTool } from './offered-tools.ts';
import styles from './tool-panel-tabs.module.css';

interface ToolPanelTabsProps extends DockToolProps {
  panel: DockPanel;
}

export function ToolPanelTabs({ panel, ...of }: ToolPanelTabsProps) {
  const { t } = useTranslation('terminalDock');
  const tabs = offeredTools(of.session).filter(({ isInTopBar }) => !isInTopBar);
  return (
    <div className={styles.row}>
      <div role="tablist" className={styles.tabs}>
        {tabs.map((tool) => (
          <button
            key={tool.id}
            type="button"
            role="tab"
            className={styles.tab}
            {...namedIcon(t(tool.label))}
            aria-selected={tool.id === panel.id}
            aria-haspopup={'Overlay' in tool ? 'dialog' : undefined}
            disabled={tool.isEnabled?.(of.session) === false}
            onClick={() => openTool(tool, of)}
          >
            <tool.icon size={18} />
          </button>
        ))}
      </div>
      <div className={styles.keyboard}>
        <KeyboardToggleButton interactions={of.interactions} />
      </div>
    </div>
  );
}
