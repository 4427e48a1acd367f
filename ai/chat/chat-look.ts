import { type CSSProperties, createContext, use } from 'react';

/** A page of the app, or a sheet over a terminal, which has the terminal's colours. */
export interface ChatLook {
  variant: 'default' | 'sheet';
  /** For layers above the chat. */
  colors?: CSSProperties;
  /** For menus above it. */
  themeVariant?: 'dark' | 'light';
}

export const ChatLookContext = createContext<ChatLook>({ variant: 'default' });

export const useChatLook = (): ChatLook => use(ChatLookContext);
