import { useState } from 'react';
import { AppError } from '#core/errors/app-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { platform } from '#platform/platform.ts';
import { Button } from '#ui/controls/button.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './client-certificate-field.module.css';
import type { ZorvaneAccessSettingsProps } from './zorvane-access-settings.tsx';

const largestCertificate = 1024 * 1024;

export function ClientCertificateField({
  value: { mtlsP12Data, mtlsP12Name },
  disabled,
  onChange,
  onReadingChange,
}: ZorvaneAccessSettingsProps) {
  const { t } = useTranslation('sync');
  const [isReading, setIsReading] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const setReading = (reading: boolean) => {
    setIsReading(reading);
    onReadingChange(reading);
  };

  const select = async () => {
    setError(null);
    setReading(true);
    try {
      const certificate = await pickCertificate();
      if (certificate) onChange(certificate);
    } catch (reason) {
      setError(translateError(reason));
    } finally {
      setReading(false);
    }
  };
  return (
    <div className={styles.field}>
      {mtlsP12Name && <Text className={styles.name}>{mtlsP12Name}</Text>}
      <div className={styles.actions}>
        <Button
          variant="secondary"
          size="sm"
          label={t(mtlsP12Data ? 'zorvane.access.replaceCertificate' : 'zorvane.access.selectCertificate')}
          loading={isReading}
          disabled={disabled}
          onClick={select}
        />
        {mtlsP12Data && (
          <Button
            variant="ghost"
            size="sm"
            label={t('zorvane.access.clearCertificate')}
            disabled={disabled || isReading}
            onClick={() => {
              setError(null);
              onChange({ mtlsP12Data: '', mtlsP12Name: '', mtlsP12Password: '' });
            }}
          />
        )}
      </div>
      {error && (
        <Text role="alert" className={styles.error}>
          {error}
        </Text>
      )}
    </div>
  );
}

/** Null: the user cancelled. The picker's copy never stays behind. */
async function pickCertificate() {
  const { pickers, files } = platform();
  const [file] = (await pickers.pickDocuments({ types: ['*/*'], multiple: false })) ?? [];
  if (!file) return null;
  try {
    if (!/\.(p12|pfx)$/i.test(file.name) || file.size === 0 || file.size > largestCertificate)
      throw new AppError('sync:zorvane.access.invalidCertificate');
    return { mtlsP12Data: toBase64(await files.readBytes(file.uri)), mtlsP12Name: file.name };
  } finally {
    await files.delete(file.uri);
  }
}

const toBase64 = (bytes: Uint8Array): string =>
  btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
