import { TextArea } from '#ui/controls/form-input.tsx';
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-settings.module.css';
import { AI_CUSTOM_SYSTEM_PROMPT_MAX } from './ai-settings.ts';

interface SystemPromptSettingProps {
  value: string;
  onChange: (value: string) => void;
}

/** What the assistant always has to know. */
export function SystemPromptSetting({ value, onChange }: SystemPromptSettingProps) {
  const { t } = useTranslation('ai');
  const form = useForm<{ text: string | null }>({ text: null }, { part: 'system-prompt' });
  const { text } = form.draft;
  const close = () => form.begin({ text: null });
  const title = t('settings.systemPrompt');
  return (
    <>
      <SelectionFieldRow
        label={title}
        value={value.trim() ? t('settings.characters', { count: value.length }) : t('settings.notSet')}
        onPress={() => form.begin({ text: value })}
      />
      <DoneSheet
        visible={text !== null}
        title={title}
        form={form}
        onSave={() => {
          onChange(text ?? '');
          close();
        }}
        onClose={close}
      >
        <TextArea
          autoFocus
          className={styles.prompt}
          aria-label={title}
          placeholder={t('settings.systemPromptPlaceholder')}
          maxLength={AI_CUSTOM_SYSTEM_PROMPT_MAX}
          value={text ?? ''}
          onChange={(event) => form.change({ text: event.target.value })}
        />
        <Text className={styles.counter}>
          {text?.length ?? 0} / {AI_CUSTOM_SYSTEM_PROMPT_MAX}
        </Text>
      </DoneSheet>
    </>
  );
}
