/*
 * Edits one highlight rule, or creates one when the route carries no usable index. An existing
 * rule is read by its place in the list, and RuleForm then works on a draft of it. Saving doesn't
 * rely on that place: storeRule looks the rule up by its content and writes the whole list back.
 * The settings that the new list was built from go along with the save as its base.
 */
import { useId } from 'react';
import { isSame } from '#core/local-data/merge-edit.ts';
import { getTerminalKeywordHighlightRegexError } from '#session/keyword-highlight/keyword-highlight-matches.ts';
import {
  createTerminalKeywordHighlightRule,
  getTerminalKeywordHighlightColorError,
  type TerminalKeywordHighlightRule,
  type TerminalKeywordHighlightSettings,
} from '#session/keyword-highlight/keyword-highlight-settings.ts';
import {
  getTerminalPreferences,
  saveTerminalPreferences,
} from '#session/terminal-preferences/terminal-preferences-store.host.ts';
import { TextArea } from '#ui/controls/form-input.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { FieldLabel } from '#ui/form/field-label.tsx';
import { FormField } from '#ui/form/form-field.tsx';
import { type AsOpened, useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import styles from './keyword-highlight-rule-screen.module.css';

export function KeywordHighlightRuleScreen() {
  const { t } = useTranslation('settings');
  const { ruleIndex = '' } = useParameters<'/keyword-highlight-rule'>();
  // The index comes as text and counts from zero: "2" opens the third rule. A missing parameter
  // has become '', which parses to NaN and so means a new rule.
  const index = Number.parseInt(ruleIndex, 10);
  if (Number.isNaN(index)) return <RuleForm opened={null} />;
  return (
    <StoredRecordPage
      title={t('highlights.editRule')}
      loadingLabel={t('highlights.loading')}
      failureTitle={t('alerts.readFailed')}
      missing={{
        title: t('highlights.missingTitle'),
        description: t('highlights.missingDescription'),
        actionLabel: t('highlights.backToRules'),
      }}
      read={async () => {
        const { keywordHighlight } = await getTerminalPreferences();
        const original = keywordHighlight.rules[index];
        // An index past the end, such as 3 in a list of three, yields undefined, which is turned
        // into null for the page to treat as missing. The settings are returned along with the
        // rule because saving needs the list from this same read.
        return original ? { keywordHighlight, original } : null;
      }}
    >
      {(opened) => <RuleForm opened={opened} />}
    </StoredRecordPage>
  );
}

/**
 * Both come from one read, so original is an element of keywordHighlight.rules.
 */
interface OpenedRule {
  keywordHighlight: TerminalKeywordHighlightSettings;
  original: TerminalKeywordHighlightRule;
}

/** Null: a new rule, which comes last. */
function RuleForm({ opened }: { opened: OpenedRule | null }) {
  const { t } = useTranslation('settings');
  const form = useForm(() => opened?.original ?? createTerminalKeywordHighlightRule());
  const { draft: rule, change, field } = form;
  const noteLabel = useId();
  // Both checks run on the draft at each render, so messages and the save button follow the
  // typing. A rule that is switched off has to pass them as well.
  const regexError = getTerminalKeywordHighlightRegexError(rule);
  const isColorWrong = getTerminalKeywordHighlightColorError(rule.color);
  return (
    <FormPage
      title={t(opened ? 'highlights.editRule' : 'highlights.addRuleTitle')}
      form={form}
      canSave={rule.pattern.trim() !== '' && !regexError && !isColorWrong}
      onSave={() => form.save((asOpened) => storeRule(form, opened, asOpened), navigation.back)}
      onBack={navigation.back}
    >
      <RowGroup longLines>
        <SettingsToggleRow
          title={t('highlights.enableRule')}
          value={rule.enabled}
          onValueChange={(enabled) => change({ enabled })}
        />
        <InlineField
          label={t('highlights.textColor')}
          {...field('color')}
          placeholder="#F59E0B"
          autoCapitalize="characters"
          error={isColorWrong ? t('highlights.colorError') : undefined}
        />
      </RowGroup>
      <FormField
        label={t('highlights.regularExpression')}
        required
        {...field('pattern')}
        placeholder={t('highlights.patternPlaceholder')}
        error={regexError ? t('highlights.regexError', { error: regexError }) : undefined}
        codeHeight={150}
      />
      <div className={styles.note}>
        <FieldLabel id={noteLabel} text={t('highlights.note')} />
        <TextArea
          className={styles.lines}
          aria-labelledby={noteLabel}
          value={rule.note}
          onChange={(event) => change({ note: event.target.value })}
          placeholder={t('highlights.notePlaceholder')}
        />
      </div>
    </FormPage>
  );
}

/**
 * Puts the draft in the place of the rule it was opened from, or at the end if there is none.
 */
async function storeRule(
  form: { opened: TerminalKeywordHighlightRule; draft: TerminalKeywordHighlightRule },
  opened: OpenedRule | null,
  asOpened: AsOpened,
): Promise<void> {
  // An edit builds on the settings read when the page was opened; a new rule reads them now, so
  // that it is added to the list as it stands at saving.
  const { keywordHighlight } = opened ?? (await getTerminalPreferences());
  const { rules: before } = keywordHighlight;
  // One that was changed elsewhere, while this page was away, stays beside this one.
  const index = opened ? before.findIndex((rule) => isSame(rule, form.opened)) : -1;
  // The test for a negative index is needed because with(-1, ...) would replace the last rule.
  // With rules A, B, C and index 1 the result is A, draft, C; with -1 it is A, B, C, draft. Both
  // ways make a new array, so the settings passed on as the base below stay unchanged.
  const rules = index < 0 ? [...before, form.draft] : before.with(index, form.draft);
  await saveTerminalPreferences(
    { keywordHighlight: { ...keywordHighlight, rules } },
    asOpened({ keywordHighlight }),
  );
}
