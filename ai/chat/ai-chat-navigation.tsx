/*
 * Draws the bar above a chat and gathers what can be done with the conversation in one menu.
 * AIChatNavigation picks single values out of the chat's state with selectors and derives from
 * them which entries are disabled. Opening the history, the settings or the usage is left to the
 * callbacks it is given, while beginning anew and compacting act on the chat itself. The menu does
 * not wait for those two, so each of them handles its own failure.
 */
import { ChartNoAxesColumn, Ellipsis, History, Plus, Settings, Sparkles } from 'lucide-react';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NativeActionMenu, type NativeMenuAction } from '#ui/controls/native-action-menu.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import type { AIChat } from './ai-chat.ts';
import styles from './ai-chat-navigation.module.css';
import { useChatLook } from './chat-look.ts';
import { getAIChatTitle } from './chat-state.ts';
import { ContextUsageWarning } from './usage/context-usage-warning.tsx';
import { useAIChat, useChatState } from './use-ai-chat.ts';

interface AIChatNavigationProps {
  onBack: () => void;
  onOpenHistory: () => void;
  onOpenSettings: () => void;
  onOpenUsage: () => void;
  /** For a chat that belongs to a terminal. */
  onContinueInConsole?: (() => void) | undefined;
}

/** The header of a chat. */
export function AIChatNavigation({
  onBack,
  onOpenHistory,
  onOpenSettings,
  onOpenUsage,
  onContinueInConsole,
}: AIChatNavigationProps) {
  const { t } = useTranslation('ai');
  const { isExpanded, horizontalPadding } = useAdaptiveLayout();
  const { variant, themeVariant } = useChatLook();
  const chat = useAIChat();
  const title = useChatState(getAIChatTitle);
  // While this is true the history button and the whole menu are disabled, so nothing below can be
  // started from here during a turn.
  const busy = useChatState((state) => state.busy);
  // An empty chat that shows an error does not count as fresh, so the user can still begin a new
  // one to get away from the error.
  const isFresh = useChatState(({ messages, error }) => messages.length === 0 && !error);
  // A positive count of earlier ones is enough by itself: with earlier at 12 and only answers in
  // the list, this is still true.
  const hasQuestion = useChatState(
    ({ messages, earlier }) => earlier > 0 || messages.some(({ role }) => role === 'user'),
  );
  const hasUsage = useChatState(({ usage }) => usage !== null);

  const actions: NativeMenuAction[] = [
    {
      id: 'new-task',
      title: t('chat.newConversation'),
      icon: Plus,
      disabled: isFresh,
      onPress: () => void askToBeginNew(chat),
    },
    {
      id: 'compact',
      title: t('chat.compactConversation'),
      icon: Sparkles,
      disabled: !hasQuestion,
      onPress: () =>
        void chat
          .compact()
          .catch((error) => toast.error(t('chat.compactFailed'), { description: translateError(error) })),
    },
    { id: 'settings', title: t('chat.settings'), icon: Settings, onPress: onOpenSettings },
    {
      id: 'context-usage',
      title: t('chat.contextDetails'),
      icon: ChartNoAxesColumn,
      disabled: !hasUsage,
      onPress: onOpenUsage,
    },
  ];
  // Goes to the top of the menu. The array is made anew on each render, so unshift cannot pile up
  // entries.
  if (onContinueInConsole) {
    actions.unshift({
      id: 'continue-console',
      title: t('chat.continueInConsole'),
      icon: Sparkles,
      disabled: !hasQuestion,
      onPress: onContinueInConsole,
    });
  }
  // The width includes the padding on both sides: with a padding of 24 it is 968, which leaves 920
  // for the content, the same as the column of the workspace.
  return (
    <NavigationBar
      variant={variant}
      title={title}
      {...(isExpanded && { contentMaxWidth: 920 + 2 * horizontalPadding })}
      onBack={onBack}
      action={
        <div className={styles.actions}>
          <IconButton
            icon={History}
            appearance="plain"
            accessibilityLabel={t('history.title')}
            disabled={busy}
            onClick={onOpenHistory}
          />
          <NativeActionMenu actions={actions} disabled={busy} {...(themeVariant && { themeVariant })}>
            <IconButton
              icon={Ellipsis}
              appearance="plain"
              accessibilityLabel={t('chat.more')}
              disabled={busy}
            />
          </NativeActionMenu>
        </div>
      }
      footer={<ContextUsageWarning onPress={onOpenUsage} />}
    />
  );
}

/**
 * Asks for consent only when there are messages to leave behind. With an empty list the left side
 * of the condition is already true and no dialog opens.
 */
async function askToBeginNew(chat: AIChat): Promise<void> {
  const isSure =
    // An empty one leaves nothing in the history.
    chat.get().messages.length === 0 ||
    (await confirmAction({
      title: i18n.t('ai:chat.newConversationTitle'),
      message: i18n.t('ai:chat.newConversationDescription'),
      confirmLabel: i18n.t('ai:chat.startNewTask'),
      isDestructive: false,
    }));
  if (!isSure) return;
  // The failure has to be caught here, since the menu entry drops the promise and a rejection
  // would go unhandled.
  await chat.beginNew().catch((error) => showOperationError(i18n.t('ai:chat.requestFailed'), error));
}
