/*
 * Manages the highlight rules: the main switch, the list, export and import as JSON, and a
 * preview. Everything is drawn from the preferences that useTerminalSettings supplies, and each
 * change goes back through its update. Since enabled and rules sit in one object, every update
 * sends both, the changed one and the current other. The import sheet's form is held here, because
 * opening it needs the current rules and applying it needs the preferences it was opened with.
 */
import { ClipboardPaste, Share } from 'lucide-react';
import { useMemo } from 'react';
import { platform } from '#platform/platform.ts';
import { compileTerminalKeywordHighlightRules } from '#session/keyword-highlight/keyword-highlight-matches.ts';
import {
  normalizeTerminalKeywordHighlightSettings,
  type TerminalKeywordHighlightRule,
} from '#session/keyword-highlight/keyword-highlight-settings.ts';
import { SettingsPage } from '#settings/settings-page.tsx';
import { useTerminalSettings } from '#terminal/use-terminal-settings.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { AddButton } from '#ui/library/add-button.tsx';
import { LibraryContent } from '#ui/library/library-content.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { type ImportDraft, ImportSheet } from './import-sheet.tsx';
import { PreviewLines } from './preview-lines.tsx';
import { RuleList } from './rule-list.tsx';
import { formatRules } from './rules-json.ts';

const addRule = () => navigation.push('/keyword-highlight-rule');

export function KeywordHighlightScreen() {
  const { t } = useTranslation('settings');
  const { library, preferences, update } = useTerminalSettings(t('alerts.saveFailed'));
  const { keywordHighlight } = preferences;
  const { enabled, rules } = keywordHighlight;
  // Compiled again only when the settings object is replaced, not on each render, such as those
  // caused by typing in the import sheet.
  const compiled = useMemo(() => compileTerminalKeywordHighlightRules(keywordHighlight), [keywordHighlight]);
  // The sheet counts as closed while opened is null, so no separate flag is kept for it.
  const importing = useForm<ImportDraft>({ opened: null, text: '' });
  // Takes back opened alone; the text stays in the draft until the next opening overwrites it.
  const closeImport = () => importing.begin({ ...importing.draft, opened: null });

  const setRules = (changed: TerminalKeywordHighlightRule[]) =>
    update({ keywordHighlight: { enabled, rules: changed } });
  // Exports the rules as they are stored, in the same form that the import sheet starts with. A
  // rejected share ends in an error message.
  const exportRules = () =>
    platform()
      .share.text(`Velmora ${t('highlights.title')}`, formatRules(rules))
      .catch((error) => showOperationError(t('highlights.exportFailed'), error));
  return (
    <SettingsPage
      title={t('highlights.title')}
      action={<AddButton label={t('highlights.add')} onPress={addRule} />}
    >
      <LibraryContent
        library={library}
        loadingLabel={t('highlights.loading')}
        failureTitle={t('alerts.readFailed')}
      >
        {() => (
          <>
            <GroupedSection>
              <SettingsToggleRow
                title={t('highlights.enable')}
                subtitle={t('highlights.enableDescription')}
                value={enabled}
                onValueChange={(isEnabled) => update({ keywordHighlight: { enabled: isEnabled, rules } })}
              />
            </GroupedSection>
            <RowGroup>
              <SettingsRow
                icon={Share}
                title={t('highlights.export')}
                subtitle={t('highlights.exportDescription')}
                showChevron={false}
                onPress={exportRules}
              />
              <SettingsRow
                icon={ClipboardPaste}
                title={t('highlights.import')}
                subtitle={t('highlights.importDescription')}
                showChevron={false}
                onPress={() => {
                  // Holds on to the preferences of this moment, and by being non-null they also
                  // make the sheet visible.
                  importing.begin({ opened: preferences, text: formatRules(rules) });
                }}
              />
            </RowGroup>
            {rules.length > 0 ? (
              <RuleList rules={rules} onChange={setRules} />
            ) : (
              <EmptyState
                compact
                title={t('highlights.firstTitle')}
                description={t('highlights.firstDescription')}
                actionLabel={t('highlights.addRule')}
                onAction={addRule}
              />
            )}
            <section>
              <SectionHeader title={t('highlights.preview')} />
              <PreviewLines rules={compiled} />
            </section>
            <ImportSheet
              form={importing}
              onImport={(imported) => {
                // The parsed entries are of unknown shape, so they are normalized before they
                // count as rules. Only the list is taken from the result; the main switch keeps
                // its present value. An error thrown here is caught by the sheet, which shows it
                // and stays open.
                const { rules: changed } = normalizeTerminalKeywordHighlightSettings({ rules: imported });
                // The imported list replaces the present one. The second argument is the state the
                // user saw when the sheet opened, so that the change is measured against that and
                // not against what has arrived since.
                update(
                  { keywordHighlight: { enabled, rules: changed } },
                  importing.draft.opened ?? preferences,
                );
                // Comes last because it sets opened to null, which the update above still needs.
                // The sheet closes without waiting for the update to finish.
                closeImport();
              }}
              onClose={closeImport}
            />
          </>
        )}
      </LibraryContent>
    </SettingsPage>
  );
}
