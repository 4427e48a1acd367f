import { NotesOfKind } from '#core/page-notes.ts';
import { type AIChatScope, conversationsOf } from './chat-scope.ts';
import { type ChatDraft, emptyDraft } from './chat-state.ts';

/** What was written and not sent: it waits for the next chat of its scope, also in another page. */
const notes = new NotesOfKind<ChatDraft>('assistant-drafts');

const writeAfterMs = 300;
const latest = new Map<string, ChatDraft>();
const timers = new Map<string, ReturnType<typeof setTimeout>>();

export async function readDraft(scope: AIChatScope): Promise<ChatDraft> {
  const key = keyOf(scope);
  return latest.get(key) ?? (await notes.read()).find(([id]) => id === key)?.[1] ?? emptyDraft;
}

export function keepDraft(scope: AIChatScope, draft: ChatDraft): void {
  const key = keyOf(scope);
  latest.set(key, draft);
  clearTimeout(timers.get(key));
  const write = () => (draft.text ? notes.write(key, draft) : notes.forget(key));
  timers.set(key, setTimeout(write, draft.text ? writeAfterMs : 0));
}

const keyOf = (scope: AIChatScope): string => {
  const { scopeType, scopeTargetId } = conversationsOf(scope);
  return `${scopeType}:${scopeTargetId}`;
};
