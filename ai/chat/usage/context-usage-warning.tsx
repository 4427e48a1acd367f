/*
 * Draws a button with the used and total tokens once the context is three quarters full, and
 * nothing before that or while its size is unknown.
 */
import { chatProfile, usedTokens } from '#ai/chat/chat-state.ts';
import { useChatState } from '#ai/chat/use-ai-chat.ts';
import { compactNumber } from '#ai/tools/tool-execution.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { asPercent, contextShare } from './context-share.ts';
import styles from './context-usage-warning.module.css';

/**
 * Compared with the share before rounding: 0.746 shows no warning, though it would round to 75%.
 */
const warnFrom = 0.75;

/** Shows once the model's context fills up. */
export function ContextUsageWarning({ onPress }: { onPress: () => void }) {
  const { t } = useTranslation('ai');
  // A null share hides the warning while something is being edited.
  const share = useChatState((state) => (state.editing ? null : contextShare(state)));
  const used = useChatState(usedTokens);
  const total = useChatState((state) => chatProfile(state)?.contextWindow ?? 0);
  if (share === null || share < warnFrom) return null;
  // Stops at 100, while the used tokens beside it may exceed the total.
  const percent = asPercent(share);
  const values = { used: compactNumber(used), total: compactNumber(total), percent };
  return (
    <button
      type="button"
      className={classNames(styles.warning, percent >= 90 && styles.danger)}
      onClick={onPress}
    >
      {t('chat.contextWarning', values)}
    </button>
  );
}
