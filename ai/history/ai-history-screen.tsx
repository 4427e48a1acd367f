/*
 * Shows the history for the scope that the parameters of the route name. Going back and completing
 * a selection both leave the screen the same way.
 */
import { conversationScope } from '#ai/conversations/conversation-scope.ts';
import { Screen } from '#ui/controls/screen.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { AIHistoryWorkspace } from './ai-history-workspace.tsx';

/** Of the whole library, unless a host is named. */
export function AIHistoryScreen() {
  const { scopeType, scopeTargetId = '' } = useParameters<'/ai-history'>();
  // A terminal scope whose target is absent or blank falls back to the global one.
  const isTerminal = scopeType === 'terminal' && scopeTargetId.trim() !== '';
  const scope = conversationScope(
    isTerminal ? { scopeType: 'terminal', scopeTargetId } : { scopeType: 'global' },
  );
  return (
    <Screen>
      <AIHistoryWorkspace
        conversationScope={scope}
        onBack={navigation.back}
        onSelectionComplete={navigation.back}
      />
    </Screen>
  );
}
