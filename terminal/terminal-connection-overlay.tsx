import { RefreshCw, SquareTerminal, TriangleAlert, WifiOff, X } from 'lucide-react';
import { sshSessionManager } from '../session/session-manager.ts';
import { Button } from '../ui/controls/button.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { Spinner } from '../ui/controls/spinner.tsx';
import { Text } from '../ui/controls/text.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';
import styles from './terminal-connection-overlay.module.css';
import { TerminalQuestionSheet } from './terminal-question-sheet.tsx';
import type { TerminalSessionController } from './use-terminal-session.ts';

/** Whatever stands between the user and a running shell. */
export function TerminalConnectionOverlay(controller: TerminalSessionController) {
  const { session, connectionState, close } = controller;
  const isAsked = Boolean(session?.pendingAuthentication || session?.pendingHostKey);
  return (
    <>
      {connectionState === 'connecting' || isAsked ? (
        <ConnectingView {...controller} />
      ) : connectionState === 'disconnected' ? (
        <ClosedBar {...controller} />
      ) : (
        connectionState !== 'connected' && <FailureCard {...controller} />
      )}
      <TerminalQuestionSheet session={session} onCancel={close} />
    </>
  );
}

function ConnectingView({ session, title, subtitle, close }: TerminalSessionController) {
  const { t } = useTranslation('terminal');
  const isAsked = session?.status === 'failed';
  return (
    <div className={styles.cover}>
      <div className={styles.column}>
        <SquareTerminal size={48} strokeWidth={1.5} className={styles.icon} />
        <Text as="h2" lines={2} className={styles.title}>
          {title}
        </Text>
        <Text variant="code" lines={2} className={styles.subtitle}>
          {subtitle}
        </Text>
        {!isAsked && (
          <Text className={styles.progress} role="status">
            <Spinner size={16} />
            {session?.host ? t('connection.connecting', { name: title }) : t('session.hostLoading')}
          </Text>
        )}
        {session?.banner && (
          <Text variant="code" className={styles.banner}>
            {session.banner.trim()}
          </Text>
        )}
        <Button variant="ghost" icon={X} label={t('connection.cancelAndBack')} onClick={close} />
      </div>
    </div>
  );
}

/** The terminal stays readable below it. */
function ClosedBar({ session, close }: TerminalSessionController) {
  const { t } = useTranslation('terminal');
  const { t: common } = useTranslation('common');
  return (
    <div className={styles.bar} role="status">
      <WifiOff size={18} />
      <Text lines={1} className={styles.barText}>
        {t('connection.disconnected')}
      </Text>
      <Button
        size="sm"
        icon={RefreshCw}
        label={t('connection.reconnect')}
        onClick={() => retry(session?.id)}
      />
      <IconButton icon={X} appearance="plain" accessibilityLabel={common('actions.close')} onClick={close} />
    </div>
  );
}

function FailureCard({ session, connectionState, close }: TerminalSessionController) {
  const { t } = useTranslation('terminal');
  const isMissing = connectionState === 'missing-host';
  // The first line is for the user, the others say what the system said.
  const [message, ...details] = (session?.error ?? '').split('\n').filter(Boolean);
  return (
    <div className={styles.cover}>
      <div className={styles.column} role="alert">
        <TriangleAlert size={44} strokeWidth={1.5} className={styles.danger} />
        <Text as="h2" className={styles.title}>
          {t(isMissing ? 'session.noHostSelected' : 'connection.failed')}
        </Text>
        <Text className={styles.message}>
          {message ?? t(isMissing ? 'session.missingTarget' : 'connection.unableToConnect')}
        </Text>
        {details.length > 0 && (
          <Text variant="code" lines={4} className={styles.subtitle}>
            {details.join('\n')}
          </Text>
        )}
        <div className={styles.actions}>
          {!isMissing && (
            <Button icon={RefreshCw} label={t('connection.reconnect')} onClick={() => retry(session?.id)} />
          )}
          <Button variant="secondary" label={t('connection.backToHosts')} onClick={close} />
        </div>
      </div>
    </div>
  );
}

/** How it ends stands in the session's record. */
function retry(id: string | undefined): void {
  if (id) void sshSessionManager.retry(id);
}
