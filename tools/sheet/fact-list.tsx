import { SectionHeader } from '#ui/controls/section-header.tsx';
import styles from './fact-list.module.css';
import { shortened } from './shortened.ts';

/** A fact that the server doesn't tell is a dash. Some lead on to what they name. */
export type Fact = readonly [
  label: string,
  value: string | number | undefined,
  onOpen?: (() => void) | undefined,
];

/** In characters. */
const longestValue = 10_000;

interface FactListProps {
  title?: string;
  facts: readonly Fact[];
}

/** What is known about one thing of the server. The values can be copied. */
export const FactList = ({ title, facts }: FactListProps) => (
  <section>
    {title && <SectionHeader title={title} />}
    <dl className={styles.facts}>
      {facts.map(([label, value, onOpen]) => (
        <div key={label} className={styles.fact}>
          <dt>{label}</dt>
          <dd>
            {onOpen ? (
              <button type="button" className={styles.link} onClick={onOpen}>
                {shortened(String(value), longestValue)}
              </button>
            ) : value === undefined || value === '' ? (
              '—'
            ) : (
              shortened(String(value), longestValue)
            )}
          </dd>
        </div>
      ))}
    </dl>
  </section>
);
