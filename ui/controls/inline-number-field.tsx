import { useState } from 'react';
import { InlineField, type InlineFieldProps } from './inline-field.tsx';
import { isInRange, type NumberRange, parseNumberDraft, settleNumberDraft } from './number-draft.ts';

type FieldProps = Omit<
  InlineFieldProps,
  'value' | 'onChangeText' | 'onFocus' | 'onBlur' | 'inputMode' | 'selectsOnFocus'
>;

export interface InlineNumberFieldProps extends FieldProps, NumberRange {
  value: number;
  /** Called while typing, whenever the text is a number in the range. */
  onValueChange: (value: number) => void;
}

export function InlineNumberField({
  value,
  onValueChange,
  min,
  max,
  integer,
  ...field
}: InlineNumberFieldProps) {
  const range = { min, max, integer };
  // Null while nobody types: then the field shows the value itself.
  const [draft, setDraft] = useState<string | null>(null);

  return (
    <InlineField
      {...field}
      value={draft ?? String(value)}
      inputMode={integer ? 'numeric' : 'decimal'}
      selectsOnFocus
      onFocus={() => setDraft(String(value))}
      onChangeText={(text) => {
        const next = text.replace(',', '.');
        setDraft(next);
        const number = parseNumberDraft(next, range);
        if (number !== null && isInRange(number, range)) onValueChange(number);
      }}
      onBlur={() => {
        const settled = settleNumberDraft(draft ?? '', value, range);
        setDraft(null);
        if (settled !== value) onValueChange(settled);
      }}
    />
  );
}
