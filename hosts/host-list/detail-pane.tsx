import type { ReactNode } from 'react';
import { HostLogo } from '#hosts/logos/host-logo.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './detail-pane.module.css';

interface DetailPaneProps {
  name: string;
  logo: string | undefined;
  connection: string;
  /** Between the two. */
  status?: ReactNode;
  children: ReactNode;
}

/** What a list of hosts or sessions shows of the chosen one, beside it. */
export const DetailPane = ({ name, logo, connection, status, children }: DetailPaneProps) => (
  <PageScroll contentWidth="reading" contentContainerStyle={{ paddingTop: 28 }}>
    <header className={styles.head}>
      <HostLogo name={name} logo={logo} size={64} />
      <div className={styles.texts}>
        <Text as="h2" lines={2} className={styles.name}>
          {name}
        </Text>
        {status}
        <Text variant="code" lines={2} className={styles.connection}>
          {connection}
        </Text>
      </div>
    </header>
    {children}
  </PageScroll>
);

export const DetailActions = ({ children }: { children: ReactNode }) => (
  <div className={styles.actions}>{children}</div>
);

export const DetailFacts = ({ children }: { children: ReactNode }) => (
  <dl className={styles.facts}>{children}</dl>
);

interface DetailFactProps {
  label: string;
  isLive?: boolean;
  children: ReactNode;
}

export const DetailFact = ({ label, isLive = false, children }: DetailFactProps) => (
  <div className={styles.fact}>
    <dt>{label}</dt>
    <dd className={isLive ? styles.live : undefined}>{children}</dd>
  </div>
);
