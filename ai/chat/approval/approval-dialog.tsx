import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useChatLook } from '#ai/chat/chat-look.ts';
import { openApproval } from '#ai/chat/chat-state.ts';
import { useChat, useChatState } from '#ai/chat/use-chat.ts';
import { FileChangeView } from '#ai/tools/file-change-view.tsx';
import { CodeBox } from '#ai/tools/tool-detail-block.tsx';
import {
  fileChange,
  shellIOInputPreview,
  targetOf,
  textArgument,
  toolExecutionDisplayName,
  writtenContent,
} from '#ai/tools/tool-execution.ts';
import { ToolExecutionIcon } from '#ai/tools/tool-execution-icon.tsx';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './approval-dialog.module.css';

/** A tap that was meant for what stood there before must not allow anything. */
const unarmedMs = 500;

/** Asks whether a step may be done, and shows all of it. */
export function ApprovalDialog() {
  const chat = useChat();
  const { colors } = useChatLook();
  const execution = useChatState(openApproval);
  const [shown, setShown] = useState(execution);
  // While it closes it keeps what it has shown.
  if (execution && execution !== shown) setShown(execution);
  const submitting = useChatState(
    ({ decidingId }) => decidingId !== null && decidingId === shown?.executionId,
  );
  if (!shown) return null;
  const close = () => chat.showApproval(null);
  return (
    <AppDialog
      visible={execution !== null}
      accessibilityLabel={toolExecutionDisplayName(shown)}
      dismissible={!submitting}
      frameStyle={{ ...colors, maxWidth: 420 }}
      onClose={close}
    >
      <Header execution={shown} disabled={submitting} onClose={close} />
      <Step execution={shown} />
      <Decision key={contentOf(shown)} execution={shown} open={execution !== null} submitting={submitting} />
    </AppDialog>
  );
}

/** What is decided on. The same step may come back with another difference. */
const contentOf = ({ executionId, attempt = 1 }: ToolExecution): string => `${executionId} ${attempt}`;

interface HeaderProps {
  execution: ToolExecution;
  disabled: boolean;
  onClose: () => void;
}

function Header({ execution, disabled, onClose }: HeaderProps) {
  const { t } = useTranslation('ai');
  return (
    <div className={styles.header}>
      <span className={styles.badge}>
        <ToolExecutionIcon execution={execution} size={20} />
      </span>
      <div className={styles.titles}>
        <Text as="h2" className={styles.title}>
          {toolExecutionDisplayName(execution)}
        </Text>
        <Text className={styles.id}>{execution.name.trim() || t('tools.unknownTool')}</Text>
      </div>
      <IconButton
        icon={X}
        appearance="plain"
        accessibilityLabel={t('tools.closeApproval')}
        disabled={disabled}
        onClick={onClose}
      />
    </div>
  );
}

/** Nothing is cut here: who allows a step has to be able to read it. */
function Step({ execution }: { execution: ToolExecution }) {
  const { t } = useTranslation('ai');
  const change = fileChange(execution);
  const written = writtenContent(execution);
  const input = shellIOInputPreview(execution);
  const command = textArgument(execution, 'command');
  const facts = [
    [t('tools.target'), targetOf(execution)],
    [t('tools.path'), textArgument(execution, 'path')],
    [t('tools.url'), textArgument(execution, 'url')],
    [t('tools.search'), textArgument(execution, 'keyword')],
    [t('tools.group'), textArgument(execution, 'groupId')],
  ].filter(([, value]) => value);
  const explanation = textArgument(execution, 'explanation');
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: who has no finger scrolls it with the keys.
    <div className={styles.body} tabIndex={0}>
      {explanation && <Text className={styles.explanation}>{explanation}</Text>}
      {facts.length > 0 && (
        <dl className={styles.facts}>
          {facts.map(([label, value]) => (
            <div key={label} className={styles.fact}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      {input !== undefined && (
        <>
          <Text className={styles.label}>{t('tools.shellInput')}</Text>
          <CodeBox>{input}</CodeBox>
          <Text className={styles.note}>{t('tools.shellWriteHint')}</Text>
        </>
      )}
      {command && (
        <>
          <Text className={styles.label}>{t('tools.command')}</Text>
          <CodeBox>{command}</CodeBox>
        </>
      )}
      {change && <FileChangeView change={change} />}
      {written !== null && (
        <>
          <Text className={styles.label}>{t('tools.writeContent')}</Text>
          <CodeBox>{written || t('tools.empty')}</CodeBox>
        </>
      )}
    </div>
  );
}

interface DecisionProps {
  execution: ToolExecution;
  /** The second of two quick taps meets a dialog that is closing. */
  open: boolean;
  submitting: boolean;
}

function Decision({ execution, open, submitting }: DecisionProps) {
  const { t } = useTranslation('ai');
  const chat = useChat();
  const [isArmed, setIsArmed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsArmed(true), unarmedMs);
    return () => clearTimeout(timer);
  }, []);
  const decide = (approve: boolean, remember = false) => {
    if (open && isArmed) void chat.decide(execution, approve, remember);
  };
  return (
    <div className={styles.buttons}>
      <button
        type="button"
        className={styles.deny}
        aria-label={t('tools.denyLabel')}
        disabled={submitting}
        onClick={() => decide(false)}
      >
        {t('tools.deny')}
      </button>
      {execution.name === 'terminal_execute' && (
        <button
          type="button"
          className={styles.always}
          aria-label={t('tools.alwaysAllowLabel')}
          disabled={submitting}
          onClick={() => decide(true, true)}
        >
          {t('tools.alwaysAllow')}
        </button>
      )}
      <button
        type="button"
        className={styles.allow}
        aria-label={t('tools.allowLabel')}
        disabled={submitting}
        onClick={() => decide(true)}
      >
        {t(submitting ? 'tools.processing' : 'tools.allow')}
      </button>
    </div>
  );
}
