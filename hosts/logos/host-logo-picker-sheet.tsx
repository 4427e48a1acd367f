import { Check } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { Text } from '#ui/controls/text.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { FieldLabel } from '#ui/form/field-label.tsx';
import { NoteBox } from '#ui/form/note-box.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { PickerSheet } from '#ui/library/picker-sheet.tsx';
import { EmptyHostLogo } from './empty-host-logo.tsx';
import { HostLogo } from './host-logo.tsx';
import { resolveBuiltinHostLogoKey } from './host-logo-catalog.ts';
import styles from './host-logo-picker-sheet.module.css';
import { findLogoSections, type LogoOption } from './logo-sections.ts';
import { listSyncedHostLogoNames, subscribeAssetLogoChanges } from './synced-host-logos.ts';

interface HostLogoPickerSheetProps {
  visible: boolean;
  hostName: string;
  value: string;
  /** The owner closes the sheet. */
  onSelect: (logo: string) => void;
  onClose: () => void;
}

export function HostLogoPickerSheet({
  visible,
  hostName,
  value,
  onSelect,
  onClose,
}: HostLogoPickerSheetProps) {
  const { t } = useTranslation('hosts');
  const [query, setQuery] = useFreshState(visible, '');
  // As one text, since a new list each time would never be the same as the last.
  const customNames = useSyncExternalStore(subscribeAssetLogoChanges, () =>
    listSyncedHostLogoNames().join('\n'),
  );
  const names = customNames ? customNames.split('\n') : [];
  const sections = findLogoSections(names, t('form.logoPicker.nameInitial'), query);
  const selected = resolveBuiltinHostLogoKey(value) ?? value;

  return (
    <PickerSheet
      visible={visible}
      title={t('form.logoPicker.title')}
      search={{ text: query, placeholder: t('form.logoPicker.searchPlaceholder'), onChange: setQuery }}
      onClose={onClose}
    >
      {sections.length === 0 && <NoteBox>{t('form.logoPicker.noResults')}</NoteBox>}
      {sections.map(({ title, options }) => (
        <section key={title} className={styles.section}>
          <FieldLabel text={t(title)} />
          <div className={styles.tiles}>{options.map(tile)}</div>
        </section>
      ))}
    </PickerSheet>
  );

  function tile({ value: logo, label }: LogoOption) {
    const name = label ?? t('form.logoPicker.nameInitial');
    const isSelected = logo === selected;
    return (
      <button
        key={logo}
        type="button"
        className={styles.tile}
        aria-label={t('form.selectLogo', { name })}
        aria-pressed={isSelected}
        onClick={() => onSelect(logo)}
      >
        <span className={styles.logo}>
          {logo || hostName.trim() ? <HostLogo name={label ?? hostName} logo={logo} /> : <EmptyHostLogo />}
          {isSelected && (
            <span className={styles.mark}>
              <Check size={11} strokeWidth={3.5} />
            </span>
          )}
        </span>
        <Text lines={2} className={styles.label}>
          {name}
        </Text>
      </button>
    );
  }
}
