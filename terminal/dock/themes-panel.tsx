import { useTerminalSettings } from '#terminal/use-terminal-settings.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { TerminalThemeCard } from './terminal-theme-card.tsx';
import styles from './themes-panel.module.css';

/** A tap colours the terminal above. */
export function ThemesPanel() {
  const { t } = useTranslation('settings');
  const { t: screenText } = useTranslation('navigation');
  const { presets, preferences, update } = useTerminalSettings(screenText('routes.themeSaveFailed'));
  return (
    <div role="radiogroup" aria-label={t('terminal.themePanelTitle')} className={styles.themes}>
      {presets.map((preset) => (
        <TerminalThemeCard
          key={preset.id}
          theme={preset}
          selected={preset.id === preferences.darkThemeId}
          accessibilityLabel={t('terminal.selectTheme', { name: preset.name })}
          onPress={() => update({ darkThemeId: preset.id })}
        />
      ))}
    </div>
  );
}
