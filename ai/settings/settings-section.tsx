import type { ReactNode } from 'react';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import styles from './ai-settings.module.css';

interface SettingsSectionProps {
  title: string;
  detail?: string;
  /** At the end of the title's line. */
  action?: ReactNode;
  children: ReactNode;
}

/** A titled part of a page of settings. */
export const SettingsSection = ({ title, detail, action, children }: SettingsSectionProps) => (
  <section className={styles.section}>
    <div className={styles.heading}>
      <SectionHeader title={title} detail={detail} />
      {action}
    </div>
    {children}
  </section>
);
