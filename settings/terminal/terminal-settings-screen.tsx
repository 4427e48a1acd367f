/*
 * Shows the terminal preferences and saves changes to them. Two kinds of rows share the screen:
 * numbers, segments and toggles call update at once with the one field they change, while theme,
 * font and font size open a sheet that reports its choice when it is saved. One state value says
 * which sheet is open, and picker turns it into the props that the sheets have in common. The
 * preferences come from useTerminalSettings, and the values on the rows are read from there, not
 * from copies held here.
 */
import { useState } from 'react';
import { terminalFontLabel } from '#session/terminal-fonts/terminal-font-options.ts';
import type { TerminalPreferences } from '#session/terminal-preferences/terminal-preferences.ts';
import { resolveTerminalThemePreset } from '#session/terminal-preferences/terminal-theme.ts';
import { SettingsPage } from '#settings/settings-page.tsx';
import { useTerminalSettings } from '#terminal/use-terminal-settings.ts';
import { InlineNumberField } from '#ui/controls/inline-number-field.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { LibraryContent } from '#ui/library/library-content.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { FontSheet } from './font-sheet.tsx';
import { FontSizeSheet } from './font-size-sheet.tsx';
import { TerminalThemePickerSheet } from './terminal-theme-picker-sheet.tsx';
import { useTerminalFontPreviews } from './use-terminal-font-previews.ts';

/**
 * Names the sheets that can open. A new one needs its name here, a row that sets it and a sheet
 * that spreads picker with it.
 */
type Sheet = 'theme' | 'font' | 'fontSize';

export function TerminalSettingsScreen() {
  const { t } = useTranslation('settings');
  // The translated text is the title for a failed save, so the single rows need no error handling
  // of their own.
  const settings = useTerminalSettings(t('alerts.saveFailed'));
  const { library, preferences, presets, customFonts, update } = settings;
  // Read outside the function given to LibraryContent, so preferences has to be an object on every
  // render, also while the library is still loading.
  const { fontFamily, fontSize, darkThemeId } = preferences;
  // Built once for the screen, so that the font row, the font sheet and the size sample all use
  // the same lookup.
  const familyOf = useTerminalFontPreviews(customFonts);
  // The row and the sheets use this resolved preset instead of the stored id, so the name shown,
  // the card marked and the sample's colours agree.
  const theme = resolveTerminalThemePreset(presets, darkThemeId);
  // Null means that no sheet is open. A single value instead of three flags rules out two open
  // sheets.
  const [sheet, setSheet] = useState<Sheet | null>(null);

  // While sheet is 'font', picker('font') is visible and picker('theme') is not. The sheets stay
  // in the tree and are told through visible when to show.
  const picker = (which: Sheet) => ({
    visible: sheet === which,
    onClose: () => setSheet(null),
    // Closes the sheet first and then saves, without waiting for the result. The change holds just
    // the field that the sheet sets, such as { fontSize: 16 }.
    onChoose(change: Partial<TerminalPreferences>) {
      setSheet(null);
      update(change);
    },
  });
  // The limits of the number rows stand here as props, and the callbacks pass on the number they
  // get. Deleting the font in use calls update directly instead of onChoose, so the preference
  // falls back to the built-in font while the sheet stays open.
  return (
    <SettingsPage title={t('terminal.title')}>
      <LibraryContent
        library={library}
        loadingLabel={t('terminal.loading')}
        failureTitle={t('alerts.readFailed')}
      >
        {() => (
          <>
            <RowGroup longLines>
              <SelectionFieldRow
                label={t('terminal.theme')}
                value={theme.name}
                onPress={() => setSheet('theme')}
              />
              <SelectionFieldRow
                label={t('terminal.font')}
                value={terminalFontLabel(fontFamily, customFonts)}
                valueTextProps={{ style: { fontFamily: familyOf(fontFamily), fontWeight: 400 } }}
                onPress={() => setSheet('font')}
              />
              <SelectionFieldRow
                label={t('terminal.fontSize')}
                value={`${fontSize} sp`}
                onPress={() => setSheet('fontSize')}
              />
              <InlineNumberField
                label={t('terminal.lineHeight')}
                value={preferences.lineHeight}
                min={1}
                max={2}
                placeholder="1.25"
                suffix={t('terminal.units.multiplier')}
                onValueChange={(lineHeight) => update({ lineHeight })}
              />
              <InlineNumberField
                label={t('terminal.scrollback')}
                value={preferences.scrollback}
                integer
                min={500}
                max={50_000}
                placeholder="1000"
                suffix={t('terminal.units.lines')}
                onValueChange={(scrollback) => update({ scrollback })}
              />
              <SegmentedSettingRow<TerminalPreferences['cursorStyle']>
                label={t('terminal.cursorStyle')}
                value={preferences.cursorStyle}
                options={[
                  { value: 'block', label: t('terminal.cursor.block') },
                  { value: 'underline', label: t('terminal.cursor.underline') },
                  { value: 'bar', label: t('terminal.cursor.bar') },
                ]}
                onChange={(cursorStyle) => update({ cursorStyle })}
              />
              <SettingsToggleRow
                title={t('terminal.cursorBlink')}
                value={preferences.cursorBlink}
                onValueChange={(cursorBlink) => update({ cursorBlink })}
              />
              <SettingsToggleRow
                title={t('terminal.showLatency')}
                value={preferences.showLatency}
                onValueChange={(showLatency) => update({ showLatency })}
              />
              <SettingsToggleRow
                title={t('terminal.autoReconnect')}
                value={preferences.autoReconnect}
                onValueChange={(autoReconnect) => update({ autoReconnect })}
              />
              <InlineNumberField
                label={t('terminal.recentConnections')}
                value={preferences.maxSessionHistories}
                integer
                min={10}
                max={10_000}
                placeholder="200"
                suffix={t('terminal.units.records')}
                onValueChange={(maxSessionHistories) => update({ maxSessionHistories })}
              />
            </RowGroup>
            <TerminalThemePickerSheet {...picker('theme')} presets={presets} value={theme.id} />
            <FontSheet
              {...picker('font')}
              value={fontFamily}
              customFonts={customFonts}
              familyOf={familyOf}
              onDeleteUsed={() => update({ fontFamily: 'builtin:meslo' })}
            />
            <FontSizeSheet
              {...picker('fontSize')}
              value={fontSize}
              fontFamily={familyOf(fontFamily)}
              theme={theme.value}
            />
          </>
        )}
      </LibraryContent>
    </SettingsPage>
  );
}
