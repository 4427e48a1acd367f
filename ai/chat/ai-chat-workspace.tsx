/*
 * Puts the parts of a chat together and decides which of them can be seen. The header is there in
 * each state; below it stands a loading sign, a prompt to finish the settings, or the conversation
 * with its cards and composer. The parts get hardly any data from here, as the chat's state is
 * read through useChatState where it is needed. Only whether the usage sheet is open is kept in
 * this component, because both the header and the sheet depend on it.
 */
import { Sparkles } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { offeredProfiles } from '#ai/settings/offered-profiles.ts';
import { Button } from '#ui/controls/button.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { AIChatNavigation } from './ai-chat-navigation.tsx';
import styles from './ai-chat-workspace.module.css';
import { AIToolApprovalModal } from './approval/ai-tool-approval-modal.tsx';
import { AIToolApprovalNotice } from './approval/ai-tool-approval-notice.tsx';
import { AIQuestionCard } from './cards/ai-question-card.tsx';
import { AITaskCard } from './cards/ai-task-card.tsx';
import { openQuestion } from './cards/read-question.ts';
import { configurationIssue } from './chat-state.ts';
import { AIChatComposer } from './composer/ai-chat-composer.tsx';
import { AIChatMessageList } from './rows/ai-chat-message-list.tsx';
import { ChatAnnouncer } from './rows/chat-announcer.tsx';
import { AIContextUsageSheet } from './usage/ai-context-usage-sheet.tsx';
import { useChatState } from './use-ai-chat.ts';

interface AIChatWorkspaceProps {
  onBack: () => void;
  onOpenHistory: () => void;
  onOpenSettings: () => void;
  onContinueInConsole?: () => void;
}

/** A chat with all that belongs to it, on a page or in a sheet. */
export function AIChatWorkspace({ onOpenSettings, ...ways }: AIChatWorkspaceProps) {
  const loading = useChatState((state) => state.loading);
  // Serves as a key below: when it changes, the message list and the announcer are mounted anew
  // and lose what they kept of the former conversation. The two are siblings, so the announcer's
  // key has a prefix to keep them distinct.
  const load = useChatState((state) => state.load);
  // One at work can be followed and stopped, whatever other devices have changed in the settings.
  const issue = useChatState((state) => (state.busy ? null : configurationIssue(state)));
  const [isUsageOpen, setIsUsageOpen] = useState(false);
  // Example for the gutter: 1200px wide, expanded and with a padding of 16, it is (1200 - 920) / 2
  // = 140px on each side. At 800px the second value is negative, and the padding of 16px wins.
  const { horizontalPadding, isExpanded } = useAdaptiveLayout();
  // All that is said and asked stands in one column.
  const gutter = `max(${horizontalPadding}px, (100% - ${isExpanded ? 920 : 760}px) / 2)`;
  // The approval modal and the usage sheet stand outside the three cases, so they stay mounted
  // while a conversation loads or a setting is missing.
  return (
    <div className={styles.workspace} style={{ '--chat-gutter': gutter } as CSSProperties}>
      <AIChatNavigation {...ways} onOpenSettings={onOpenSettings} onOpenUsage={() => setIsUsageOpen(true)} />
      {loading && <PageLoadingState />}
      {!loading && issue && <ConfigurationPrompt issue={issue} onOpenSettings={onOpenSettings} />}
      {!loading && !issue && (
        <>
          <AIChatMessageList key={load} />
          <ChatAnnouncer key={`announcer ${load}`} />
          <AITaskCard />
          <PendingQuestion />
          <AIToolApprovalNotice />
          <AIChatComposer />
        </>
      )}
      <AIToolApprovalModal />
      <AIContextUsageSheet visible={isUsageOpen} onClose={() => setIsUsageOpen(false)} />
    </div>
  );
}

function PendingQuestion() {
  // Keyed by the execution, so that a following question gets a new card and not the half-made
  // choice of the one before.
  const execution = useChatState(openQuestion);
  return execution && <AIQuestionCard key={execution.executionId} execution={execution} />;
}

interface ConfigurationPromptProps {
  issue: string;
  onOpenSettings: () => void;
}

/** Leads to what is still missing. */
function ConfigurationPrompt({ issue, onOpenSettings }: ConfigurationPromptProps) {
  const { t } = useTranslation('ai');
  // Settings that are still null do not count as a missing profile; the text of the issue is shown
  // then.
  const needsProfile = useChatState(
    ({ settings }) => settings !== null && offeredProfiles(settings).length === 0,
  );
  // Without a profile to offer, the button leads straight to adding one. In the other cases the
  // issue itself is shown, with the way to the settings.
  return (
    <div className={styles.prompt}>
      <span className={styles.badge}>
        <Sparkles size={28} />
      </span>
      <Text as="h2" className={styles.title}>
        {t('chat.configureTitle')}
      </Text>
      <Text as="p" className={styles.description}>
        {needsProfile ? t('chat.configureDescription') : issue}
      </Text>
      {needsProfile ? (
        <Button
          label={t('settings.addProfile')}
          onClick={() => navigation.push('/ai-profile', { mode: 'add' })}
        />
      ) : (
        <Button label={t('chat.openSettings')} onClick={onOpenSettings} />
      )}
    </div>
  );
}
