import type { TerminalSessionController } from '#terminal/connection/terminal-session-controller.ts';
import type { DockPanel } from '#terminal/interaction/terminal-interaction-state.ts';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { CustomKeysPanel } from '#terminal/keys/custom-keys-panel.tsx';
import { sendSavedPassword } from './send-saved-password.ts';
import { SnippetsPanel } from './snippets-panel.tsx';
import { ThemesPanel } from './themes-panel.tsx';
import styles from './tool-panel-content.module.css';

interface ToolPanelContentProps {
  mode: DockPanel;
  session: TerminalSessionController;
  interactions: TerminalInteractions;
}

export function ToolPanelContent({ mode, session, interactions }: ToolPanelContentProps) {
  const disabled = !session.canWrite;
  return (
    // Each panel begins at its top.
    <div key={mode} className={styles.panel}>
      {mode === 'keys' && (
        <CustomKeysPanel
          interactions={interactions}
          disabled={disabled}
          onSendPassword={() => {
            interactions.resetModifiers();
            void sendSavedPassword(session, interactions);
          }}
        />
      )}
      {mode === 'snippets' && (
        <SnippetsPanel
          profileId={session.managedSession?.zorvaneTarget?.profileId}
          disabled={disabled}
          onSend={(text) => interactions.send(text)}
        />
      )}
      {mode === 'themes' && <ThemesPanel />}
    </div>
  );
}
