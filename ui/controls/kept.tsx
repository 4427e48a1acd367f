import { type ReactNode, useLayoutEffect, useState } from 'react';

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

/** A sheet keeps what it shows while it slides away. Each time it opens it is a new one, which begins anew. */
export function Kept<Value>({ value, children }: KeptProps<Value>) {
  const [last, setLast] = useState({ value, shown: value, openings: 0 });
  if (value !== last.value) {
    const openings = last.value === null ? last.openings + 1 : last.openings;
    setLast({ value, shown: value ?? last.shown, openings });
  }
  const { shown, openings } = last;
  if (shown === null) return null;
  const onClosed = () => setLast((now) => (now.value === null ? { ...now, shown: null } : now));
  return (
    <Opening key={openings} isWanted={value !== null}>
      {(visible) => children(shown, { visible, onClosed })}
    </Opening>
  );
}

interface OpeningProps {
  isWanted: boolean;
  children: (visible: boolean) => ReactNode;
}

/** A layer slides in only when it was closed before. */
function Opening({ isWanted, children }: OpeningProps) {
  const [isThere, setIsThere] = useState(false);
  useLayoutEffect(() => setIsThere(true), []);
  return children(isWanted && isThere);
}
