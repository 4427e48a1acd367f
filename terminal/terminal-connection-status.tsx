import type { ManagedSSHSession } from '../session/managed-session.ts';
import { classNames } from '../ui/controls/class-names.ts';
import { useTranslation } from '../ui/language/use-translation.ts';
import styles from './terminal-connection-status.module.css';

/** A coloured point, and how long the server takes to answer. */
export function TerminalConnectionStatus({ session }: { session: ManagedSSHSession }) {
  const label = useStatusLabel(session);
  const { latency, status } = session;
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={classNames(styles.status, styles[status], latency && styles[latency.level])}
    >
      {latency?.latencyMs !== undefined && `${latency.latencyMs}ms`}
    </span>
  );
}

function useStatusLabel({
  status,
  latency,
  pendingHostKey,
  pendingAuthentication,
}: ManagedSSHSession): string {
  const { t } = useTranslation('sessions');
  const { t: terminal } = useTranslation('terminal');
  if (latency?.error) return terminal('latency.error', { message: latency.error });
  if (latency) return terminal(`latency.${latency.level}`, { latency: latency.latencyMs ?? 0 });
  if (pendingHostKey) return t('status.confirmHostKey');
  if (pendingAuthentication) return t('status.waitingForAuthentication');
  return status === 'disconnected' ? terminal('connection.disconnected') : t(`status.${status}`);
}
