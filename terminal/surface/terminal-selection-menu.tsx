import type { RefObject } from 'react';
import type { TerminalSelection } from '#contract/terminal-view.ts';
import { platform } from '#platform/platform.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { TerminalViewHandle } from './terminal-native-view.tsx';
import styles from './terminal-selection-menu.module.css';

interface TerminalSelectionMenuProps {
  selection: TerminalSelection;
  terminal: RefObject<TerminalViewHandle | null>;
  onClose: () => void;
}

/** Room that it needs above the text. */
const height = 56;

/** What can be done with text that a finger has selected. */
export function TerminalSelectionMenu({ selection, terminal, onClose }: TerminalSelectionMenuProps) {
  const { t } = useTranslation('tools');
  const { t: common } = useTranslation();
  const { text, x, top, bottom } = selection;
  // Below, it keeps clear of the handles. A selection that fills the screen has it in front.
  const y = top >= height ? top - height : `min(${bottom + 32}px, 100% - ${height}px)`;
  const act = (title: string, action: () => Promise<unknown> | undefined) => () => {
    void action()?.catch((error) => showOperationError(title, error));
    void terminal.current?.view.clearSelection();
    onClose();
  };
  return (
    <div
      role="toolbar"
      className={styles.menu}
      style={{ top: y, left: `clamp(84px, ${x}px, 100% - 84px)` }}
      // The terminal keeps the focus, and with it the keyboard.
      onMouseDown={(event) => event.preventDefault()}
    >
      {text && (
        <button
          type="button"
          className={styles.item}
          onClick={act(common('actions.copy'), () => platform().clipboard.write(text))}
        >
          {common('actions.copy')}
        </button>
      )}
      <button
        type="button"
        className={styles.item}
        onClick={act(t('terminalKeyboard.pasteToTerminal'), () => terminal.current?.view.paste())}
      >
        {t('terminalKeyboard.paste')}
      </button>
    </div>
  );
}
