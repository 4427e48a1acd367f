import { useEffect, useState } from 'react';
import { joinAnswers } from '#ai/chat/timeline/join-answers.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { markdownPlainText } from '#ai/markdown/markdown-plain-text.ts';
import { announce } from '#ui/controls/announce.ts';

/** In characters: the rest can be read where it stands. */
const readAloud = 3000;

/** Draws nothing. Tells a screen reader each answer once, when it is complete. */
export function ChatAnnouncer() {
  const chat = useAIChat();
  const last = useChatState(({ messages }) => messages.at(-1));
  const busy = useChatState((state) => state.busy);
  const [heard, setHeard] = useState(busy ? null : (last?.id ?? null));

  useEffect(() => {
    if (busy || !last || last.id === heard) return;
    setHeard(last.id);
    const answer = joinAnswers(chat.get().messages).at(-1);
    if (answer?.role === 'assistant') announce(markdownPlainText(answer.content.slice(0, readAloud)));
  }, [chat, busy, last, heard]);

  return null;
}
