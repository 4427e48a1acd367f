import { useEffect, useState } from 'react';
import { collectPendingApprovals } from '#ai/chat/chat-state.ts';
import { joinAnswers } from '#ai/chat/timeline/join-answers.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { markdownPlainText } from '#ai/markdown/markdown-plain-text.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './chat-announcer.module.css';

/** In characters: the rest can be read where it stands. */
const readAloud = 3000;

/** Tells a screen reader each answer once, when it is complete, and when the user is asked for something. */
export function ChatAnnouncer() {
  const { t } = useTranslation('ai');
  const chat = useAIChat();
  const approvals = useChatState((state) => collectPendingApprovals(state).length);
  const last = useChatState(({ messages }) => messages.at(-1));
  const busy = useChatState((state) => state.busy);
  const [heard, setHeard] = useState(busy ? null : (last?.id ?? null));
  const [news, setNews] = useState('');

  useEffect(() => {
    if (busy || !last || last.id === heard) return;
    setHeard(last.id);
    const answer = joinAnswers(chat.get().messages).at(-1);
    if (answer?.role === 'assistant') setNews(markdownPlainText(answer.content.slice(0, readAloud)));
  }, [chat, busy, last, heard]);

  return (
    <div role="status" className={styles.announcer}>
      {approvals > 0 ? t('tools.awaitingCount', { count: approvals }) : news}
    </div>
  );
}
