/*
 * Draws one conversation as a button in a row that can be swiped, with actions to rename and
 * delete it. It holds no state: what it shows comes from the parent, and each press goes back
 * through a callback.
 */
import { MessageSquare } from 'lucide-react';
import type { AIConversationSummary } from '#ai/conversations/conversation-store.host.ts';
import type { LiveAgentSession } from '#contract/ssh/agent.ts';
import { localeFormat } from '#core/localization/locale-format.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { SwipeableRow } from '#ui/controls/swipeable-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './conversation-row.module.css';

interface ConversationRowProps {
  conversation: AIConversationSummary;
  /**
   * The one in front in this scope; at most the look and `aria-current` depend on it.
   */
  active: boolean;
  /** At work on it. */
  agent: LiveAgentSession | undefined;
  onPress: () => void;
  onRename: () => void;
  onDelete: () => void;
}

export function ConversationRow({
  conversation,
  active,
  agent,
  onPress,
  onRename,
  onDelete,
}: ConversationRowProps) {
  const { t } = useTranslation('ai');
  const { t: common } = useTranslation('common');
  const { preview, updatedAt } = conversation;
  // Undefined without an agent, and then the time is shown in its place. An agent that asks
  // something is shown as waiting, even though it also counts as running.
  const state = agent && t(agent.asks ? 'chat.waitsForYou' : 'chat.process.running');
  // The labels of both actions use it too, so they name something even where the title is empty.
  const title = conversation.title || t('history.untitled');
  // For screen readers `aria-label` replaces all that the button contains. State and preview are
  // therefore told once more in `aria-description`, which is left out if there is neither.
  return (
    <SwipeableRow
      containerStyle={{ borderRadius: 14 }}
      actions={[
        {
          label: common('actions.edit'),
          accessibilityLabel: t('history.renameConversation', { title }),
          onPress: onRename,
        },
        {
          label: common('actions.delete'),
          accessibilityLabel: t('history.deleteConversation', { title }),
          tone: 'danger',
          onPress: onDelete,
        },
      ]}
    >
      <button
        type="button"
        className={classNames(styles.row, active && styles.active)}
        aria-label={title}
        aria-description={[state, preview].filter(Boolean).join('. ') || undefined}
        aria-current={active || undefined}
        onClick={onPress}
      >
        <IconTile icon={MessageSquare} />
        <span className={styles.texts}>
          <span className={styles.line}>
            <Text lines={1} className={styles.title}>
              {title}
            </Text>
            <Text className={styles.time}>{state ?? timeOf(updatedAt)}</Text>
          </span>
          {preview && (
            <Text lines={2} className={styles.preview}>
              {preview}
            </Text>
          )}
        </span>
      </button>
    </SwipeableRow>
  );
}

/** The hour of today, else the day. */
function timeOf(updatedAt: number): string {
  // Compares calendar days in local time, not a span of 24 hours: at 00:10, a change made at 23:50
  // already shows its day.
  const isToday = new Date(updatedAt).toDateString() === new Date().toDateString();
  return localeFormat.formatDateTime(
    updatedAt,
    isToday ? { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } : { month: 'short', day: 'numeric' },
  );
}
