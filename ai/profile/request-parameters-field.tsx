/*
 * Shows a row with the number of extra request parameters and opens a sheet to edit them as JSON
 * text. The draft text is parsed on each render, and the result decides whether it can be saved
 * and which hint appears. The parent gets the parsed object, and only on saving.
 */
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { CodeArea } from '#ui/library/code-area.tsx';
import { parseCustomRequestBody } from './profile-draft.ts';
import styles from './request-parameters-field.module.css';

interface RequestParametersFieldProps {
  value: Record<string, unknown>;
  onChange: (value: Record<string, unknown>) => void;
}

/** What every request carries besides the usual, as JSON. */
export function RequestParametersField({ value, onChange }: RequestParametersFieldProps) {
  const { t } = useTranslation('ai');
  // Null means that the sheet is closed; an empty string is an open sheet with nothing in it.
  const form = useForm<{ text: string | null }>({ text: null }, { part: 'request-parameters' });
  const { text } = form.draft;
  const close = () => form.begin({ text: null });
  const body = parseCustomRequestBody(text ?? '');
  // Counts the saved parameters, so the row doesn't follow the draft.
  const count = Object.keys(value).length;
  const title = t('profile.requestParameters');
  return (
    <>
      <SelectionFieldRow
        label={title}
        value={
          count > 0 ? t('profile.requestParameterCount', { count }) : t('profile.requestParametersEmpty')
        }
        onPress={() => form.begin({ text: JSON.stringify(value, null, 2) })}
      />
      <DoneSheet
        visible={text !== null}
        title={title}
        form={form}
        canSave={body !== null}
        onSave={() => {
          // An empty object is truthy, so blank text passes and removes the parameters; only null
          // is held back.
          if (body) onChange(body);
          close();
        }}
        onClose={close}
      >
        <CodeArea
          className={styles.body}
          aria-label={title}
          placeholder={'{\n  "reasoning_effort": "high"\n}'}
          value={text ?? ''}
          onChange={(event) => form.change({ text: event.target.value })}
        />
        <Text className={body ? styles.hint : styles.invalid} role="status">
          {t(body ? 'profile.requestParametersHint' : 'profile.requestParametersInvalid')}
        </Text>
      </DoneSheet>
    </>
  );
}
