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

const wholeLibrary = { kind: 'global' } as const;

/** The assistant's chat about all hosts. */
export function AIChatScreen() {
  const { t } = useTranslation('ai');
  const { fromTerminal } = useParameters<'/assistant'>();
  const page = useRef<HTMLDivElement>(null);
  return (
    <Screen
      ref={page}
      edges={['top', 'left', 'right', 'bottom']}
      style={{ paddingBottom: useKeyboardOverlap(page) || undefined }}
    >
      {fromTerminal === '1' && <Text className={styles.note}>{t('chat.continuedFromTerminal')}</Text>}
      <OpenChat scope={wholeLibrary}>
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
