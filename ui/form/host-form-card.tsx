import type { ReactNode } from 'react';
import { GroupedSection } from '#ui/controls/card.tsx';
import { withLines } from '#ui/controls/with-lines.tsx';
import styles from './host-form-card.module.css';

/** Rows of a form that belong together. */
export function HostFormCard({ children }: { children: ReactNode }) {
  return <GroupedSection className={styles.card}>{children}</GroupedSection>;
}

/** Between two rows of a card. */
export const HostFormCardDivider = () => <div className={styles.divider} />;

/** A card that draws the lines itself. */
export const FormRows = ({ children }: { children: ReactNode }) => (
  <HostFormCard>{withLines(children, <HostFormCardDivider />)}</HostFormCard>
);
