/*
 * Draws a dialog with the token use of the chat: how full the context is, what fills it, and how
 * much of the input came from the cache. The dialog reads the chat state through selectors and
 * hands the context and cache parts to two helpers, which draw their figures with the same row
 * component. Parts without known figures get a placeholder instead of a number.
 */
import type { ReactNode } from 'react';
import { useChatLook } from '#ai/chat/chat-look.ts';
import { chatProfile, usedTokens } from '#ai/chat/chat-state.ts';
import { useChatState } from '#ai/chat/use-ai-chat.ts';
import type { CacheUsage, ContextUsage } from '#contract/ssh/agent-conversation.ts';
import { localeFormat } from '#core/localization/locale-format.ts';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { Button } from '#ui/controls/button.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-context-usage-sheet.module.css';
import { asPercent, contextShare } from './context-share.ts';

interface AIContextUsageSheetProps {
  visible: boolean;
  onClose: () => void;
}

/**
 * Shows whole tokens and nothing below zero: 1234.6 counts as 1235, and -3 as 0.
 */
const count = (value: number): string => localeFormat.formatNumber(Math.max(0, Math.round(value)));

/** What the model has before it, and how well the provider remembers it. */
export function AIContextUsageSheet({ visible, onClose }: AIContextUsageSheetProps) {
  const { t } = useTranslation('ai');
  const { colors } = useChatLook();
  const usage = useChatState((state) => state.usage);
  const used = useChatState(usedTokens);
  const share = useChatState(contextShare);
  // Zero stands for an unknown size. The share is null then too, so the sheet shows a plain count
  // without a ratio or a percentage.
  const window = useChatState((state) => chatProfile(state)?.contextWindow ?? 0);
  // Has to stay below the hooks, which must run in the same order on each render.
  if (!usage) return null;
  const { context, cache } = usage;
  // One estimated part is enough to call the whole an estimate.
  const isEstimated = usage.estimated || context?.estimated;
  // The tone follows the rounded percentage, so it agrees with the number on show: a share of
  // 0.746 becomes 75 and is already a warning. From 90 on it is danger.
  const percent = share === null ? null : asPercent(share);
  const tone =
    percent === null || percent < 75 ? styles.success : percent < 90 ? styles.warning : styles.danger;
  return (
    <AppDialog
      visible={visible}
      accessibilityLabel={t('chat.contextDetails')}
      frameStyle={{ ...colors, maxWidth: 420 }}
      onClose={onClose}
    >
      <div className={styles.content}>
        <div>
          <Text as="h2" className={styles.title}>
            {t('chat.contextDetails')}
          </Text>
          <Text className={styles.muted}>
            {t(isEstimated ? 'chat.contextEstimated' : 'chat.contextActual')}
          </Text>
        </div>
        <div className={styles.card}>
          <UsageRow label={t('chat.contextUsage')}>
            {window > 0
              ? t('chat.contextTokenRatio', { used: count(used), total: count(window) })
              : t('chat.contextTokenCount', { value: count(used) })}
          </UsageRow>
          {percent !== null && <Text className={tone}>{t('chat.contextPercent', { percent })}</Text>}
        </div>
        <div className={styles.card}>
          {context ? (
            <Breakdown context={context} />
          ) : (
            <Text className={styles.muted}>{t('chat.contextBreakdownUnavailable')}</Text>
          )}
        </div>
        <div className={styles.card}>
          <CacheRows cache={cache} />
        </div>
        <Button label={t('chat.closeContextDetails')} onClick={onClose} />
      </div>
    </AppDialog>
  );
}

function Breakdown({ context }: { context: ContextUsage }) {
  const { t } = useTranslation('ai');
  const { messageTokens, systemPromptTokens, toolDefinitionTokens, totalTokens } = context;
  const rows = [
    [t('chat.contextMessages'), messageTokens],
    [t('chat.contextSystemPrompt'), systemPromptTokens],
    [t('chat.contextToolDefinitions'), toolDefinitionTokens],
  ] as const;
  // The rows are rounded one by one and need not add up to 100: three equal parts show 33% each. A
  // total of zero gives 0% rather than a division by zero. The labels serve as keys, so they must
  // differ in every language.
  return rows.map(([label, tokens]) => (
    <UsageRow key={label} label={label} percent={totalTokens ? Math.round((tokens / totalTokens) * 100) : 0}>
      {count(tokens)}
    </UsageRow>
  ));
}

function CacheRows({ cache }: { cache: CacheUsage | undefined }) {
  const { t } = useTranslation('ai');
  // No input tokens means no rate: the check also keeps the division below from dividing by zero.
  const isKnown = cache !== undefined && cache.inputTokens > 0;
  // Reading 500 of 2000 input tokens gives 25.0%. The cap holds the rate at 100 if more was
  // counted as read than as input.
  const hitRate = isKnown ? Math.min(100, (cache.readTokens / cache.inputTokens) * 100) : null;
  return (
    <>
      <UsageRow label={t('chat.averageCacheHitRate')}>
        {hitRate === null
          ? '—'
          : `${localeFormat.formatNumber(hitRate, { minimumFractionDigits: 1, maximumFractionDigits: 1 })}%`}
      </UsageRow>
      {isKnown ? (
        <>
          <UsageRow label={t('chat.cacheReadTokens')}>{count(cache.readTokens)}</UsageRow>
          <UsageRow label={t('chat.cacheInputTokens')}>{count(cache.inputTokens)}</UsageRow>
          {cache.creationTokens ? (
            <UsageRow label={t('chat.cacheCreationTokens')}>{count(cache.creationTokens)}</UsageRow>
          ) : null}
          <UsageRow label={t('chat.cacheRequestCount')}>{count(cache.requestCount)}</UsageRow>
        </>
      ) : (
        <Text className={styles.muted}>{t('chat.cacheUsageUnavailable')}</Text>
      )}
    </>
  );
}

interface UsageRowProps {
  label: string;
  /**
   * Without it the row has no percentage at all; a zero is still drawn as 0%.
   */
  percent?: number;
  children: ReactNode;
}

const UsageRow = ({ label, percent, children }: UsageRowProps) => (
  <div className={styles.row}>
    <Text className={styles.label}>{label}</Text>
    <Text className={styles.value}>{children}</Text>
    {percent !== undefined && <Text className={styles.percent}>{percent}%</Text>}
  </div>
);
