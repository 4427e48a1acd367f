/*
 * Shows one setting as a row and opens a sheet with its options when the row is pressed. The value
 * belongs to the caller: a press hands the new one to onChange, and the row changes once the
 * caller renders it with that value. Only whether the sheet is open is kept here.
 */
import { type ReactNode, useState } from 'react';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { FormRows } from '#ui/form/host-form-card.tsx';
import { HostFormPickerOptionRow } from '#ui/form/host-form-picker-option-row.tsx';
import styles from './ai-settings.module.css';

interface Option<Value extends string> {
  value: Value;
  label: string;
  /**
   * Shown beside the option in the sheet, and below the row while the option is the chosen one.
   */
  detail?: string;
  /** It asks for attention. */
  isWarning?: boolean;
}

interface ChoiceSettingProps<Value extends string> {
  label: string;
  value: Value;
  options: readonly Option<Value>[];
  /** Above the options. */
  note?: ReactNode;
  /**
   * Also called when the option that is already chosen is pressed again.
   */
  onChange: (value: Value) => void;
}

/** A row with the current choice, and what it means below. A sheet offers the others and closes with the new one. */
export function ChoiceSetting<Value extends string>({
  label,
  value,
  options,
  note,
  onChange,
}: ChoiceSettingProps<Value>) {
  const [isOpen, setIsOpen] = useState(false);
  // A value that none of the options has leaves this undefined. The row then shows the value
  // itself, without a hint or a warning colour.
  const chosen = options.find((option) => option.value === value);
  const close = () => setIsOpen(false);
  return (
    <>
      <SelectionFieldRow
        label={label}
        value={chosen?.label ?? value}
        valueTextProps={{ className: chosen?.isWarning ? styles.warning : undefined }}
        onPress={() => setIsOpen(true)}
      />
      {chosen?.detail && <Text className={styles.hint}>{chosen.detail}</Text>}
      <FormSheet visible={isOpen} title={label} showSaveAction={false} onClose={close}>
        {note && <Text className={styles.note}>{note}</Text>}
        <FormRows>
          {options.map((option) => (
            <HostFormPickerOptionRow
              key={option.value}
              label={option.label}
              {...(option.isWarning && { labelStyle: { color: 'var(--warning-text)' } })}
              detail={option.detail}
              selected={option.value === value}
              onPress={() => {
                onChange(option.value);
                close();
              }}
            />
          ))}
        </FormRows>
      </FormSheet>
    </>
  );
}
