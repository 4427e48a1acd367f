import { Server } from 'lucide-react';
import { Text } from '#ui/controls/text.tsx';
import styles from './question-header.module.css';

interface QuestionHeaderProps {
  title: string;
  /** As far as it is known. */
  username?: string | undefined;
  host: string;
  port: number;
}

/** Whom the answer goes to, by the user's own settings. It never scrolls away from what the server says. */
export const QuestionHeader = ({ title, username, host, port }: QuestionHeaderProps) => (
  <header className={styles.header}>
    <Text as="h2" className={styles.title}>
      {title}
    </Text>
    <div className={styles.server}>
      <Server size={18} />
      <Text variant="code">{`${username ? `${username}@` : ''}${host}:${port}`}</Text>
    </div>
  </header>
);
