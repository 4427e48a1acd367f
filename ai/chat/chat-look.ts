import { createContext, use } from 'react';

/** A page of the app, or a sheet over a terminal, which is dark whatever the app looks like. */
export interface ChatLook {
  variant: 'default' | 'sheet';
  colorScheme: 'dark' | undefined;
}

export const ChatLookContext = createContext<ChatLook>({ variant: 'default', colorScheme: undefined });

export const useChatLook = (): ChatLook => use(ChatLookContext);
