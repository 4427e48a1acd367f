import { ChevronDown, X } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { useChatLook } from '#ai/chat/chat-look.ts';
import { openApproval } from '#ai/chat/chat-state.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { FileChangeView } from '#ai/tools/file-change-view.tsx';
import {
  fileChange,
  shellIOInputPreview,
  targetOf,
  textArgument,
  toolExecutionDisplayName,
  touchedInWords,
  writtenContent,
} from '#ai/tools/tool-execution.ts';
import { ToolExecutionIcon } from '#ai/tools/tool-execution-icon.tsx';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import { i18n } from '#core/localization/i18n.ts';
import { announce } from '#ui/controls/announce.ts';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { CodeBox } from '#ui/controls/code-box.tsx';
import { ExactText } from '#ui/controls/exact-text.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { returnFocus } from '#ui/controls/return-focus.ts';
import { ScrollPart } from '#ui/controls/scroll-part.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-tool-approval-modal.module.css';

/** Asks whether a step may be done, and shows all of it. */
export function AIToolApprovalModal() {
  const chat = useAIChat();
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
      <Question key={contentOf(shown)} execution={shown} open={execution !== null} submitting={submitting} />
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

interface QuestionProps {
  execution: ToolExecution;
  /** The second of two quick taps meets a dialog that is closing. */
  open: boolean;
  submitting: boolean;
}

/** Nobody can allow what he hasn't had before him up to its end. */
function Question({ execution, open, submitting }: QuestionProps) {
  const { t } = useTranslation('ai');
  const body = useRef<HTMLElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const isRead = useSeen(end);
  const hasReadOn = useRef(false);
  // The button that was pressed has another meaning now.
  useEffect(() => {
    if (isRead && hasReadOn.current) announce(i18n.t('ai:tools.allowLabel'));
  }, [isRead]);
  // Read from its beginning, with the keys too; another question may have had the focus.
  useEffect(() => {
    if (body.current) returnFocus(body.current);
  }, []);
  const readOn = () => {
    const height = body.current?.clientHeight ?? 0;
    body.current?.scrollBy({ top: height - 40, behavior: 'smooth' });
    hasReadOn.current = true;
  };
  return (
    <>
      {/* Who has no finger scrolls it with the keys. */}
      <ScrollPart ref={body} className={styles.body} aria-label={t('tools.request')} tabIndex={0}>
        <Step execution={execution} />
        <div ref={end} className={styles.end} />
      </ScrollPart>
      <Decision execution={execution} open={open} submitting={submitting} onReadOn={isRead ? null : readOn} />
    </>
  );
}

/** Whether it has been in sight once. */
function useSeen(element: RefObject<HTMLElement | null>): boolean {
  const [isSeen, setIsSeen] = useState(false);
  useEffect(() => {
    if (!element.current) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ intersectionRatio }) => intersectionRatio >= 0.5) && setIsSeen(true),
      { threshold: 0.5 },
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return isSeen;
}

/** Nothing is cut here: who allows a step has to be able to read it. */
function Step({ execution }: { execution: ToolExecution }) {
  const { t } = useTranslation('ai');
  const change = fileChange(execution);
  const written = writtenContent(execution);
  const input = shellIOInputPreview(execution);
  const screen = textArgument(execution, 'screen');
  const command = textArgument(execution, 'command');
  const facts = [
    [t('tools.target'), targetOf(execution)],
    [t('tools.path'), textArgument(execution, 'path')],
    [t('tools.url'), textArgument(execution, 'url')],
    [t('tools.search'), textArgument(execution, 'keyword')],
    [t('tools.group'), textArgument(execution, 'groupId')],
  ].filter(([, value]) => value);
  const explanation = textArgument(execution, 'explanation');
  const touched = textArgument(execution, 'touched');
  const { approvalReview } = execution;
  return (
    <>
      {explanation && <Words label={t('tools.said')} text={explanation} />}
      {approvalReview?.rationale && (
        <Words
          label={t(`tools.approvalReview.status.${approvalReview.status}`)}
          text={approvalReview.rationale}
        />
      )}
      {facts.length > 0 && (
        <dl className={styles.facts}>
          {facts.map(([label, value]) => (
            <div key={label} className={styles.fact}>
              <dt>{label}</dt>
              <dd>
                <ExactText text={value ?? ''} />
              </dd>
            </div>
          ))}
        </dl>
      )}
      {screen && (
        <LabelledBox label={t('tools.shellScreen')}>
          <ExactText text={screen} />
        </LabelledBox>
      )}
      {input !== undefined && (
        <>
          <LabelledBox label={t('tools.shellInput')}>
            <ExactText text={input} />
          </LabelledBox>
          <Text className={styles.note}>{t('tools.shellWriteHint')}</Text>
        </>
      )}
      {command && (
        <LabelledBox label={t('tools.command')}>
          <ExactText text={command} />
        </LabelledBox>
      )}
      {touched && (
        <LabelledBox label={t('tools.touched')}>
          <ExactText text={touchedInWords(touched)} />
        </LabelledBox>
      )}
      {change && <FileChangeView change={change} />}
      {written !== null && (
        <LabelledBox label={t('tools.writeContent')}>
          {written ? <ExactText text={written} /> : t('tools.empty')}
        </LabelledBox>
      )}
    </>
  );
}

function Words({ label, text }: { label: string; text: string }) {
  return (
    <div>
      <Text className={styles.label}>{label}</Text>
      <Text className={styles.explanation}>
        <ExactText text={text} isProse />
      </Text>
    </div>
  );
}

function LabelledBox({ label, children }: { label: string; children: ReactNode }) {
  return (
    <>
      <Text className={styles.label}>{label}</Text>
      <CodeBox>{children}</CodeBox>
    </>
  );
}

interface DecisionProps extends QuestionProps {
  /** Null once all was in sight. */
  onReadOn: (() => void) | null;
}

function Decision({ execution, open, submitting, onReadOn }: DecisionProps) {
  const { t } = useTranslation('ai');
  const chat = useAIChat();
  const isRead = onReadOn === null;
  /** The last button takes another meaning at the end of a long step, and who taps on hasn't read the next one. */
  const isSeen = useIsSeen(isRead);
  const decide = (approve: boolean, remember = false) => {
    if (open) void chat.decide(execution, approve, remember);
  };
  return (
    <fieldset className={styles.buttons} aria-disabled={isRead && !isSeen} data-grave="">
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
          disabled={submitting || !isRead}
          onClick={() => decide(true, true)}
        >
          {t('tools.alwaysAllow')}
        </button>
      )}
      <button
        type="button"
        className={styles.allow}
        aria-label={isRead ? t('tools.allowLabel') : undefined}
        disabled={submitting}
        onClick={onReadOn ?? (() => decide(true))}
      >
        {isRead ? t(submitting ? 'tools.processing' : 'tools.allow') : t('tools.readOn')}
        {!isRead && <ChevronDown size={18} />}
      </button>
    </fieldset>
  );
}
