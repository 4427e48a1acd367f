import { type ReactNode, useId } from 'react';
import { FieldLabel } from './field-label.tsx';
import styles from './labelled-column.module.css';

interface HostFormOptionGroupProps {
  label: string;
  required?: boolean;
  children: ReactNode;
}

/** A label above whatever the user chooses from. */
export function HostFormOptionGroup({ label, required = false, children }: HostFormOptionGroupProps) {
  const id = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset lays its legend out by rules of its own.
    <div role="group" aria-labelledby={id} className={styles.column}>
      <FieldLabel id={id} text={label} required={required} />
      {children}
    </div>
  );
}
