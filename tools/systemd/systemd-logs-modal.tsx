import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { SystemdLogEntry, SystemdService } from '#contract/ssh/systemd.ts';
import { localeFormat } from '#core/localization/locale-format.ts';
import { terminalOutputToPlainText } from '#session/keyword-highlight/terminal-output-text.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { PanelMessage, PanelSpinner } from '#tools/panel/panel-message.tsx';
import { usePolledAnswer } from '#tools/panel/use-polled-answer.ts';
import { ToolFailure } from '#tools/sheet/tool-failure.tsx';
import { ToolSheet } from '#tools/sheet/tool-sheet.tsx';
import type { SheetPresence } from '#ui/controls/kept.tsx';
import { NavigationSheetIconAction } from '#ui/controls/navigation-action.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './systemd-logs-modal.module.css';

const newestEntries = 100;
/** In characters: more would hold the page up, and nobody reads it here. */
const longestMessage = 10_000;

interface SystemdLogsModalProps extends SheetPresence {
  service: SystemdService;
  sessionId: string;
  onClose: () => void;
  onRunCommand: (command: string) => void;
}

/** What the service has said of late, the newest first. */
export function SystemdLogsModal({
  visible,
  service: { name, scope },
  sessionId,
  onClose,
  onClosed,
  onRunCommand,
}: SystemdLogsModalProps) {
  const { t } = useTranslation('tools');
  const isUsers = scope === 'user';
  /** Shows them in the terminal, where the user can enter his password. */
  const [command, setCommand] = useState<string>();
  const {
    answer: logs,
    error,
    isLoading,
    refresh,
  } = usePolledAnswer({
    subject: name,
    async read() {
      try {
        return await sshSessionManager.getSystemdServiceLogs(sessionId, name, newestEntries, isUsers);
      } catch (error) {
        const { command: line } = await sshSessionManager.getSystemdFollowLogsCommand(
          sessionId,
          name,
          isUsers,
        );
        // Without it, the terminal would show no more.
        setCommand(line.startsWith('sudo ') ? line : undefined);
        throw error;
      }
    },
    pause: () => null,
  });
  const entries = logs?.entries ?? [];
  return (
    <ToolSheet
      visible={visible}
      title={t('systemd.logsTab')}
      subtitle={name}
      action={
        <NavigationSheetIconAction
          accessibilityLabel={t('systemd.actions.refreshLogs')}
          loading={isLoading}
          onPress={() => void refresh()}
        >
          <RefreshCw size={20} />
        </NavigationSheetIconAction>
      }
      onClose={onClose}
      onClosed={onClosed}
    >
      {error && (
        <ToolFailure
          failure={{ reason: error, command }}
          runLabel={t('systemd.runInTerminal')}
          onRun={onRunCommand}
        />
      )}
      {!logs && !error && <PanelSpinner />}
      {logs && (
        <section>
          <SectionHeader
            title={t('systemd.recentLogs')}
            detail={t('systemd.logCount', { count: entries.length })}
          />
          {entries.length === 0 && <PanelMessage>{t('systemd.noLogs')}</PanelMessage>}
          <ol className={styles.entries}>
            {entries.map((entry) => (
              <SystemdLogRow key={entry.cursor} entry={entry} />
            ))}
          </ol>
        </section>
      )}
    </ToolSheet>
  );
}

const SystemdLogRow = ({ entry: { timestamp, identifier, pid, message } }: { entry: SystemdLogEntry }) => (
  <li className={styles.entry}>
    <Text lines={1} className={styles.origin}>
      {[timestamp ? localeFormat.formatDateTime(timestamp) : '—', identifier, pid && `[${pid}]`]
        .filter(Boolean)
        .join(' · ')}
    </Text>
    <Text as="pre" variant="code" className={styles.message}>
      {terminalOutputToPlainText(message.slice(0, longestMessage))}
    </Text>
  </li>
);
