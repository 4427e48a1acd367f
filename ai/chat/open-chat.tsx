import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { useFocusEffect } from '#ui/navigation/screen.tsx';
import { AIChat } from './ai-chat.ts';
import type { AIChatScope } from './chat-scope.ts';
import { ChatContext } from './use-ai-chat.ts';

/** Opens a chat for what it surrounds. When its terminal gets another connection, it goes on there with what is written. */
export function OpenChat({ scope, children }: { scope: AIChatScope; children: ReactNode }) {
  const [chat] = useState(() => new AIChat(scope));
  const connection = scope.kind === 'terminal' ? scope.nativeSessionId : null;
  const open = useEffectEvent(() => chat.open(scope));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest of the scope stays with the connection.
  useEffect(() => open(), [connection]);
  useFocusEffect(() => void chat.refresh());
  return <ChatContext value={chat}>{children}</ChatContext>;
}
