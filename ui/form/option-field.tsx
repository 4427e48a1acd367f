import { useState } from 'react';
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { FormRows } from './host-form-card.tsx';
import { HostFormPickerOptionRow } from './host-form-picker-option-row.tsx';

export interface FieldOption {
  value: string;
  label: string;
}

interface OptionFieldProps {
  label: string;
  options: readonly FieldOption[];
  /** A value that is not among the options shows as not chosen, and stays until the user chooses. */
  value: string;
  onChange: (value: string) => void;
}

/** A row of a form for one of a few fixed values, which a sheet lists. */
export function OptionField({ label, options, value, onChange }: OptionFieldProps) {
  const { t } = useTranslation('hosts');
  const [isOpen, setIsOpen] = useState(false);
  const [choice, setChoice] = useFreshState(isOpen, value);
  const close = () => setIsOpen(false);
  return (
    <>
      <SelectionFieldRow
        label={label}
        value={options.find((option) => option.value === value)?.label ?? t('form.noSelection')}
        onPress={() => setIsOpen(true)}
      />
      <DoneSheet
        visible={isOpen}
        title={label}
        onSave={() => {
          onChange(choice);
          close();
        }}
        onClose={close}
      >
        <FormRows>
          {options.map((option) => (
            <HostFormPickerOptionRow
              key={option.value}
              label={option.label}
              selected={option.value === choice}
              onPress={() => setChoice(option.value)}
            />
          ))}
        </FormRows>
      </DoneSheet>
    </>
  );
}
