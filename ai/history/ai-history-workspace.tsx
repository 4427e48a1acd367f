/*
 * Lists the conversations of a scope and lets the user open, rename or delete them, or begin a new
 * one. The data comes from `useConversations`; the component itself only remembers which
 * conversation is being renamed. Choosing stores the id in front and then tells the parent, while
 * renaming and deleting go to the store and leave the list alone until the hook loads it again.
 */
import { useRef, useState } from 'react';
import { Virtualizer } from 'virtua';
import { type ChatLook, useChatLook } from '#ai/chat/chat-look.ts';
import type { AIConversationScope } from '#ai/conversations/conversation-scope.ts';
import {
  type AIConversationSummary,
  renameAIConversation,
  setActiveAIConversationId,
} from '#ai/conversations/conversation-store.host.ts';
import { deleteAIConversation } from '#ai/conversations/delete-conversations.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { NativeTextPrompt } from '#ui/controls/native-text-prompt.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-history-workspace.module.css';
import { ConversationRow } from './conversation-row.tsx';
import { useConversations } from './use-conversations.ts';

interface AIHistoryWorkspaceProps {
  conversationScope: AIConversationScope;
  onBack: () => void;
  /** The user has put a conversation in front, or wants to begin one. */
  onSelectionComplete: () => void;
}

/**
 * In characters. It equals `titleLength` in conversation-texts.ts, where `readTitle` cuts: raised
 * here alone, a longer name could be accepted and then come back shortened.
 */
const longestTitle = 80;
/** Space above the first row, in pixels. */
const listTop = 12;

/** The conversations of one scope. */
export function AIHistoryWorkspace({
  conversationScope,
  onBack,
  onSelectionComplete,
}: AIHistoryWorkspaceProps) {
  const { t } = useTranslation('ai');
  const { themeVariant: colorScheme } = useChatLook();
  const conversations = useConversations(conversationScope);
  const scroller = useRef<HTMLDivElement>(null);
  // The conversation whose name is being edited; null keeps the prompt hidden.
  const [renamed, setRenamed] = useState<AIConversationSummary | null>(null);

  // Null puts no conversation in front, which is how a new one begins. The parent is told only
  // after the id is stored, so on a failure the user stays at the list and sees the error.
  // Failures end in here, which is why callers can drop the promise.
  const select = async (chosen: AIConversationSummary | null) => {
    try {
      await setActiveAIConversationId(chosen?.id ?? null, conversationScope);
      onSelectionComplete();
    } catch (error) {
      void showOperationError(t('history.loadFailed'), error);
    }
  };

  return (
    <>
      <NavigationBar variant="sheet" title={t('history.title')} onBack={onBack} />
      {content()}
      <RenamePrompt colorScheme={colorScheme} conversation={renamed} onClose={() => setRenamed(null)} />
    </>
  );

  // Null means that the first load still runs. That is kept apart from an empty list, which offers
  // to begin a new task instead.
  function content() {
    if (!conversations) return <PageLoadingState label={t('history.loading')} />;
    const { list, activeId, agents } = conversations;
    if (list.length === 0) {
      return (
        <EmptyState
          title={t('history.emptyTitle')}
          description={t('history.emptyDescription')}
          actionLabel={t('history.newTask')}
          onAction={() => void select(null)}
        />
      );
    }
    // `startMargin` has to match the padding above the first row, or the virtualizer would reckon
    // the rows in sight from the wrong place. `itemSize` is only its estimate for rows that it
    // hasn't measured yet.
    return (
      <PageScroll ref={scroller} contentWidth="form" contentContainerStyle={{ gap: 0, paddingTop: listTop }}>
        <Virtualizer scrollRef={scroller} startMargin={listTop} data={list} itemSize={94}>
          {(conversation) => (
            <div key={conversation.id} className={styles.row}>
              <ConversationRow
                conversation={conversation}
                active={conversation.id === activeId}
                agent={agents.find(({ conversationId }) => conversationId === conversation.id)}
                onPress={() => void select(conversation)}
                onRename={() => setRenamed(conversation)}
                onDelete={() => void askToDeleteConversation(conversation)}
              />
            </div>
          )}
        </Virtualizer>
      </PageScroll>
    );
  }
}

/**
 * Stands outside the component, where no hook can be called, hence the global `i18n`. One without
 * a title is named in the question as it is in its row.
 */
const askToDeleteConversation = ({ id, title }: AIConversationSummary): Promise<void> =>
  askToDelete({
    title: i18n.t('ai:history.deleteTitle'),
    message: i18n.t('ai:history.deleteDescription', { title: title || i18n.t('ai:history.untitled') }),
    failureTitle: i18n.t('ai:settings.alerts.clearHistoryFailed'),
    // Ends the agents at work on it before the record goes; otherwise one of them could store it
    // again.
    run: () => deleteAIConversation(id),
  });

interface RenamePromptProps {
  conversation: AIConversationSummary | null;
  colorScheme: ChatLook['themeVariant'];
  onClose: () => void;
}

function RenamePrompt({ conversation, colorScheme, onClose }: RenamePromptProps) {
  const { t } = useTranslation('ai');
  const { t: common } = useTranslation('common');
  // A name can be saved if it isn't blank, differs from the present one and has at most 80
  // characters, each judged without the blanks around it: for "Logs", the entry " Logs " is
  // refused.
  return (
    <NativeTextPrompt
      visible={conversation !== null}
      title={t('history.renameTitle')}
      message={t('history.renameDescription')}
      initialValue={conversation?.title ?? ''}
      cancelLabel={common('actions.cancel')}
      confirmLabel={common('actions.save')}
      {...(colorScheme && { colorScheme })}
      validate={(text) =>
        text.trim() !== '' && text.trim() !== conversation?.title && text.trim().length <= longestTitle
      }
      onClose={onClose}
      onSubmit={async (text) => conversation && renameAIConversation(conversation.id, text)}
    />
  );
}
