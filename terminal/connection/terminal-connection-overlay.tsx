import { ChevronLeft, LogIn, RefreshCw, SquareTerminal, TriangleAlert, WifiOff, X } from 'lucide-react';
import type { CSSProperties } from 'react';
import { HostLogo } from '#hosts/logos/host-logo.tsx';
import { useSignInAgain } from '#hosts/use-sign-in-again.ts';
import { questionOf } from '#session/managed-session.ts';
import { keepFocus } from '#terminal/keep-focus.ts';
import { Button, type ButtonProps } from '#ui/controls/button.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { FailureHelps } from './failure-helps.tsx';
import { LinkedText } from './linked-text.tsx';
import styles from './terminal-connection-overlay.module.css';
import { questionTitle, TerminalQuestionSheet } from './terminal-question-sheet.tsx';
import type { TerminalSessionController } from './terminal-session-controller.ts';

interface TerminalConnectionOverlayProps {
  session: TerminalSessionController;
  colors: CSSProperties;
}

/** Whatever stands between the user and a running shell. */
export function TerminalConnectionOverlay({ session, colors }: TerminalConnectionOverlayProps) {
  const { connectionState, managedSession, hasText, isWanted, disconnect } = session;
  const isAsked = Boolean(managedSession && questionOf(managedSession));
  return (
    <>
      {connectionState !== 'connected' &&
        (hasText || connectionState === 'disconnected' ? (
          <ConnectionBar session={session} colors={colors} />
        ) : connectionState === 'connecting' || isAsked ? (
          <ConnectingView session={session} />
        ) : (
          <FailureCard session={session} colors={colors} />
        ))}
      {/* The files of the same session put its questions themselves. */}
      <TerminalQuestionSheet
        session={!hasText || isWanted ? managedSession : null}
        colors={colors}
        onCancel={disconnect}
      />
    </>
  );
}

function ConnectingView({ session }: Pick<TerminalConnectionOverlayProps, 'session'>) {
  const { t } = useTranslation('terminal');
  const { host, title, subtitle, managedSession, disconnect } = session;
  const progress = useProgress(session);
  const isWaitingForAnswer = managedSession?.status === 'failed';
  const banner = managedSession?.banner?.trim();
  return (
    <div className={styles.cover}>
      <div className={classNames(styles.column, styles.late)}>
        {host ? (
          <HostLogo name={host.name} logo={host.logo} size={60} />
        ) : (
          <SquareTerminal size={48} strokeWidth={1.5} className={styles.icon} />
        )}
        <Text as="h2" lines={2} className={styles.title}>
          {title}
        </Text>
        {host && (
          <Text variant="code" lines={2} className={styles.subtitle}>
            {subtitle}
          </Text>
        )}
        {!isWaitingForAnswer && (
          <Text className={styles.progress} role="status">
            <Spinner size={16} />
            {progress}
          </Text>
        )}
        {banner && (
          <Text as="p" variant="code" className={styles.banner}>
            <LinkedText text={banner} />
          </Text>
        )}
        <LeaveButton variant="ghost" icon={X} label={t('connection.cancelAndBack')} onClick={disconnect} />
      </div>
    </div>
  );
}

function useProgress({ host, title, managedSession }: TerminalSessionController): string {
  const { t } = useTranslation('terminal');
  if (managedSession?.codeWait) return t('connection.codeWait', { count: managedSession.codeWait });
  return host ? t('connection.connecting', { name: title }) : t('session.hostLoading');
}

/** While it connects again, other buttons come and go in this place. */
const LeaveButton = (props: ButtonProps) => <Button aria-disabled={!useIsSeen(true)} {...props} />;

/** Above what the terminal has shown so far, which can be read and scrolled meanwhile. */
function ConnectionBar({ session, colors }: TerminalConnectionOverlayProps) {
  const { t } = useTranslation('terminal');
  const { t: common } = useTranslation('common');
  const { connectionState, connectionError, managedSession } = session;
  const progress = useProgress(session);
  const question = managedSession && questionOf(managedSession);
  const isConnecting = connectionState === 'connecting' && !question;
  const signIn = useSignIn(session);
  const message = question
    ? t(questionTitle(question))
    : isConnecting
      ? managedSession?.banner?.trim() || progress
      : (connectionError ?? t('connection.disconnected'));
  return (
    <div className={styles.bar} role="status" onMouseDown={keepFocus}>
      {isConnecting || (managedSession?.willReconnect && !signIn) ? (
        <Spinner size={18} />
      ) : (
        <WifiOff size={18} />
      )}
      <Text className={styles.barText}>
        <LinkedText text={message} />
      </Text>
      <div className={styles.barActions}>
        {connectionState === 'failed' && !question && (
          <FailureHelps session={managedSession} colors={colors} />
        )}
        {question ? (
          <Button size="sm" label={common('actions.continue')} onClick={() => session.retry()} />
        ) : (
          connectionState !== 'missing-host' && (
            <ReconnectButton session={session} size="sm" loading={isConnecting} />
          )
        )}
      </div>
    </div>
  );
}

/** Behind an instance that wants a new sign-in, nothing else would help. */
const useSignIn = ({ managedSession, retry }: TerminalSessionController) =>
  useSignInAgain(managedSession?.zorvaneTarget?.profileId, retry);

function ReconnectButton({
  session,
  ...rest
}: Pick<ButtonProps, 'size' | 'loading'> & { session: TerminalSessionController }) {
  const { t } = useTranslation('terminal');
  const { t: hostText } = useTranslation('hosts');
  const signIn = useSignIn(session);
  return (
    <Button
      {...rest}
      icon={signIn ? LogIn : RefreshCw}
      label={signIn ? hostText('status.signIn') : t('connection.reconnect')}
      onClick={() => (signIn ?? session.retry)()}
    />
  );
}

function FailureCard({ session, colors }: TerminalConnectionOverlayProps) {
  const { t } = useTranslation('terminal');
  const { t: pageText } = useTranslation('page');
  const { connectionState, connectionError, managedSession, disconnect } = session;
  const isMissing = connectionState === 'missing-host';
  const signIn = useSignIn(session);
  // The first line is for the user, the others say what the system said.
  const [message, ...details] = (connectionError ?? '').split('\n').filter(Boolean);
  return (
    <div className={styles.cover}>
      <div className={styles.column} role="alert">
        <TriangleAlert size={44} strokeWidth={1.5} className={styles.danger} />
        <Text as="h2" className={styles.title}>
          {t(isMissing ? 'session.noHostSelected' : 'connection.failed')}
        </Text>
        <Text className={styles.message}>{message ?? t('connection.unableToConnect')}</Text>
        {details.length > 0 && (
          <Text variant="code" lines={4} className={styles.subtitle}>
            {details.join('\n')}
          </Text>
        )}
        {managedSession?.willReconnect && !signIn && (
          <Text className={styles.progress} role="status">
            <Spinner size={16} />
            {pageText('reconnecting')}
          </Text>
        )}
        <div className={styles.helps}>
          <FailureHelps session={managedSession} colors={colors} />
        </div>
        <div className={styles.actions}>
          <LeaveButton
            variant="secondary"
            icon={ChevronLeft}
            label={t('connection.backToHosts')}
            onClick={disconnect}
          />
          {!isMissing && <ReconnectButton session={session} />}
        </div>
      </div>
    </div>
  );
}
