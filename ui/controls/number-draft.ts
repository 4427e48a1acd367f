export interface NumberRange {
  min?: number | undefined;
  max?: number | undefined;
  /** Whole numbers only. */
  integer?: boolean | undefined;
}

/** Null while the text is no number: empty or half typed. A comma counts as the decimal point, in whole numbers none does. */
export function parseNumberDraft(draft: string, { integer = false }: NumberRange): number | null {
  // Chinese keyboards have wide digits, too.
  const typed = draft.normalize('NFKC').trim();
  const text = integer ? typed.replace(/[.,\s](?=\d{3}(?!\d))/g, '') : typed.replace(',', '.');
  const isNumber = integer ? /^-?\d+$/.test(text) : /^-?\d+(\.\d+)?$/.test(text);
  const value = Number(text);
  return isNumber && Number.isFinite(value) ? value : null;
}

export function isInRange(value: number, { min = -Infinity, max = Infinity }: NumberRange): boolean {
  return value >= min && value <= max;
}

/** What a field that is left with this draft holds. */
export function settleNumberDraft(draft: string, current: number, range: NumberRange): number {
  const { min = -Infinity, max = Infinity, integer = false } = range;
  const value = parseNumberDraft(draft, range) ?? current;
  const clamped = Math.min(max, Math.max(min, value));
  return integer ? Math.round(clamped) : clamped;
}

/** A port as far as it is typed; 0 for none. */
export const typedPort = (text: string): number =>
  Number(text.normalize('NFKC').replace(/\D/g, '').slice(0, 5));
