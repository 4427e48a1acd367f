import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { offeredProfiles } from '#ai/settings/offered-profiles.ts';
import { Button } from '#ui/controls/button.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { ApprovalDialog } from './approval/approval-dialog.tsx';
import { ApprovalNotice } from './approval/approval-notice.tsx';
import { QuestionCard } from './cards/question-card.tsx';
import { TaskCard } from './cards/task-card.tsx';
import { ChatNavigation } from './chat-navigation.tsx';
import { configurationIssue } from './chat-state.ts';
import styles from './chat-workspace.module.css';
import { ChatComposer } from './composer/chat-composer.tsx';
import { ChatAnnouncer } from './rows/chat-announcer.tsx';
import { ChatList } from './rows/chat-list.tsx';
import { ContextUsageDialog } from './usage/context-usage-dialog.tsx';
import { useChatState } from './use-chat.ts';

interface ChatWorkspaceProps {
  onBack: () => void;
  onOpenHistory: () => void;
  onOpenSettings: () => void;
  onContinueInConsole?: () => void;
}

/** A chat with all that belongs to it, on a page or in a sheet. */
export function ChatWorkspace({ onOpenSettings, ...ways }: ChatWorkspaceProps) {
  const loading = useChatState((state) => state.loading);
  const load = useChatState((state) => state.load);
  const issue = useChatState(configurationIssue);
  const [isUsageOpen, setIsUsageOpen] = useState(false);
  return (
    <div className={styles.workspace}>
      <ChatNavigation {...ways} onOpenSettings={onOpenSettings} onOpenUsage={() => setIsUsageOpen(true)} />
      {loading && <PageLoadingState />}
      {!loading && issue && <ConfigurationPrompt issue={issue} onOpenSettings={onOpenSettings} />}
      {!loading && !issue && (
        <>
          <ChatList key={load} />
          <ChatAnnouncer key={`announcer ${load}`} />
          <TaskCard />
          <PendingQuestion />
          <ApprovalNotice />
          <ChatComposer />
        </>
      )}
      <ApprovalDialog />
      <ContextUsageDialog visible={isUsageOpen} onClose={() => setIsUsageOpen(false)} />
    </div>
  );
}

function PendingQuestion() {
  const execution = useChatState(({ messages }) => {
    const last = messages.findLast((message) => message.execution?.name === 'ask_user_question')?.execution;
    return last?.state === 'awaiting_answer' ? last : null;
  });
  return execution && <QuestionCard key={execution.executionId} execution={execution} />;
}

interface ConfigurationPromptProps {
  issue: string;
  onOpenSettings: () => void;
}

/** Leads to what is still missing. */
function ConfigurationPrompt({ issue, onOpenSettings }: ConfigurationPromptProps) {
  const { t } = useTranslation('ai');
  const needsProfile = useChatState(
    ({ settings }) => settings !== null && offeredProfiles(settings).length === 0,
  );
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
