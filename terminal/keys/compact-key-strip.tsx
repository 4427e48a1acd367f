import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './compact-key-strip.module.css';
import { KeyboardToggleButton } from './keyboard-toggle-button.tsx';
import { TerminalKey } from './terminal-key.tsx';
import { stripKeys } from './terminal-key-catalog.ts';

interface CompactKeyStripProps {
  interactions: TerminalInteractions;
  disabled: boolean;
}

/** The keys above the phone's own keyboard. Devices that are used with a mouse don't show it. */
export function CompactKeyStrip({ interactions, disabled }: CompactKeyStripProps) {
  const { t } = useTranslation('tools');
  return (
    <div className={styles.strip}>
      <div role="toolbar" aria-label={t('terminalKeyboard.title')} className={styles.keys}>
        {stripKeys.map((item) => (
          <TerminalKey
            key={item.accessibilityLabel}
            item={item}
            interactions={interactions}
            disabled={disabled}
            className={styles.key}
          />
        ))}
      </div>
      <KeyboardToggleButton interactions={interactions} />
    </div>
  );
}
