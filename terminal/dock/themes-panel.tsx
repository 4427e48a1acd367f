import { saveTerminalPreferences } from '#session/terminal-preferences/terminal-preferences-store.host.ts';
import { useTerminalThemeSettings } from '#terminal/use-terminal-preferences.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { TerminalThemeCard } from './terminal-theme-card.tsx';
import styles from './themes-panel.module.css';

/** A tap colours the terminal above at once. */
export function ThemesPanel() {
  const { t } = useTranslation('settings');
  const { t: screenText } = useTranslation('navigation');
  const { presets, preferences } = useTerminalThemeSettings();
  const select = (darkThemeId: string) => {
    saveTerminalPreferences({ darkThemeId }).catch((error) =>
      showOperationError(screenText('routes.themeSaveFailed'), error),
    );
  };
  return (
    <div role="radiogroup" aria-label={t('terminal.themePanelTitle')} className={styles.themes}>
      {presets.map((preset) => (
        <TerminalThemeCard
          key={preset.id}
          theme={preset}
          selected={preset.id === preferences.darkThemeId}
          accessibilityLabel={t('terminal.selectTheme', { name: preset.name })}
          onPress={() => select(preset.id)}
        />
      ))}
    </div>
  );
}
