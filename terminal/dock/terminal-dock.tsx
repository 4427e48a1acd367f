import { useInteractionState } from '#terminal/interaction/use-interaction-state.ts';
import { keepFocus } from '#terminal/keep-focus.ts';
import { CompactKeyStrip } from '#terminal/keys/compact-key-strip.tsx';
import { useBackCloses } from '#ui/navigation/screen.tsx';
import type { DockToolProps } from './dock-tools.tsx';
import { DockTopBar } from './dock-top-bar.tsx';
import { offeredPanel } from './offered-tools.ts';
import styles from './terminal-dock.module.css';
import { ToolPanelContent } from './tool-panel-content.tsx';
import { ToolPanelTabs } from './tool-panel-tabs.tsx';

/** The band below the terminal. In a column it gives way until the terminal has its `min-height`. */
export function TerminalDock(of: DockToolProps) {
  const { session, interactions } = of;
  const { panel: panelId } = useInteractionState(interactions);
  const panel = panelId ? offeredPanel(session, panelId) : undefined;
  useBackCloses(Boolean(panel), () => interactions.showPanel(null));
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the terminal keeps the focus, and with it the keyboard.
    <div className={styles.dock} onMouseDown={keepFocus}>
      <DockTopBar {...of} isOpen={Boolean(panel)} />
      {panel ? (
        <>
          <ToolPanelContent panel={panel} {...of} />
          <ToolPanelTabs panel={panel} {...of} />
        </>
      ) : (
        <CompactKeyStrip interactions={interactions} disabled={!session.canWrite} />
      )}
    </div>
  );
}
