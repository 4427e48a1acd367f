/*
 * Lets the user set the terminal's font size with a live sample. The buttons, the slider and the
 * reset all write the same size state, and the sample, the number and the disabled states are
 * derived from it. The terminals keep their size until the sheet is saved; saving an unchanged
 * size only closes it.
 */
import { Minus, Plus } from 'lucide-react';
import { terminalFontSize, type XtermTheme } from '#contract/terminal-view.ts';
import {
  defaultTerminalPreferences,
  type TerminalPreferences,
} from '#session/terminal-preferences/terminal-preferences.ts';
import { Button } from '#ui/controls/button.tsx';
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NativeSlider } from '#ui/controls/native-slider.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './font-size-sheet.module.css';

/**
 * The same limits bound the buttons and the slider and are printed under it, so the three can't
 * drift apart.
 */
const { min, max } = terminalFontSize;
/**
 * What the reset button returns to. It changes the size in the sheet alone, so the user still has
 * to save.
 */
const standard = defaultTerminalPreferences.fontSize;

interface FontSizeSheetProps {
  visible: boolean;
  value: number;
  /**
   * Undefined while the font isn't loaded; the sample then inherits the page's font.
   */
  fontFamily: string | undefined;
  theme: XtermTheme;
  onChoose: (change: Partial<TerminalPreferences>) => void;
  onClose: () => void;
}

export function FontSizeSheet({ visible, value, fontFamily, theme, onChoose, onClose }: FontSizeSheetProps) {
  const { t } = useTranslation('settings');
  const [size, setSize] = useFreshState(visible, value);
  // Takes its colour from the theme, while font and size come from the box around it, so one style
  // there changes all the sample lines.
  const line = (text: string, color: string) => (
    <span style={{ color }} className={styles.line}>
      {text}
    </span>
  );
  // Each button moves by 1 and is disabled at its limit. With a maximum of 30, say, 29 goes to 30
  // and the plus button then stops.
  return (
    <DoneSheet
      visible={visible}
      title={t('terminal.fontSize')}
      onSave={() => (size === value ? onClose() : onChoose({ fontSize: size }))}
      onClose={onClose}
    >
      <div
        role="img"
        aria-label={t('terminal.accessibility.fontSizePreview')}
        className={styles.preview}
        style={{ background: theme.background, fontFamily, fontSize: size }}
      >
        {line('$ ls -la', theme.green)}
        {line('drwxr-xr-x  projects', theme.foreground)}
        {line('-rw-r--r--  README.md', theme.foreground)}
      </div>
      <div className={styles.stepper}>
        <IconButton
          icon={Minus}
          accessibilityLabel={t('terminal.accessibility.decreaseFontSize')}
          disabled={size <= min}
          onClick={() => setSize(size - 1)}
        />
        <Text className={styles.size}>{size} sp</Text>
        <IconButton
          icon={Plus}
          accessibilityLabel={t('terminal.accessibility.increaseFontSize')}
          disabled={size >= max}
          onClick={() => setSize(size + 1)}
        />
      </div>
      <div>
        <NativeSlider
          value={size}
          min={min}
          max={max}
          step={1}
          accessibilityLabel={t('terminal.fontSize')}
          onValueChange={setSize}
        />
        <div className={styles.limits} aria-hidden="true">
          <span>{min}</span>
          <span>{max}</span>
        </div>
      </div>
      <Button
        variant="ghost"
        label={t('terminal.resetFontSize')}
        disabled={size === standard}
        onClick={() => setSize(standard)}
      />
    </DoneSheet>
  );
}
