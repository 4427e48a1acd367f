import { type ReactNode, useState } from 'react';

/** What a sheet is told of its coming and going. */
export interface SheetPresence {
  visible: boolean;
  /** Called when the sheet has slid away. */
  onClosed: () => void;
}

interface KeptProps<Value> {
  /** What the sheet shows. Null: it is closed. */
  value: Value | null;
  /** The sheet. */
  children: (value: Value, presence: SheetPresence) => ReactNode;
}

/** A sheet keeps what it shows while it slides away, and then forgets it: opened again, it begins anew. */
export function Kept<Value>({ value, children }: KeptProps<Value>) {
  const [kept, setKept] = useState(value);
  if (value !== null && value !== kept) setKept(value);
  const shown = value ?? kept;
  return shown !== null && children(shown, { visible: value !== null, onClosed: () => setKept(null) });
}
