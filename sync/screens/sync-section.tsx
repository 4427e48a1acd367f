import type { ReactNode } from 'react';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import styles from './sync-section.module.css';

export const SyncSection = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className={styles.section}>
    <SectionHeader title={title} />
    {children}
  </section>
);
