import { Server } from 'lucide-react';
import { Text } from '#ui/controls/text.tsx';
import styles from './asking-server.module.css';

interface AskingServerProps {
  /** As far as it is known. */
  username?: string | undefined;
  host: string;
  port: number;
}

/** Whom the answer goes to, by the user's own settings. It stands above everything that a server can write. */
export const AskingServer = ({ username, host, port }: AskingServerProps) => (
  <div className={styles.server}>
    <Server size={18} />
    <Text variant="code">{`${username ? `${username}@` : ''}${host}:${port}`}</Text>
  </div>
);
