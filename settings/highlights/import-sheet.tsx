import { translateError } from '#core/errors/translate-error.ts';
import type { TerminalPreferences } from '#session/terminal-preferences/terminal-preferences.ts';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { FormField } from '#ui/form/form-field.tsx';
import type { Form } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { parseRules } from './rules-json.ts';

export interface ImportDraft {
  /** As the sheet was opened with: what sync has brought since stays. Null: it is closed. */
  opened: TerminalPreferences | null;
  text: string;
}

interface ImportSheetProps {
  /** The text begins with the rules that there are, ready to be changed or replaced. */
  form: Form<ImportDraft>;
  onImport: (rules: unknown[]) => void;
  onClose: () => void;
}

export function ImportSheet({ form, onImport, onClose }: ImportSheetProps) {
  const { t } = useTranslation('settings');
  const { text } = form.draft;
  const apply = () => {
    try {
      onImport(parseRules(text));
    } catch (reason) {
      form.setMessage(translateError(reason));
    }
  };
  return (
    <FormSheet
      visible={form.draft.opened !== null}
      title={t('highlights.importTitle')}
      form={form}
      saveLabel={t('highlights.applyImport')}
      saveActionVariant="done"
      canSave
      onSave={apply}
      onClose={onClose}
    >
      <FormField
        label="JSON"
        hint={t('highlights.importHint')}
        value={text}
        onChangeText={(changed) => form.change({ text: changed })}
        codeHeight="max(220px, 45dvh)"
      />
    </FormSheet>
  );
}
