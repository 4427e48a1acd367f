import type { HTTPHeader } from '#contract/ssh/connection.ts';
import { Button } from '#ui/controls/button.tsx';
import { GroupedSection } from '#ui/controls/card.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './custom-headers-field.module.css';

interface CustomHeadersFieldProps {
  headers: HTTPHeader[];
  disabled: boolean;
  onChange: (headers: HTTPHeader[]) => void;
}

export function CustomHeadersField({ headers, disabled, onChange }: CustomHeadersFieldProps) {
  const { t } = useTranslation('sync');
  const change = (place: number, part: Partial<HTTPHeader>) =>
    onChange(headers.map((header, index) => (index === place ? { ...header, ...part } : header)));
  return (
    <GroupedSection>
      <div className={styles.head}>
        <Text className={styles.title}>{t('zorvane.access.customHeaders')}</Text>
        <Button
          variant="secondary"
          size="sm"
          label={t('zorvane.access.addHeader')}
          disabled={disabled}
          onClick={() => onChange([...headers, { name: '', value: '' }])}
        />
      </div>
      {headers.map((header, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a header is nothing but its place.
        <div key={index} className={styles.header}>
          <InlineField
            label={t('zorvane.access.headerName')}
            value={header.name}
            onChangeText={(name) => change(index, { name })}
            placeholder="X-Custom-Header"
            editable={!disabled}
          />
          <InlineField
            label={t('zorvane.access.headerValue')}
            secureTextEntry
            value={header.value}
            onChangeText={(value) => change(index, { value })}
            editable={!disabled}
          />
          <Button
            variant="ghost"
            size="sm"
            className={styles.remove}
            label={t('zorvane.access.removeHeader')}
            disabled={disabled}
            onClick={() => onChange(headers.filter((_, other) => other !== index))}
          />
        </div>
      ))}
      <Text className={styles.hint}>{t('zorvane.access.requestHint')}</Text>
    </GroupedSection>
  );
}
