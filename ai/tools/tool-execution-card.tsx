import { ChevronDown, ChevronRight, ChevronUp, CircleStop } from 'lucide-react';
import type { ApprovalReview, ToolExecution, ToolExecutionState } from '#contract/ssh/agent-tools.ts';
import { useRunning } from '#ui/alerts/use-running.ts';
import { Button } from '#ui/controls/button.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { FileChangeView } from './file-change-view.tsx';
import { ToolDetailBlock } from './tool-detail-block.tsx';
import {
  fileChange,
  isGoingOn,
  outputDetail,
  primaryDetail,
  shellIOAction,
  targetOf,
  toolExecutionDisplayName,
  toolExecutionStateLabel,
  toolSummary,
  writtenContent,
} from './tool-execution.ts';
import styles from './tool-execution-card.module.css';
import { ToolExecutionIcon } from './tool-execution-icon.tsx';

interface ToolExecutionCardProps {
  execution: ToolExecution;
  /** One of many below each other. */
  compact: boolean;
  expanded: boolean;
  onExpandedChange: (expanded: boolean) => void;
  onOpenApproval: () => void;
  /** Ends a command that goes on by itself. Rejects when it can't. */
  onEnd: () => Promise<void>;
}

const tones: Partial<Record<ToolExecutionState, 'accent' | 'success' | 'danger'>> = {
  reviewing: 'accent',
  awaiting_approval: 'accent',
  succeeded: 'success',
  failed: 'danger',
  timed_out: 'danger',
};

/** One thing that the assistant has done, or wants to do: a line that unfolds. */
export function ToolExecutionCard({
  execution,
  compact,
  expanded,
  onExpandedChange,
  onOpenApproval,
  onEnd,
}: ToolExecutionCardProps) {
  const { t } = useTranslation('ai');
  const { state } = execution;
  const name = toolExecutionDisplayName(execution);
  const isPending = state === 'awaiting_approval';
  const tone = execution.result?.isRunning ? 'neutral' : (tones[state] ?? 'neutral');
  const isOpen = expanded && !isPending;
  const Chevron = isPending ? ChevronRight : isOpen ? ChevronUp : ChevronDown;
  const label = isPending
    ? t('tools.approvalDetails', { name })
    : t(isOpen ? 'tools.collapseDetails' : 'tools.expandDetails', { label: name });
  return (
    <div className={classNames(styles.card, isPending && styles.pending)}>
      <button
        type="button"
        className={classNames(styles.row, compact && styles.compact)}
        aria-label={`${label}, ${toolExecutionStateLabel(execution)}`}
        aria-expanded={isPending ? undefined : isOpen}
        onClick={() => {
          if (isPending) onOpenApproval();
          else onExpandedChange(!expanded);
        }}
      >
        <span className={styles.icon}>
          <ToolExecutionIcon execution={execution} size={16} />
        </span>
        <Text lines={1} className={styles.summary}>
          {toolSummary(execution)}
        </Text>
        <span className={classNames(styles.badge, styles[tone])}>
          {(state === 'reviewing' || state === 'running') && <Spinner size={11} />}
          {toolExecutionStateLabel(execution)}
        </span>
        <Chevron size={15} className={styles.chevron} />
      </button>
      {isGoingOn(execution) && <EndButton onEnd={onEnd} />}
      {isOpen && <ToolDetails execution={execution} />}
    </div>
  );
}

function EndButton({ onEnd }: Pick<ToolExecutionCardProps, 'onEnd'>) {
  const { t } = useTranslation('ai');
  const { running, run } = useRunning();
  return (
    <Button
      variant="secondary"
      size="sm"
      icon={CircleStop}
      className={styles.end}
      label={t('tools.end')}
      loading={running !== null}
      onClick={() => void run('end', t('tools.endFailed'), onEnd)}
    />
  );
}

function ToolDetails({ execution }: { execution: ToolExecution }) {
  const { t } = useTranslation('ai');
  const { approvalReview } = execution;
  const action = shellIOAction(execution);
  const target = execution.name === 'shell_io' ? targetOf(execution) : '';
  const primary = primaryDetail(execution);
  const change = fileChange(execution);
  const written = writtenContent(execution);
  const output = outputDetail(execution);
  return (
    <div className={styles.details}>
      <Text className={styles.name}>{toolExecutionDisplayName(execution)}</Text>
      {target && <ToolDetailBlock label={t('tools.target')} value={target} />}
      {primary && <ToolDetailBlock {...primary} collapsedLines={3} />}
      {change && <FileChangeView change={change} />}
      {written !== null && (
        <ToolDetailBlock label={t('tools.writeContent')} value={written} collapsedLines={5} />
      )}
      {approvalReview && <Review review={approvalReview} />}
      {action === 'write' && <Text className={styles.note}>{t('tools.shellWriteHint')}</Text>}
      {output && <ToolDetailBlock {...output} collapsedLines={6} />}
    </div>
  );
}

/** What a second model thought of the step. */
function Review({ review: { status, rationale, usage } }: { review: ApprovalReview }) {
  const { t } = useTranslation('ai');
  // Each review that fails by itself says why.
  const reason = rationale ?? (status === 'failed' ? t('chat.interrupted') : null);
  return (
    <div>
      <Text className={styles.review}>{t(`tools.approvalReview.status.${status}`)}</Text>
      {reason && <Text className={styles.note}>{reason}</Text>}
      {usage && (
        <Text className={styles.note}>
          {t('tools.approvalReview.usage', {
            input: usage.inputTokens,
            output: usage.outputTokens,
            read: usage.cacheReadTokens,
            write: usage.cacheWriteTokens,
            requests: usage.requestCount,
            duration: usage.durationMs,
          })}
        </Text>
      )}
    </div>
  );
}
