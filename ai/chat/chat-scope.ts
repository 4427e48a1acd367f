import type { AIConversationScope } from '#ai/conversations/conversation-scope.ts';
import { globalAIConversationScope } from '#ai/conversations/conversation-scope.ts';
import type { ApprovalPolicy } from '#contract/ssh/agent.ts';

/** What a chat works on: the whole library, or the server of one terminal. */
export type AIChatScope =
  | { kind: 'global' }
  | {
      kind: 'terminal';
      /** The engine's id of the terminal's session. */
      nativeSessionId: string;
      hostId: string;
      /** The host's own one, which wins over the settings. */
      commandPolicy?: ApprovalPolicy;
      /** The last lines that the terminal shows. */
      getRecentOutput: (lines: number) => string;
      /** Connects a terminal again that has ended. */
      resume: () => void;
    };

/** All terminals of one host share their conversations. */
export const conversationsOf = (scope: AIChatScope): AIConversationScope =>
  scope.kind === 'terminal'
    ? { scopeType: 'terminal', scopeTargetId: scope.hostId }
    : globalAIConversationScope;
