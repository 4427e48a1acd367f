import type { TerminalSessionController } from '#terminal/connection/terminal-session-controller.ts';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { useInteractionState } from '#terminal/interaction/use-interaction-state.ts';
import { CompactKeyStrip } from '#terminal/keys/compact-key-strip.tsx';
import { useBackCloses } from '#ui/navigation/screen.tsx';
import { DockTopBar } from './dock-top-bar.tsx';
import styles from './terminal-dock.module.css';
import { ToolPanelContent } from './tool-panel-content.tsx';
import { ToolPanelTabs } from './tool-panel-tabs.tsx';

interface TerminalDockProps {
  session: TerminalSessionController;
  /** Of `useTerminalInteractions`, which the terminals report to. */
  interactions: TerminalInteractions;
}

/** The band below the terminal. In a column it gives way until the terminal has its `min-height`. */
export function TerminalDock({ session, interactions }: TerminalDockProps) {
  const { dockMode } = useInteractionState(interactions);
  const isOpen = dockMode !== 'closed';
  useBackCloses(isOpen, () => interactions.setMode('closed'));
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the terminal keeps the focus, and with it the keyboard.
    <div className={styles.dock} onMouseDown={(event) => event.preventDefault()}>
      <DockTopBar session={session} interactions={interactions} isOpen={isOpen} />
      {isOpen ? (
        <>
          <ToolPanelContent mode={dockMode} session={session} interactions={interactions} />
          <ToolPanelTabs mode={dockMode} interactions={interactions} />
        </>
      ) : (
        <CompactKeyStrip interactions={interactions} disabled={!session.canWrite} />
      )}
    </div>
  );
}
