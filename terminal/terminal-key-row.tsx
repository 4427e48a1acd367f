import { classNames } from '../ui/controls/class-names.ts';
import { useTranslation } from '../ui/language/use-translation.ts';
import styles from './terminal-key-row.module.css';
import type { TerminalKeys } from './use-terminal-keys.ts';

const keys = [
  { text: '←', label: 'Left Arrow', value: '\x1b[D' },
  { text: '↑', label: 'Up Arrow', value: '\x1b[A' },
  { text: '↓', label: 'Down Arrow', value: '\x1b[B' },
  { text: '→', label: 'Right Arrow', value: '\x1b[C' },
  ...['/', '-', '~', '|'].map((sign) => ({ text: sign, label: sign, value: sign })),
];

/** What phone keyboards lack or hide. Devices without a touch screen don't show it. */
export function TerminalKeyRow({ control, toggleControl, press }: TerminalKeys) {
  const { t } = useTranslation('tools');
  return (
    <div
      role="toolbar"
      aria-label={t('terminalKeyboard.title')}
      className={styles.row}
      // The on-screen keyboard stays as it is.
      onMouseDown={(event) => event.preventDefault()}
    >
      <Key text="Esc" label="Escape" onPress={() => press('\x1b')} />
      <Key text="Tab" onPress={() => press('\t')} />
      <Key text="Ctrl" label="Control modifier" held={control} onPress={toggleControl} />
      {keys.map(({ text, label, value }) => (
        <Key key={text} text={text} label={label} onPress={() => press(value)} />
      ))}
    </div>
  );
}

function Key({
  text,
  label = text,
  held,
  onPress,
}: {
  text: string;
  label?: string;
  held?: boolean;
  onPress: () => void;
}) {
  return (
    <button
      type="button"
      className={classNames(styles.key, held && styles.held)}
      aria-label={label}
      aria-pressed={held}
      onClick={onPress}
    >
      {text}
    </button>
  );
}
