/*
 * Shows the chat about the whole library as a page of its own. OpenChat gets a fixed scope, and
 * the note, the workspace and the host key question stand inside it. The ways to other pages are
 * handed to the workspace as callbacks; none is given for going on in the console, so its menu
 * lacks that entry.
 */
import { useRef } from 'react';
import { useKeyboardOverlap } from '#ui/controls/keyboard-overlap.ts';
import { Screen } from '#ui/controls/screen.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import styles from './ai-chat-screen.module.css';
import { AIChatWorkspace } from './ai-chat-workspace.tsx';
import { HostKeyQuestion } from './host-key-question.tsx';
import { OpenChat } from './open-chat.tsx';
import { useChatState } from './use-ai-chat.ts';

/**
 * Made once outside the component, so that OpenChat gets the same object on each render.
 */
const wholeLibrary = { kind: 'global' } as const;

/** The assistant's chat about all hosts. */
export function AIChatScreen() {
  const { fromTerminal } = useParameters<'/assistant'>();
  const page = useRef<HTMLDivElement>(null);
  return (
    <Screen
      ref={page}
      edges={['top', 'left', 'right', 'bottom']}
      style={{ paddingBottom: useKeyboardOverlap(page) || undefined }}
    >
      <OpenChat scope={wholeLibrary}>
        {fromTerminal === '1' && <ContinuedNote />}
        <AIChatWorkspace
          onBack={navigation.back}
          onOpenHistory={() => navigation.push('/ai-history')}
          onOpenSettings={() => navigation.push('/ai')}
        />
        <HostKeyQuestion />
      </OpenChat>
    </Screen>
  );
}

/** About the conversation that the screen has opened with, and no other. */
function ContinuedNote() {
  const { t } = useTranslation('ai');
  // Holds while load is 0 or 1. From 2 on another conversation has been loaded, and the note
  // disappears.
  const isFirst = useChatState(({ load }) => load <= 1);
  return isFirst && <Text className={styles.note}>{t('chat.continuedFromTerminal')}</Text>;
}
