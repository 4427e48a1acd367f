import { ChevronLeft, LayoutGrid } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { isTerminalShortcut, keyForTools } from '#modules/velmora-terminal/terminal-shortcut.ts';
import { DockButton } from '#tools/panel/dock-button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { nameWithNotice, useAskingAssistant } from '#ui/sessions/use-asking-assistant.ts';
import type { DockToolProps } from './dock-tools.tsx';
import styles from './dock-top-bar.module.css';
import { offeredTools, openTool } from './offered-tools.ts';
import { SessionChips } from './session-chips.tsx';

interface DockTopBarProps extends DockToolProps {
  /** Whether a panel shows below. */
  isOpen: boolean;
}

/** The way out, the open terminals and what else can be done with the shown one. */
export function DockTopBar({ isOpen, ...of }: DockTopBarProps) {
  const { t } = useTranslation('terminalDock');
  const { session, interactions } = of;
  const isAsking = useAskingAssistant({ nativeSessionId: session.managedSession?.nativeSessionId ?? null });
  const toolsButton = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const lead = (event: KeyboardEvent) => {
      if (!isTerminalShortcut(event, 'K')) return;
      event.preventDefault();
      if (document.activeElement === toolsButton.current) interactions.focusTerminal();
      else toolsButton.current?.focus({ focusVisible: true });
    };
    addEventListener('keydown', lead);
    return () => removeEventListener('keydown', lead);
  }, [interactions]);
  const tools = offeredTools(session).filter(({ isInTopBar }) => isInTopBar);
  return (
    <div className={styles.bar}>
      <DockButton
        icon={ChevronLeft}
        accessibilityLabel={t('back')}
        onPress={() => {
          interactions.dismissKeyboard();
          navigation.back();
        }}
      />
      <SessionChips {...of} />
      {tools.map((tool) => {
        const isNoticed = isAsking && tool.id === 'assistant';
        return (
          <DockButton
            key={tool.id}
            icon={tool.icon}
            accessibilityLabel={nameWithNotice(t(tool.label), isNoticed)}
            noticed={isNoticed}
            disabled={tool.isEnabled?.(session) === false}
            onPress={() => openTool(tool, of)}
          />
        );
      })}
      <DockButton
        ref={toolsButton}
        icon={LayoutGrid}
        accessibilityLabel={t('tools')}
        shortcut={keyForTools}
        expanded={isOpen}
        onPress={() => interactions.showPanel(isOpen ? null : 'keys')}
      />
    </div>
  );
}
