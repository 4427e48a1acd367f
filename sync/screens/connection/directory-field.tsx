import { InlineField, type InlineFieldProps } from '#ui/controls/inline-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

export function DirectoryField(props: Pick<InlineFieldProps, 'placeholder' | 'value' | 'onChangeText'>) {
  const { t } = useTranslation('sync');
  return (
    <InlineField
      label={t('settings.fields.syncDirectory')}
      hint={t('settings.fields.directoryHint')}
      {...props}
    />
  );
}
