import { createContext, use, useSyncExternalStore } from 'react';
import type { AIChat } from './ai-chat.ts';
import type { ChatState } from './chat-state.ts';

/** The chat that a screen or a sheet shows. */
export const ChatContext = createContext<AIChat | null>(null);

export function useAIChat(): AIChat {
  const chat = use(ChatContext);
  if (!chat) throw new Error('There is no chat around this.');
  return chat;
}

/** One part of the state: what it draws is drawn again when that part changes. */
export function useChatState<Part>(select: (state: ChatState) => Part): Part {
  const { get, listen } = useAIChat();
  return useSyncExternalStore(listen, () => select(get()));
}
