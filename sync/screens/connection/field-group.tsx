import type { ReactNode } from 'react';
import { GroupedSection } from '#ui/controls/card.tsx';
import styles from './field-group.module.css';

/** Rows without icons, a line between two; also of rows that come out of several components. */
export const FieldGroup = ({ children }: { children: ReactNode }) => (
  <GroupedSection className={styles.group}>{children}</GroupedSection>
);
