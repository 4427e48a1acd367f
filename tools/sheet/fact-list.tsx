import { SectionHeader } from '#ui/controls/section-header.tsx';
import styles from './fact-list.module.css';

/** A fact that the server doesn't tell is a dash. */
export type Fact = readonly [label: string, value: string | number | undefined];

interface FactListProps {
  title?: string;
  facts: readonly Fact[];
}

/** What is known about one thing of the server. The values can be copied. */
export const FactList = ({ title, facts }: FactListProps) => (
  <section>
    {title && <SectionHeader title={title} />}
    <dl className={styles.facts}>
      {facts.map(([label, value]) => (
        <div key={label} className={styles.fact}>
          <dt>{label}</dt>
          <dd>{value === undefined || value === '' ? '—' : value}</dd>
        </div>
      ))}
    </dl>
  </section>
);
