import { compactText } from '#ai/conversations/conversation-texts.ts';
import {
  type AISettings,
  getActiveBuiltinProfile,
  getAIConfigurationIssue,
} from '#ai/settings/ai-settings.ts';
import type { BuiltinProfile } from '#ai/settings/builtin-profile.ts';
import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { AIMention } from '#hosts/assistant-hosts/ai-mention.ts';
import type { AIChatScope } from './chat-scope.ts';
import type { AIChatMessage } from './timeline/chat-message.ts';
import { type ChatTimeline, emptyTimeline } from './timeline/chat-timeline.ts';

/** All that a chat shows. */
export interface ChatState extends ChatTimeline {
  scope: AIChatScope;
  /** Until the conversation is there. */
  loading: boolean;
  /** Counts how often a conversation was loaded: each one is shown from its end, with all folded. */
  load: number;
  /** Null while they can't be read. */
  settings: AISettings | null;
  /** The stored one. */
  title: string;
  /** Why the last thing that the user wanted was not done. What fails in a turn stands in the conversation. */
  error: string | null;
  /** Hosts that the agent can't use now. */
  contextError: string | null;
  draft: ChatDraft;
  /** The question whose text the composer holds. */
  editing: AIChatMessage | null;
  /** Chosen for this chat; null: the profile's own one. */
  model: string | null;
  /** Grows when the newest message has to come into sight. */
  followLatestRequest: number;
  /** The run whose approval is asked for. It stays until it is answered or put aside. */
  approvalId: string | null;
  /** The run whose decision is on its way. */
  decidingId: string | null;
}

export interface ChatDraft {
  text: string;
  mentions: readonly AIMention[];
}

export const emptyDraft: ChatDraft = { text: '', mentions: [] };

export const createChatState = (scope: AIChatScope): ChatState => ({
  ...emptyTimeline,
  scope,
  loading: true,
  load: 0,
  settings: null,
  title: '',
  error: null,
  contextError: null,
  draft: emptyDraft,
  editing: null,
  model: null,
  followLatestRequest: 0,
  approvalId: null,
  decidingId: null,
});

/** What keeps the assistant from answering, in the user's words. Null: nothing. */
export const configurationIssue = ({ settings }: ChatState): string | null =>
  settings ? getAIConfigurationIssue(settings) : i18n.t('ai:chat.notConfigured');

/** With the model that answers here. One that an earlier profile had may be unknown to this one. */
export function chatProfile({ settings, model }: ChatState): BuiltinProfile | null {
  if (!settings) return null;
  const profile = getActiveBuiltinProfile(settings);
  return model && modelOptions(settings).includes(model) ? { ...profile, model } : profile;
}

export function modelOptions(settings: AISettings): string[] {
  const { model, models } = getActiveBuiltinProfile(settings);
  return [...new Set([model, ...models].map((name) => name.trim()).filter(Boolean))];
}

export const commandPolicy = ({ scope, settings }: ChatState): ApprovalPolicy =>
  (scope.kind === 'terminal' && scope.commandPolicy) || settings?.confirmMode || 'balanced';

/** Steps of the turn that goes on: those of earlier ones are over. */
export const collectPendingApprovals = ({ messages }: Pick<ChatState, 'messages'>): ToolExecution[] =>
  messages
    .slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
    .flatMap(({ execution }) => (execution?.state === 'awaiting_approval' ? execution : []));

export const openApproval = (state: ChatState): ToolExecution | null =>
  state.approvalId === null
    ? null
    : (collectPendingApprovals(state).find(({ executionId }) => executionId === state.approvalId) ?? null);

export function getAIChatTitle({ title, messages, queue, scope }: ChatState): string {
  const asked = messages.find(({ role }) => role === 'user') ?? queue[0];
  if (title || asked) return title || compactText(asked?.content, 32);
  return i18n.t(scope.kind === 'global' ? 'ai:chat.console' : 'ai:chat.assistant');
}

/** What the model has before it, in tokens. */
export const usedTokens = ({ usage }: Pick<ChatState, 'usage'>): number =>
  usage?.context?.totalTokens ?? usage?.totalTokens ?? 0;
