import { useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import type { TerminalKeywordHighlightRule } from '#session/keyword-highlight/keyword-highlight-settings.ts';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { FormField } from '#ui/form/form-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { formatRules, parseRules } from './rules-json.ts';

interface ImportSheetProps {
  visible: boolean;
  /** The text begins with them, ready to be changed or replaced. */
  rules: readonly TerminalKeywordHighlightRule[];
  onImport: (rules: unknown[]) => void;
  onClose: () => void;
}

export function ImportSheet({ visible, rules, onImport, onClose }: ImportSheetProps) {
  const { t } = useTranslation('settings');
  const [text, setText] = useState('');
  const [error, setError] = useState<string | null>(null);
  const [wasVisible, setWasVisible] = useState(false);
  if (visible !== wasVisible) {
    setWasVisible(visible);
    if (visible) {
      setText(formatRules(rules));
      setError(null);
    }
  }
  const apply = () => {
    try {
      onImport(parseRules(text));
    } catch (reason) {
      setError(translateError(reason));
    }
  };
  return (
    <FormSheet
      visible={visible}
      title={t('highlights.importTitle')}
      message={error}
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
        onChangeText={(changed) => {
          setText(changed);
          setError(null);
        }}
        codeHeight="max(220px, 45dvh)"
      />
    </FormSheet>
  );
}
