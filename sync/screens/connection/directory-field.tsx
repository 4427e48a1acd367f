import { InlineField } from '#ui/controls/inline-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

interface DirectoryFieldProps {
  placeholder: string;
  value: string;
  onChange: (directory: string) => void;
}

export function DirectoryField({ placeholder, value, onChange }: DirectoryFieldProps) {
  const { t } = useTranslation('sync');
  return (
    <InlineField
      label={t('settings.fields.syncDirectory')}
      hint={t('settings.fields.directoryHint')}
      placeholder={placeholder}
      value={value}
      onChangeText={onChange}
    />
  );
}
