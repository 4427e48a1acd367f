import { ChevronLeft, FolderOpen, LayoutGrid } from 'lucide-react';
import type { TerminalSessionController } from '#terminal/connection/terminal-session-controller.ts';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { ToolbarButton } from '#terminal/keys/toolbar-button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { canOpen, navigation } from '#ui/navigation/navigation.ts';
import styles from './dock-top-bar.module.css';
import { SessionChips } from './session-chips.tsx';

interface DockTopBarProps {
  session: TerminalSessionController;
  interactions: TerminalInteractions;
  /** Whether a panel shows below. */
  isOpen: boolean;
}

/** The way out, the open terminals and what else can be done with the shown one. */
export function DockTopBar({ session, interactions, isOpen }: DockTopBarProps) {
  const { t } = useTranslation('terminalDock');
  const hasFiles = session.supportsSSHTools && !session.host?.restrictedShell && canOpen('/sftp');
  const leaveFor = (open: () => void) => () => {
    interactions.dismissKeyboard();
    open();
  };
  return (
    <div className={styles.bar}>
      <ToolbarButton icon={ChevronLeft} accessibilityLabel={t('back')} onPress={leaveFor(navigation.back)} />
      <SessionChips session={session} interactions={interactions} />
      {hasFiles && (
        <ToolbarButton
          icon={FolderOpen}
          accessibilityLabel={t('sftp')}
          disabled={!session.canOpenSFTP}
          onPress={leaveFor(session.openSFTP)}
        />
      )}
      <ToolbarButton
        icon={LayoutGrid}
        accessibilityLabel={t('tools')}
        expanded={isOpen}
        onPress={() => interactions.setMode(isOpen ? 'closed' : 'keys')}
      />
    </div>
  );
}
