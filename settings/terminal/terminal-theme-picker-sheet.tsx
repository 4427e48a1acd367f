/*
 * Shows the theme presets as a group of radio cards. A tap marks a card without touching the
 * terminals; saving passes its id on as darkThemeId, or just closes the sheet if the id is still
 * the one that was set.
 */
import type { TerminalPreferences } from '#session/terminal-preferences/terminal-preferences.ts';
import type { TerminalThemePreset } from '#session/terminal-preferences/terminal-theme.ts';
import { TerminalThemeCard } from '#terminal/dock/terminal-theme-card.tsx';
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './terminal-theme-picker-sheet.module.css';

interface TerminalThemePickerSheetProps {
  visible: boolean;
  presets: readonly TerminalThemePreset[];
  /**
   * The id of the preset in use. It is compared with preset.id, so it has to be an id from the
   * same list.
   */
  value: string;
  onChoose: (change: Partial<TerminalPreferences>) => void;
  onClose: () => void;
}

export function TerminalThemePickerSheet({
  visible,
  presets,
  value,
  onChoose,
  onClose,
}: TerminalThemePickerSheetProps) {
  const { t } = useTranslation('settings');
  const [choice, setChoice] = useFreshState(visible, value);
  // The custom flag is part of each card's key, so a custom preset and a built-in one may share an
  // id without a clash of keys.
  return (
    <DoneSheet
      visible={visible}
      title={t('terminal.theme')}
      onSave={() => (choice === value ? onClose() : onChoose({ darkThemeId: choice }))}
      onClose={onClose}
    >
      <div className={styles.container}>
        <div role="radiogroup" aria-label={t('terminal.theme')} className={styles.themes}>
          {presets.map((preset) => (
            <TerminalThemeCard
              key={`${preset.id}${preset.custom}`}
              theme={preset}
              selected={preset.id === choice}
              accessibilityLabel={t('terminal.selectTheme', { name: preset.name })}
              onPress={() => setChoice(preset.id)}
            />
          ))}
        </div>
      </div>
    </DoneSheet>
  );
}
