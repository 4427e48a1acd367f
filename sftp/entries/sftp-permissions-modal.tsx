import { Check, File, Folder } from 'lucide-react';
import { useId, useState } from 'react';
import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { Input } from '#ui/controls/form-input.tsx';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import type { SheetPresence } from '#ui/controls/kept.tsx';
import { Name } from '#ui/controls/name.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useSaving } from '#ui/form/use-saving.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { hasBit, isOctalMode, octalMode, toggleBit } from './permission-mode.ts';
import { shownName } from './remote-names.ts';
import styles from './sftp-permissions-modal.module.css';

interface SFTPPermissionsModalProps extends SheetPresence {
  entry: SFTPEntry;
  onClose: () => void;
  /** Rejects with why the server refuses: the sheet then stays. */
  onSubmit: (entry: SFTPEntry, mode: string) => Promise<void>;
}

const places = ['owner', 'group', 'other'] as const;
const bits = [
  { key: 'read', bit: 4 },
  { key: 'write', bit: 2 },
  { key: 'execute', bit: 1 },
] as const;

/** Who may do what with a file: as a table to tick, and as the digits of `chmod`. */
export function SFTPPermissionsModal({ entry, onClose, onSubmit, ...presence }: SFTPPermissionsModalProps) {
  const { t } = useTranslation('sftp');
  const id = useId();
  const [mode, setMode] = useState(octalMode(entry.mode));
  const { saving, message, save } = useSaving();
  const isValid = isOctalMode(mode);
  const EntryIcon = entry.isDir ? Folder : File;

  async function submit(): Promise<void> {
    if (!isValid) return;
    await save(async () => {
      await onSubmit(entry, mode);
      onClose();
    });
  }

  return (
    <FormSheet
      {...presence}
      title={t('permissions.title')}
      message={message}
      saving={saving}
      canSave={isValid}
      onSave={submit}
      onClose={onClose}
    >
      <div className={styles.entry}>
        <EntryIcon size={26} className={styles.icon} />
        <div className={styles.texts}>
          <Text lines={2} className={styles.name}>
            {shownName(entry.name)}
          </Text>
          <Name name={shownName(entry.path)} className={styles.path} />
        </div>
      </div>
      <RowGroup>
        {places.map((place, index) => (
          <fieldset key={place} className={styles.row} disabled={!isValid || saving}>
            <Text className={styles.place}>{t(`permissions.${place}`)}</Text>
            {bits.map(({ key, bit }) => (
              <label key={key} className={styles.bit}>
                <input
                  type="checkbox"
                  className={styles.box}
                  aria-label={`${t(`permissions.${place}`)} ${t(`permissions.${key}`)}`}
                  checked={hasBit(mode, index, bit)}
                  onChange={() => setMode(toggleBit(mode, index, bit))}
                />
                <Check size={15} strokeWidth={2.75} className={styles.tick} />
                {t(`permissions.${key}`)}
              </label>
            ))}
          </fieldset>
        ))}
      </RowGroup>
      <div>
        <RowGroup>
          <label htmlFor={id} className={styles.octal}>
            <Text className={styles.place}>{t('permissions.octal')}</Text>
            <Input
              id={id}
              className={styles.digits}
              inputMode="numeric"
              maxLength={4}
              placeholder="755"
              readOnly={saving}
              aria-invalid={!isValid || undefined}
              value={mode}
              onChange={(event) => setMode(event.target.value)}
              onFocus={(event) => event.target.select()}
            />
          </label>
        </RowGroup>
        <Text className={styles.invalid} role="status">
          {!isValid && t('permissions.invalid')}
        </Text>
      </div>
    </FormSheet>
  );
}
