import { Server } from 'lucide-react';
import { i18n } from '#core/localization/i18n.ts';
import { Text } from '#ui/controls/text.tsx';
import styles from './question-header.module.css';

interface QuestionHeaderProps {
  title: string;
  /** As far as it is known. */
  username?: string | undefined;
  host: string;
  port: number;
  /** The name of a server that only leads on to the wanted one. */
  jumpHost?: string | undefined;
}

/** Whom the answer goes to, by the user's own settings. It never scrolls away from what the server says. */
export const QuestionHeader = ({ title, username, host, port, jumpHost }: QuestionHeaderProps) => (
  <>
    <Text as="h2" className={styles.title}>
      {title}
    </Text>
    <div className={styles.band}>
      <div className={styles.server}>
        <Server size={18} />
        <div>
          {jumpHost && <Text as="p">{i18n.t('errors:place.jumpHost', { name: jumpHost })}</Text>}
          <Text variant="code">{`${username ? `${username}@` : ''}${host}:${port}`}</Text>
        </div>
      </div>
    </div>
  </>
);
