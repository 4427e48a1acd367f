import { type ReactNode, useEffect, useState } from 'react';
import { useFocusEffect } from '#ui/navigation/screen.tsx';
import { AIChat } from './ai-chat.ts';
import type { AIChatScope } from './chat-scope.ts';
import { ChatContext } from './use-ai-chat.ts';

/** Opens a chat for what it surrounds. Another scope needs another key. */
export function OpenChat({ scope, children }: { scope: AIChatScope; children: ReactNode }) {
  const [chat] = useState(() => new AIChat(scope));
  useEffect(() => chat.open(), [chat]);
  useFocusEffect(() => void chat.refresh());
  return <ChatContext value={chat}>{children}</ChatContext>;
}
