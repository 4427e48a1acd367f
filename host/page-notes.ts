import type { PageNotes } from '#contract/platform/page-notes.ts';

export function createPageNotes(): PageNotes & { forgetAll(): void } {
  const kinds = new Map<string, Map<string, unknown>>();
  return {
    async read(kind) {
      return [...(kinds.get(kind) ?? [])];
    },
    async write(kind, id, note) {
      const notes = kinds.get(kind) ?? new Map();
      kinds.set(kind, notes);
      if (note === null) notes.delete(id);
      else notes.set(id, note);
    },
    forgetAll: () => kinds.clear(),
  };
}
