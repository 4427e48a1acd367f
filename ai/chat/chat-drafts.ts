import { NotesOfKind } from '#core/page-notes.ts';
import { type AIChatScope, conversationsOf } from './chat-scope.ts';
import { type ChatDraft, emptyDraft } from './chat-state.ts';

/** A new question, and beside it the one that is being changed. */
export interface KeptDraft extends ChatDraft {
  changed?: { id: string; draft: ChatDraft };
}

/** What was written and not sent: it waits for the next chat of its scope, also in another page. */
const notes = new NotesOfKind<KeptDraft>('assistant-drafts');

const latest = new Map<string, KeptDraft>();

export async function readDraft(scope: AIChatScope): Promise<KeptDraft> {
  const key = keyOf(scope);
  return latest.get(key) ?? (await notes.read(key)) ?? emptyDraft;
}

export function keepDraft(scope: AIChatScope, draft: KeptDraft): void {
  const key = keyOf(scope);
  latest.set(key, draft);
  if (draft.text || draft.changed) notes.write(key, draft);
  else notes.forget(key);
}

const keyOf = (scope: AIChatScope): string => {
  const { scopeType, scopeTargetId } = conversationsOf(scope);
  return `${scopeType}:${scopeTargetId}`;
};
