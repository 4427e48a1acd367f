/*
 * Lets the user pick the terminal font, import one from a file or delete an imported one. A tap or
 * an import changes just the sheet's own choice; the preference follows when the sheet is saved,
 * and an unchanged choice merely closes it. Deleting is different: it takes effect once confirmed,
 * whether or not the sheet is saved later. The list of custom fonts comes from the parent, so an
 * added or deleted font shows here when that prop changes.
 */
import { Trash2, Upload } from 'lucide-react';
import type { TerminalFontId } from '#contract/terminal-view.ts';
import { platform } from '#platform/platform.ts';
import {
  type CustomTerminalFont,
  deleteCustomTerminalFont,
  importCustomTerminalFont,
} from '#session/terminal-fonts/custom-terminal-fonts.host.ts';
import { terminalFontOptions } from '#session/terminal-fonts/terminal-font-options.ts';
import type { TerminalPreferences } from '#session/terminal-preferences/terminal-preferences.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { useRunning } from '#ui/alerts/use-running.ts';
import { Button } from '#ui/controls/button.tsx';
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { HostFormPickerOptionRow } from '#ui/form/host-form-picker-option-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import styles from './font-sheet.module.css';

/**
 * Fonts go by several type names, and some systems report just a generic binary type, hence the
 * last entry.
 */
const fontTypes = [
  'font/ttf',
  'font/otf',
  'application/x-font-ttf',
  'application/x-font-opentype',
  'application/octet-stream',
];

interface FontSheetProps {
  visible: boolean;
  value: TerminalFontId;
  customFonts: readonly CustomTerminalFont[];
  /**
   * May return undefined, in which case a row's label is drawn in the inherited font.
   */
  familyOf: (id: TerminalFontId) => string | undefined;
  onChoose: (change: Partial<TerminalPreferences>) => void;
  /** The font that the terminals use is about to go. */
  onDeleteUsed: () => void;
  onClose: () => void;
}

export function FontSheet({
  visible,
  value,
  customFonts,
  familyOf,
  onChoose,
  onDeleteUsed,
  onClose,
}: FontSheetProps) {
  const { t } = useTranslation('settings');
  const [choice, setChoice] = useFreshState(visible, value);
  const { running, run } = useRunning();
  // The import is the one task started through run here, so anything running means an import.
  const isImporting = running !== null;
  const importFont = () =>
    run('import', t('terminal.alerts.importFailed'), async () => {
      const font = await pickFont();
      // A cancelled pick gives null and leaves the choice as it was. A new font is selected but
      // not yet saved.
      if (font) setChoice(font.id);
    });

  const confirmDeletion = ({ id, name }: CustomTerminalFont) =>
    askToDelete({
      title: t('terminal.alerts.deleteTitle'),
      message: t('terminal.alerts.deleteDescription', { name }),
      failureTitle: t('terminal.alerts.deleteFailed'),
      async run() {
        // Compares with the saved font, not with the choice in the sheet. The parent is told
        // before the file goes, so that the preference is moved off the font first.
        if (id === value) onDeleteUsed();
        // The function form reads the choice at this moment, as it may have changed since the
        // question was asked. Another font that is chosen stays chosen.
        setChoice((chosen) => (chosen === id ? 'builtin:meslo' : chosen));
        await deleteCustomTerminalFont(id);
      },
    });

  // Shared by built-in and custom fonts. Each label is written in its own font and so serves as a
  // sample.
  const option = (id: TerminalFontId, label: string) => (
    <HostFormPickerOptionRow
      key={id}
      label={label}
      labelStyle={{ fontFamily: familyOf(id), fontSize: '1rem', fontWeight: 400 }}
      selected={id === choice}
      onPress={() => setChoice(id)}
    />
  );
  return (
    <DoneSheet
      visible={visible}
      title={t('terminal.terminalFont')}
      onSave={() => (choice === value ? onClose() : onChoose({ fontFamily: choice }))}
      onClose={onClose}
    >
      <section>
        <SectionHeader title={t('terminal.builtInFonts')} />
        <RowGroup longLines>
          {terminalFontOptions().map(({ value: id, label }) => option(id, label))}
        </RowGroup>
      </section>
      {customFonts.length > 0 && (
        <section>
          <SectionHeader title={t('terminal.customFonts')} />
          <RowGroup longLines>
            {customFonts.map((font) => (
              <div key={font.id} className={styles.custom}>
                {option(font.id, font.name)}
                <IconButton
                  icon={Trash2}
                  appearance="plain"
                  accessibilityLabel={t('terminal.accessibility.deleteFont', { name: font.name })}
                  onClick={() => confirmDeletion(font)}
                />
              </div>
            ))}
          </RowGroup>
        </section>
      )}
      <div className={styles.import}>
        <Button
          variant="secondary"
          icon={Upload}
          label={t(isImporting ? 'terminal.importingFont' : 'terminal.importFont')}
          loading={isImporting}
          onClick={importFont}
        />
        <Text className={styles.note}>{t('terminal.fontSupport')}</Text>
      </div>
    </DoneSheet>
  );
}

/** Null: the user cancelled. */
async function pickFont(): Promise<CustomTerminalFont | null> {
  const { pickers, files } = platform();
  // Neither a missing result nor an empty list yields a file, and both count as cancelled.
  const [file] = (await pickers.pickDocuments({ types: fontTypes, multiple: false })) ?? [];
  if (!file) return null;
  try {
    return await importCustomTerminalFont({ fileUri: file.uri, fileName: file.name });
  } finally {
    // Removes the picked file whether the import worked or failed. The await in the return above
    // matters: without it this would run while the import still reads the file.
    await files.delete(file.uri);
  }
}
