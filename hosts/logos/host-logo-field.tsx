import { useState } from 'react';
import { useTranslation } from '#ui/language/use-translation.ts';
import { EmptyHostLogo } from './empty-host-logo.tsx';
import { HostLogo } from './host-logo.tsx';
import styles from './host-logo-field.module.css';
import { HostLogoPickerSheet } from './host-logo-picker-sheet.tsx';

interface HostLogoFieldProps {
  hostName: string;
  /** Empty: the first letter of the name. */
  value: string;
  onChange: (logo: string) => void;
}

/** The host's picture, which a press changes. */
export function HostLogoField({ hostName, value, onChange }: HostLogoFieldProps) {
  const { t } = useTranslation('hosts');
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        className={styles.field}
        aria-label={t('form.logoPicker.change')}
        aria-haspopup="dialog"
        onClick={() => setIsOpen(true)}
      >
        {value || hostName.trim() ? <HostLogo name={hostName} logo={value} /> : <EmptyHostLogo />}
      </button>
      <HostLogoPickerSheet
        visible={isOpen}
        hostName={hostName}
        value={value}
        onSelect={(logo) => {
          onChange(logo);
          setIsOpen(false);
        }}
        onClose={() => setIsOpen(false)}
      />
    </>
  );
}
