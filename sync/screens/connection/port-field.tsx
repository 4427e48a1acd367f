import { InlineNumberField } from '#ui/controls/inline-number-field.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

export function PortField({ value, onChange }: { value: number; onChange: (port: number) => void }) {
  const { t } = useTranslation('sync');
  return (
    <InlineNumberField
      label={t('settings.fields.port')}
      value={value}
      onValueChange={onChange}
      min={1}
      max={65535}
      integer
    />
  );
}
